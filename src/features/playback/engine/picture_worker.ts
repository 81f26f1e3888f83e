// Draws the pictures that an address sends one after another: each as its width, its height and its pixels.

let canvas: OffscreenCanvas

/** A message to this worker: first the canvas, and then for each new player the address of its pictures. */
export type DrawingOrder = { readonly canvas: OffscreenCanvas } | { readonly address: string }

addEventListener('message', ({ data }: MessageEvent<DrawingOrder>) => {
  if ('canvas' in data) canvas = data.canvas
  else draw(data.address).catch(() => {}) // fails when the player process has ended, which the engine reports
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
