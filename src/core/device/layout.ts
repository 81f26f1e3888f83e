/** The device and the size of its view in logical pixels. */
export interface LayoutScreen {
  television: boolean
  width: number
  height: number
}

/**
 * Whether the television's layout is used. A television whose view is too small for it gets the layout of a phone or
 * tablet. Below a width of 1920 the television's layout is scaled down, and so needs less height.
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

/** Whether the screen counts as a phone's: narrow, and either upright or sideways, but not square. */
export function isPhoneLayout(screen: LayoutScreen): boolean {
  return isNarrowPortrait(screen) || isNarrowLandscape(screen)
}
