import type { PictureFit } from './player_engine.ts'

const fits = { contain: 'contain', cover: 'cover', fill: 'fill', scaleDown: 'scale-down' } as const

/** The element that an engine draws in, wherever it is shown: a `<video>` plays on while it moves. */
export class Picture {
  readonly #element: HTMLVideoElement | HTMLCanvasElement

  constructor(element: HTMLVideoElement | HTMLCanvasElement) {
    this.#element = element
    const { style } = element
    style.width = style.height = '100%'
    style.background = 'black'
    this.setFit('contain')
    this.showIn(null)
  }

  showIn(parent: HTMLElement | null) {
    const place = parent ?? parkingPlace()
    if (this.#element.isConnected && place.isConnected) place.moveBefore(this.#element, null)
    else place.append(this.#element)
  }

  setFit(fit: PictureFit) {
    this.#element.style.objectFit = fits[fit]
  }

  remove() {
    this.#element.remove()
  }

  /** None while there is none. */
  async capture(): Promise<ImageBitmap | null> {
    return createImageBitmap(this.#element).catch(() => null)
  }
}

let parked: HTMLElement | undefined

/** Outside the page's content a `<video>` would stop. */
function parkingPlace() {
  if (!parked) {
    parked = document.createElement('div')
    parked.style.cssText =
      'position: fixed; width: 1px; height: 1px; overflow: hidden; opacity: 0; pointer-events: none'
    document.body.append(parked)
  }
  return parked
}
