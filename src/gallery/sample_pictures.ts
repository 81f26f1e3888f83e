import type { Connect, Plugin } from 'vite'

/** Serves pictures in the host's place: draws one for each address at `pictures.test`, and fails for any other. */
export const samplePictures: Plugin = {
  name: 'sample-pictures',
  configureServer: ({ middlewares }) => void middlewares.use('/image', answer),
  configurePreviewServer: ({ middlewares }) => void middlewares.use('/image', answer),
}

const answer: Connect.SimpleHandleFunction = (request, response) => {
  const address = new URL(request.url ?? '', 'http://gallery').searchParams.get('url') ?? ''
  const [, kind, number] = /^https:\/\/pictures\.test\/(poster|logo|art)\/(\d+)$/.exec(address) ?? []
  if (!kind) return void response.writeHead(404).end()
  response.writeHead(200, { 'Content-Type': 'image/svg+xml', 'Cache-Control': 'max-age=3600' })
  response.end(draw(kind, Number(number)))
}

function draw(kind: string, number: number): string {
  const hue = (number * 67) % 360
  if (kind === 'logo') {
    return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 100"><rect x="4" y="20" width="152" height="60" rx="14"
      fill="hsl(${hue} 80% 52%)"/><text x="80" y="64" font-family="sans-serif" font-size="40" font-weight="800"
      text-anchor="middle" fill="#fff">TV${number}</text></svg>`
  }
  const [width, height] = kind === 'poster' ? [400, 600] : [960, 540]
  const light = (id: string, x: number, y: number, colour: string) =>
    `<radialGradient id="${id}" cx="${x}" cy="${y}" r="0.45"><stop offset="0.35" stop-color="${colour}"/>
    <stop offset="1" stop-color="${colour}" stop-opacity="0"/></radialGradient>`
  const across = (points: [x: number, y: number][]) => points.map(([x, y]) => `${x * width} ${y * height}`).join('L')
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <defs><linearGradient id="sky" x2="0.4" y2="1"><stop stop-color="hsl(${hue} 32% 30%)"/>
    <stop offset="1" stop-color="hsl(${hue + 50} 35% 12%)"/></linearGradient>
    ${light('sun', 0.25 + (number % 5) / 10, 0.3, `hsl(${hue + 30} 55% 66%)`)}
    ${light('dusk', 0.75 - (number % 3) / 8, 0.66, `hsl(${hue + 200} 35% 24%)`)}</defs>
    ${['sky', 'sun', 'dusk'].map((id) => `<rect width="100%" height="100%" fill="url(#${id})"/>`).join('')}
    <path d="M0 ${height}L${across([
      [0, 0.8],
      [0.3, 0.55],
      [0.55, 0.74],
      [0.78, 0.5],
      [1, 0.76],
      [1, 1],
    ])}Z" fill="hsl(${hue + 40} 35% 9%)" opacity="0.85"/></svg>`
}
