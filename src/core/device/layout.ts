/** The device and the size of its view in logical pixels. */
export interface LayoutScreen {
  television: boolean
  width: number
  height: number
}

/**
 * A television with a smaller view is laid out as a phone or tablet. Below a width of 1920 its interface is drawn smaller,
 * and so needs less height.
 */
export function isTvLayout({ television, width, height }: LayoutScreen): boolean {
  return television && width >= 960 && height / Math.min(width / 1920, 1) >= 540
}

export function isNarrowLayout(screen: LayoutScreen): boolean {
  return !isTvLayout(screen) && Math.min(screen.width, screen.height) < 600
}

export function isWideLayout(screen: LayoutScreen): boolean {
  return !isTvLayout(screen) && Math.min(screen.width, screen.height) >= 600
}

export function isNarrowPortrait(screen: LayoutScreen): boolean {
  return isNarrowLayout(screen) && screen.height > screen.width
}

export function isNarrowLandscape(screen: LayoutScreen): boolean {
  return isNarrowLayout(screen) && screen.width > screen.height
}

/** A square narrow screen is neither upright nor lying, so it's no phone. */
export function isPhoneLayout(screen: LayoutScreen): boolean {
  return isNarrowPortrait(screen) || isNarrowLandscape(screen)
}
