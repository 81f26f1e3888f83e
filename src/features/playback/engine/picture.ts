import type { Emitter } from '../../../core/state/emitter.ts'
import type { AspectMode } from '../player_engine.ts'

/** The styles for each mode. `cqw` and `cqh` are shares of the width and height of `Picture`'s frame. */
const aspects: Readonly<Record<AspectMode, Partial<CSSStyleDeclaration>>> = {
  fit: { width: '100%', height: '100%', objectFit: 'contain' },
  fill: { width: '100%', height: '100%', objectFit: 'cover' },
  '16x9': { width: 'min(100cqw, 100cqh * 16 / 9)', height: 'min(100cqh, 100cqw * 9 / 16)', objectFit: 'fill' },
  '4x3': { width: 'min(100cqw, 100cqh * 4 / 3)', height: 'min(100cqh, 100cqw * 3 / 4)', objectFit: 'fill' },
  stretch: { width: '100%', height: '100%', objectFit: 'fill' },
}

/**
 * Holds the `<video>` or canvas that an engine draws in, and moves it between the elements of the page that show it. A
 * `<video>` plays on while it moves.
 */
export class Picture {
  readonly #element: HTMLVideoElement | HTMLCanvasElement
  readonly #frame = document.createElement('div')
  readonly #pictureInPictureChanges: Emitter<boolean>
  /** The `<video>` that is shown in picture-in-picture. It is set when the user first asks for that. */
  #floating: HTMLVideoElement | null = null

  constructor(element: HTMLVideoElement | HTMLCanvasElement, pictureInPictureChanges: Emitter<boolean>) {
    this.#element = element
    this.#pictureInPictureChanges = pictureInPictureChanges
    this.#frame.style.cssText =
      'width: 100%; height: 100%; container-type: size; display: grid; grid-template: 100% / 100%; place-items: center; background: black'
    this.#frame.append(element)
    this.setAspect('fit')
    parkingPlace().append(this.#frame)
  }

  showIn(place: HTMLElement) {
    moveTo(place, this.#frame)
  }

  setAspect(mode: AspectMode) {
    Object.assign(this.#element.style, aspects[mode])
  }

  remove() {
    if (this.#floating && document.pictureInPictureElement === this.#floating) {
      // Without this, the picture-in-picture window would stay, with a frozen picture.
      document.exitPictureInPicture().catch(() => {}) // fails if the user has just closed the window
      this.#pictureInPictureChanges.emit(false)
    }
    this.#frame.remove()
    this.#floating?.remove()
  }

  /** The picture as it is now, or null if there is none. */
  async capture(): Promise<ImageBitmap | null> {
    return createImageBitmap(this.#element).catch(() => null)
  }

  async enterPictureInPicture() {
    this.#floating ??= await this.#makeFloating()
    await this.#floating.requestPictureInPicture()
  }

  async #makeFloating() {
    const video = this.#element instanceof HTMLVideoElement ? this.#element : await mirrorOf(this.#element)
    video.addEventListener('enterpictureinpicture', () => this.#pictureInPictureChanges.emit(true))
    video.addEventListener('leavepictureinpicture', () => this.#pictureInPictureChanges.emit(false))
    playOnOnceClosed(video)
    return video
  }
}

/**
 * Plays on when the user closes the picture-in-picture window, since the picture then moves back to the page. Chromium
 * pauses films at that moment, shortly before or after it reports that the window is closed.
 */
function playOnOnceClosed(video: HTMLVideoElement) {
  const togetherMs = 1000
  let pausedAt = -Infinity
  let closedAt = -Infinity
  const playOn = () => {
    if (Math.abs(pausedAt - closedAt) > togetherMs) return
    closedAt = -Infinity
    // On a hidden page the picture stays paused, since nobody sees it.
    if (document.visibilityState === 'visible') video.play().catch(() => {}) // fails if another source is being opened
  }
  video.addEventListener('pause', ({ timeStamp }) => {
    pausedAt = timeStamp
    playOn()
  })
  video.addEventListener('leavepictureinpicture', ({ timeStamp }) => {
    closedAt = timeStamp
    playOn()
  })
}

/** Takes the picture out of an element that may soon be removed: outside the document a `<video>` would stop. */
export function clearPlace(place: HTMLElement) {
  for (const frame of Array.from(place.children)) moveTo(parkingPlace(), frame)
}

function moveTo(place: HTMLElement, frame: Element) {
  if (frame.parentElement === place) return
  if (frame.isConnected && place.isConnected) place.moveBefore(frame, null)
  else place.append(frame)
}

/** A `<video>` that shows the same as the canvas: only a `<video>` can be shown as picture-in-picture. */
async function mirrorOf(canvas: HTMLCanvasElement) {
  const video = document.createElement('video')
  video.muted = true
  video.srcObject = canvas.captureStream()
  parkingPlace().append(video)
  await video.play()
  return video
}

let parked: HTMLElement | undefined

/** An invisible element that holds those pictures which no part of the page shows at the moment. */
function parkingPlace() {
  if (!parked) {
    parked = document.createElement('div')
    parked.style.cssText =
      'position: fixed; width: 1px; height: 1px; overflow: hidden; opacity: 0; pointer-events: none'
    document.body.append(parked)
  }
  return parked
}
