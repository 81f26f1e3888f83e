/** Stands in for the host in tests of the launcher. Whoever has its key is told its process number and its visitors. */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { FromLauncher, ToLauncher } from '../main.ts'

/**
 * `process.send` exists only in a process that was started with a message channel.
 */
const answer = (message: ToLauncher) => process.send!(message)
const tellWork = (hasRecordings: boolean, hasPage = false) => answer({ type: 'work', work: { hasRecordings, hasPage } })
const visitors: string[] = []

// The server would keep this process alive after the launcher has gone.
process.on('disconnect', () => process.exit())
process.on('message', (message: FromLauncher) => {
  if (message.type !== 'start') return
  const { key, port } = message
  if (process.env.FIXTURE_FAILURE) return answer({ type: 'failed', message: process.env.FIXTURE_FAILURE })
  const server = createServer((request, response) => {
    // The key must end the address and be its only parameter: `/watched?key=…` passes,
    // `/watched?a=1&key=…` gets 403.
    if (!request.url!.endsWith(`?key=${key}`)) return response.writeHead(403).end()
    if (request.url!.startsWith('/recorded')) tellWork(false)
    if (request.url!.startsWith('/watched')) tellWork(false, true)
    if (request.url!.startsWith('/close')) answer({ type: 'close' })
    visitors.push(request.headers['user-agent'] ?? '')
    response.end(JSON.stringify({ pid: process.pid, visitors }))
  })
  server.on('error', ({ message }) => answer({ type: 'failed', message }))
  server.listen(port, '127.0.0.1', () => {
    // Sent before `ready`, so the launcher hears of the recording first.
    if (process.env.FIXTURE_RECORDS) tellWork(true)
    // Asks the server for its port, since a `port` of 0 lets the system choose one.
    answer({ type: 'ready', port: (server.address() as AddressInfo).port })
  })
})
