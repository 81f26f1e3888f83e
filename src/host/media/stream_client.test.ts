import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { httpTransport } from '../../platform/node/http_transport.ts'
import { streamClient } from './stream_client.ts'

// Two servers at one number, as a provider and a stranger: ports tell them apart.
const asked: { port: number; host: string | undefined; agent: string | undefined }[] = []
const serve = () =>
  createServer((request: IncomingMessage, response) => {
    const { port } = request.socket.address() as AddressInfo
    asked.push({ port, host: request.headers.host, agent: request.headers['user-agent'] })
    const to = new URL(request.url!, 'http://server').searchParams.get('to')
    response.writeHead(to ? 302 : 200, to ? { Location: to } : {}).end()
  })
const servers = [serve(), serve()] as const
const port = (i: 0 | 1) => (servers[i].address() as AddressInfo).port

beforeAll(() =>
  Promise.all(servers.map((server) => new Promise<void>((done) => server.listen(0, '127.0.0.1', () => done())))),
)
afterAll(() => servers.forEach((server) => server.close()))

test('only the host that was looked up over HTTPS is told its name, by whichever way it is reached', async () => {
  const name = `tv.invalid:${port(0)}`
  const stranger = `127.0.0.1:${port(1)}`
  const looked: string[] = []
  const client = streamClient(
    httpTransport,
    `http://127.0.0.1:${port(0)}/live`,
    { host: name, 'User-Agent': 'Kodi' },
    {
      async resolveStreamHost(address) {
        looked.push(new URL(address).host)
        return { address, headers: {} }
      },
    },
  )
  const own = { port: port(0), host: name, agent: 'Kodi' }
  const other = { port: port(1), host: stranger, agent: 'Kodi' }
  for (const { from, requests, ends } of [
    { from: `http://127.0.0.1:${port(0)}/live`, requests: [own], ends: `http://127.0.0.1:${port(0)}/live` },
    { from: `http://${name}/segment`, requests: [own], ends: `http://${name}/segment` },
    { from: `http://127.0.0.1:${port(0)}/?to=http://${name}/x`, requests: [own, own], ends: `http://${name}/x` },
    { from: `http://${name}/?to=http://${stranger}/x`, requests: [own, other], ends: `http://${stranger}/x` },
  ]) {
    asked.length = 0
    const { url, body } = await client({ url: from })
    await body.cancel()
    expect(asked, from).toEqual(requests)
    expect(url).toBe(ends)
  }
  expect(looked).toEqual([stranger])
})
