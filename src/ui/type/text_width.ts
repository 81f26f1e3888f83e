let pen: OffscreenCanvasRenderingContext2D | undefined

/** How wide a text is on one line, in a style of the theme: `textWidth('Guide', '--type-caption')`. */
export function textWidth(text: string, style: `--type-${string}`): number {
  // Made on first use, since tests load the routes, and this file with them, outside a browser.
  pen ??= new OffscreenCanvas(1, 1).getContext('2d')!
  const theme = document.documentElement.style
  pen.font = theme.getPropertyValue(style)
  pen.letterSpacing = theme.getPropertyValue(`${style}-spacing`)
  return pen.measureText(text).width
}
