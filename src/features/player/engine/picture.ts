import type { PictureFit } from './player_engine.ts'

const fits = { contain: 'contain', cover: 'cover', fill: 'fill', scaleDown: 'scale-down' } as const

/** The `<video>` of an engine, wherever it is shown: it plays on while it moves. */
export class Picture {
  readonly video = document.createElement('video')

  constructor() {
    const { style } = this.video
    style.width = style.height = '100%'
    style.background = 'black'
    this.video.playsInline = true
    this.setFit('contain')
    this.showIn(null)
  }

  showIn(parent: HTMLElement | null) {
    const place = parent ?? parkingPlace()
    if (this.video.isConnected && place.isConnected) place.moveBefore(this.video, null)
    else place.append(this.video)
  }

  setFit(fit: PictureFit) {
    this.video.style.objectFit = fits[fit]
  }

  async capture(): Promise<ImageBitmap | null> {
    const hasFrame = this.video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && this.video.videoWidth > 0
    return hasFrame ? createImageBitmap(this.video) : null
  }
}

let parked: HTMLElement | undefined

/** Outside the page's content a `<video>` would stop. */
function parkingPlace() {
  if (!parked) {
    parked = document.createElement('div')
    parked.style.cssText = 'position: fixed; width: 1px; height: 1px; overflow: hidden; opacity: 0; pointer-events: none'
    document.body.append(parked)
  }
  return parked
}
