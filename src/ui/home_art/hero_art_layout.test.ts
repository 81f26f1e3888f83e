import { expect, test } from 'vitest'
import { placeHeroArt, type HeroArtKind, type Rect } from './hero_art_layout.ts'

const layout = {
  textWidthFraction: 0.5,
  maxLift: 0,
  artHeadroom: 0,
  stageBleed: { left: 0, top: 0, right: 0, bottom: 0 },
}
const plates: HeroArtKind = { kind: 'plates' }
const fan = (count: number): HeroArtKind => ({ kind: 'fan', count, overlap: 0.32 })

for (const { what, box, text, art, pieces } of [
  { what: 'plates', box: [348, 182], text: [150, 60], art: plates, pieces: 8 },
  { what: 'plates on a wide card', box: [900, 300], text: [300, 60], art: plates, pieces: 8 },
  { what: 'no plates below a text that fills the card', box: [348, 182], text: [150, 180], art: plates, pieces: 0 },
  { what: 'a fan beside a short text', box: [348, 182], text: [90, 45], art: fan(4), pieces: 4 },
  { what: 'a fan of all five', box: [348, 182], text: [90, 45], art: fan(7), pieces: 5 },
  { what: 'a fan below a wide text', box: [348, 182], text: [340, 60], art: fan(5), pieces: 5 },
  { what: 'one poster', box: [348, 182], text: [90, 45], art: fan(1), pieces: 1 },
  { what: 'no poster without room', box: [348, 60], text: [348, 60], art: fan(3), pieces: 0 },
] as const) {
  test(`${what}: inside the card, clear of the text, mirrored in Arabic`, () => {
    const input = { box: sizeOf(box), text: sizeOf(text), layout, art }
    const placed = placeHeroArt({ ...input, mirrored: false })
    expect(placed.art).toHaveLength(pieces)
    for (const piece of placed.art) {
      expect(piece.left).toBeGreaterThanOrEqual(-8.001)
      expect(piece.left + piece.width).toBeLessThanOrEqual(box[0] + 8.001)
      expect(piece.top + piece.height).toBeLessThanOrEqual(box[1] + 6)
      expect(overlaps(piece, placed.text)).toBe(false)
    }
    const mirrored = placeHeroArt({ ...input, mirrored: true })
    expect(mirrored.art.map(({ left }) => left.toFixed(3))).toEqual(
      placed.art.map(({ left, width }) => (box[0] - left - width).toFixed(3)),
    )
  })
}

test('the text rises when the art below it needs the room, by no more than allowed', () => {
  const place = (maxLift: number) =>
    placeHeroArt({
      box: sizeOf([348, 182]),
      text: sizeOf([150, 60]),
      layout: { ...layout, maxLift, artHeadroom: 134 },
      art: plates,
      mirrored: false,
    })
  expect(place(20).text.top).toBe(-10)
  expect(place(4).text.top).toBe(-4)
  expect(place(4).band).toEqual({ left: 0, top: 64, width: 348, height: 122 })
})

const sizeOf = ([width, height]: readonly [number, number]) => ({ width, height })

const overlaps = (a: Rect, b: Rect) =>
  a.left < b.left + b.width && b.left < a.left + a.width && a.top < b.top + b.height && b.top < a.top + a.height
