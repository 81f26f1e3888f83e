/** The device and the size of its view in logical pixels. */
export interface Screen {
  television: boolean
  width: number
  height: number
}

/** A television with a smaller view is laid out as a phone or tablet. */
export function isTvLayout({ television, width, height }: Screen): boolean {
  return television && width >= 960 && height >= 540
}

export function isNarrowLayout(screen: Screen): boolean {
  return !isTvLayout(screen) && Math.min(screen.width, screen.height) < 600
}

export function isWideLayout(screen: Screen): boolean {
  return !isTvLayout(screen) && Math.min(screen.width, screen.height) >= 600
}

export function isNarrowPortrait(screen: Screen): boolean {
  return isNarrowLayout(screen) && screen.height > screen.width
}

export function isNarrowLandscape(screen: Screen): boolean {
  return isNarrowLayout(screen) && screen.width > screen.height
}

/** A square narrow screen is neither upright nor lying, so it's no phone. */
export function isPhoneLayout(screen: Screen): boolean {
  return isNarrowPortrait(screen) || isNarrowLandscape(screen)
}
