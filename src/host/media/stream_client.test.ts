import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { httpTransport } from '../../platform/node/http_transport.ts'
import { streamClient } from './stream_client.ts'

// Two servers at one IP number stand for the provider and a stranger. Ports tell them apart.
const asked: { port: number; host?: string; agent?: string; login: unknown[] }[] = []
const serve = () =>
  createServer((request: IncomingMessage, response) => {
    const { port } = request.socket.address() as AddressInfo
    const { host, 'user-agent': agent, authorization, cookie } = request.headers
    asked.push({ port, host, agent, login: [authorization, cookie] })
    const to = new URL(request.url!, 'http://server').searchParams.get('to')
    response.writeHead(to ? 302 : 200, to ? { Location: to } : {}).end()
  })
const servers = [serve(), serve()] as const
const port = (i: 0 | 1) => (servers[i].address() as AddressInfo).port

beforeAll(() =>
  Promise.all(servers.map((server) => new Promise<void>((done) => server.listen(0, '127.0.0.1', () => done())))),
)
afterAll(() => servers.forEach((server) => server.close()))

test('only the host that the stream was opened at is told its name and the login, by whichever way it is reached', async () => {
  const name = `tv.invalid:${port(0)}`
  const stranger = `localhost:${port(1)}`
  const looked: string[] = []
  const client = streamClient(
    httpTransport,
    `http://127.0.0.1:${port(0)}/live`,
    { host: name, 'User-Agent': 'Kodi', Authorization: 'Basic YTpi', cookie: 'id=1' },
    {
      async resolveStreamHost(address) {
        looked.push(new URL(address).host)
        return { address, headers: {} }
      },
    },
  )
  const own = { port: port(0), host: name, agent: 'Kodi', login: ['Basic YTpi', 'id=1'] }
  const other = { port: port(1), host: stranger, agent: 'Kodi', login: [undefined, undefined] }
  for (const { from, requests, ends } of [
    { from: `http://127.0.0.1:${port(0)}/live`, requests: [own], ends: `http://127.0.0.1:${port(0)}/live` },
    { from: `http://${name}/segment`, requests: [own], ends: `http://${name}/segment` },
    { from: `http://127.0.0.1:${port(0)}/?to=http://${name}/x`, requests: [own, own], ends: `http://${name}/x` },
    { from: `http://${name}/?to=http://${stranger}/x`, requests: [own, other], ends: `http://${stranger}/x` },
    { from: `http://${stranger}/segment`, requests: [other], ends: `http://${stranger}/segment` },
  ]) {
    asked.length = 0
    const { url, body } = await client({ url: from })
    await body.cancel()
    expect(asked, from).toEqual(requests)
    expect(url).toBe(ends)
  }
  expect(looked).toEqual([stranger])
})

test('a host that the system can’t find is asked by its number, and told its name', async () => {
  asked.length = 0
  const name = `tv.invalid:${port(0)}`
  const client = streamClient(
    httpTransport,
    `http://${name}/live`,
    { Authorization: 'Basic YTpi' },
    {
      resolveStreamHost: async (address) => ({
        address: address.replace('tv.invalid', '127.0.0.1'),
        headers: { Host: name },
      }),
    },
  )
  await (await client({ url: `http://${name}/live` })).body.cancel()
  expect(asked).toMatchObject([{ port: port(0), host: name, login: ['Basic YTpi', undefined] }])
})
