/** Stands for the host in tests of the launcher: it tells who it is to those who know its key. */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { FromLauncher, ToLauncher } from '../main.ts'

const answer = (message: ToLauncher) => process.send!(message)
const visitors: string[] = []

process.on('disconnect', () => process.exit())
process.on('message', ({ key, port }: FromLauncher) => {
  if (process.env.FIXTURE_FAILURE) return answer({ type: 'failed', message: process.env.FIXTURE_FAILURE })
  const server = createServer((request, response) => {
    if (!request.url!.endsWith(`?key=${key}`)) return response.writeHead(403).end()
    visitors.push(request.headers['user-agent'] ?? '')
    response.end(JSON.stringify({ pid: process.pid, visitors }))
  })
  server.on('error', ({ message }) => answer({ type: 'failed', message }))
  server.listen(port, '127.0.0.1', () => answer({ type: 'ready', port: (server.address() as AddressInfo).port }))
})
