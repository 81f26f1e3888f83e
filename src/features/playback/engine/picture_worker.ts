// Draws the pictures that come from an address: of each, the width and height, and then the pixels.

let canvas: OffscreenCanvas

/** The canvas is sent once, and an address for each new player. */
export type DrawingOrder = { readonly canvas: OffscreenCanvas } | { readonly address: string }

addEventListener('message', ({ data }: MessageEvent<DrawingOrder>) => {
  if ('canvas' in data) canvas = data.canvas
  else draw(data.address).catch(() => {}) // The player has ended, and tells so itself.
})

async function draw(address: string) {
  const context = canvas.getContext('2d', { alpha: false })!
  const { body } = await fetch(address, { credentials: 'include' })
  const reader = body!.getReader()
  const head = new Uint8Array(8)
  let image = new ImageData(1, 1)
  let target = head
  let filled = 0
  for (;;) {
    const { value } = await reader.read()
    if (!value) return
    for (let at = 0; at < value.length;) {
      const part = value.subarray(at, at + target.length - filled)
      target.set(part, filled)
      at += part.length
      filled += part.length
      if (filled < target.length) continue
      filled = 0
      if (target === head) {
        const [width, height] = new Uint32Array(head.buffer) as unknown as [number, number]
        if (image.width !== width || image.height !== height) image = new ImageData(width, height)
        target = new Uint8Array(image.data.buffer)
      } else {
        if (canvas.width !== image.width || canvas.height !== image.height) {
          canvas.width = image.width
          canvas.height = image.height
        }
        context.putImageData(image, 0, 0)
        target = head
      }
    }
  }
}
