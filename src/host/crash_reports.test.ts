import { execFileSync, fork } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { mkdtemp, writeFile } from 'node:fs/promises'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { expect, test } from 'vitest'
import { ensurePage } from '../../tools/setup.mjs'
import { findTestBrowser } from '../../tools/system_packages.mjs'
import { parseCrashReportAddress } from './crash_reports.ts'
import { pageAddress } from './loopback.ts'
import type { FromLauncher, ToLauncher } from './main.ts'

test.each([
  ['https://abc@reports.test/12', 'https://reports.test/api/12/envelope/'],
  ['https://abc:old@reports.test:8443/sub/12', 'https://reports.test:8443/sub/api/12/envelope/'],
  ['', null],
  ['http://abc@reports.test/12', null],
  ['https://reports.test/12', null],
  ['https://abc@reports.test/12/', null],
  ['https://abc@reports.test/project', null],
  ['https://abc@reports.test/12?a=1', null],
  ['https://abc@reports.test/12#', null],
  ['https://abc@reports.test/12 ', null],
  ['https://abc@sub.example.com/12', null],
  ['https://abc@reports.invalid/12', null],
  ['https://abc@notexample.com/12', 'https://notexample.com/api/12/envelope/'],
])('reports for "%s" go to %s', (text, endpoint) => {
  expect(parseCrashReportAddress(text)?.endpoint ?? null).toBe(endpoint)
})

test('after a yes and a new start, at most 20 reports leave for the service of `.env`, without a text', async () => {
  await ensurePage()
  const home = await mkdtemp(join(tmpdir(), 'qorvane-crashes-'))
  const [certificate, key] = [join(home, 'certificate.pem'), join(home, 'key.pem')]
  execFileSync(
    'openssl',
    ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '1', '-subj', '/CN=localhost'].concat([
      '-addext',
      'subjectAltName=DNS:localhost',
      '-keyout',
      key,
      '-out',
      certificate,
    ]),
    { stdio: 'ignore' },
  )
  const received: { url: string; auth: string; lines: string[] }[] = []
  const service = createServer({ key: readFileSync(key), cert: readFileSync(certificate) }, (request, response) => {
    let body = ''
    request.setEncoding('utf8').on('data', (text: string) => (body += text))
    request.on('end', () => {
      received.push({ url: request.url!, auth: String(request.headers['x-sentry-auth']), lines: body.split('\n') })
      response.end('{}')
    })
  })
  await new Promise<void>((resolve) => service.listen(0, '127.0.0.1', resolve))
  const { port } = service.address() as AddressInfo
  await writeFile(join(home, '.env'), `SENTRY_DSN=https://publickey@localhost:${port}/42\n`)

  // The host runs in a process of its own, because Node reads `NODE_EXTRA_CA_CERTS` only at its start.
  const host = fork(fileURLToPath(new URL('./main.ts', import.meta.url)), {
    env: { ...process.env, QORVANE_HOME: home, QORVANE_LOG: 'info', NODE_EXTRA_CA_CERTS: certificate },
    stdio: 'ignore',
  })
  const browser = await chromium.launch({ executablePath: findTestBrowser() })
  try {
    host.send({ type: 'start', key: 'k', port: 0 } satisfies FromLauncher)
    const ready = await new Promise<ToLauncher & { type: 'ready' }>((resolve) => {
      host.on('message', (message: ToLauncher) => message.type === 'ready' && resolve(message))
    })
    const page = await browser.newPage()
    let errors = 0
    page.on('console', (message) => (errors += message.text().includes('uncaught error') ? 1 : 0))
    const start = async (state: string) => {
      const told = page.waitForEvent('console', (message) => message.text().includes(`crash reports: ${state}`))
      await page.goto(pageAddress('k', ready.port))
      await told
    }
    const crash = (text: string, times: number) =>
      page.evaluate(
        ([message, count]) => {
          for (let i = 0; i < count; i++)
            setTimeout(() => {
              throw new RangeError(message)
            })
        },
        [text, times] as const,
      )

    await start('not allowed')
    await crash('before the yes', 1)
    await page.getByRole('alert').waitFor()
    await start('not allowed')
    // The privacy note, where `Continue` allows crash reports.
    await page.getByRole('button', { name: 'Get started' }).click()
    await page.getByRole('button', { name: 'Continue' }).click()
    await page.getByRole('button', { name: 'Skip' }).first().waitFor()
    await start('started')
    await page.goto(new URL('/settings?section=about', page.url()).href)
    const testReport = page.getByRole('button', { name: 'Send a test report' })
    await testReport.click()
    await page.getByText('Test report sent').waitFor()
    expect(received.splice(0).map(({ lines }) => lines[2])).toEqual([
      expect.stringContaining('"value":"Crash report self-test"'),
    ])
    // Reports stop as soon as the user forbids them, but begin again only with the next start of the program.
    const reports = page.getByRole('button', { name: 'Send crash reports' })
    for (const state of ['Not allowed', 'Allowed']) {
      await reports.click()
      await reports.getByText(state, { exact: true }).waitFor()
      expect(await testReport.count()).toBe(0)
    }
    await start('started')
    await crash('bob’s secret', 25)
    await expect.poll(() => errors).toBe(26)
    await expect.poll(() => received.length).toBe(20)
  } finally {
    await browser.close()
    host.disconnect()
    await once(host, 'exit')
    service.close()
  }

  expect(received.length).toBe(20)
  const [{ url, auth, lines }] = received as [(typeof received)[0]]
  expect([url, auth]).toEqual(['/api/42/envelope/', expect.stringContaining('sentry_key=publickey')])
  expect(lines.map((line) => Object.keys(JSON.parse(line) as object))).toMatchObject([
    ['event_id', 'sent_at'],
    ['type', 'length'],
    expect.arrayContaining(['event_id', 'exception']) as string[],
  ])
  expect(JSON.parse(lines[2]!)).toMatchObject({
    level: 'fatal',
    release: expect.stringMatching(/^com\.qorvane\.app@/) as string,
    exception: { values: [{ type: 'RangeError', mechanism: { type: 'onerror', handled: false } }] },
  })
  expect(JSON.stringify(received)).not.toMatch(/secret|before the yes/)
}, 60_000)
