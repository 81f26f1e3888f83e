import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { expect, test } from 'vitest'
import { schemaVersion } from '../../database/migrations.ts'
import { openConnection } from './open_database.ts'

const newFile = async () => join(await mkdtemp(join(tmpdir(), 'qorvane-db-')), 'qorvane.sqlite')

/** Runs code in a process of its own. */
function program(code: string) {
  const child = spawn(process.execPath, ['--input-type=module-typescript', '--eval', code], {
    cwd: new URL('.', import.meta.url),
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  child.stdout.on('data', (data) => (output += data))
  child.stderr.on('data', (data) => (output += data))
  const ended = new Promise<string>((resolve) => child.on('exit', (code) => resolve(`${code} ${output}`)))
  return { child, ended, output: () => output }
}

const opening = (path: string, use = 'write') =>
  `const { openConnection } = await import(${JSON.stringify(new URL('./open_database.ts', import.meta.url).href)})
   const connection = await openConnection(${JSON.stringify(path)}, '${use}')\n`

test('many processes open a new file at the same moment', async () => {
  const path = await newFile()
  const programs = Array.from({ length: 24 }, (_, i) =>
    program(`${opening(path, i % 3 === 0 ? 'read' : 'write')}
      console.log(connection.values('SELECT count(*) FROM playlists')[0][0])`),
  )
  const ends = await Promise.all(programs.map(({ ended }) => ended))
  expect(new Set(ends)).toEqual(new Set(['0 0\n']))
})

test('a process killed in the middle of its writes has lost nothing that it committed', async () => {
  const path = await newFile()
  const writing = program(`${opening(path)}
    for (let i = 1; ; i++) {
      connection.transaction(() => {
        connection.run("INSERT INTO playlists (name, kind, user_agent, created_at, updated_at) VALUES (?, 'm3u_url', '', 0, 0)", [String(i)])
        connection.run("INSERT INTO playlists (name, kind, user_agent, created_at, updated_at) VALUES (?, 'm3u_url', '', 0, 0)", [String(i)])
      })
      console.log(i)
      if (i % 50 === 0) await new Promise((resolve) => setImmediate(resolve))
    }`)
  await expect.poll(() => writing.output().split('\n').length).toBeGreaterThan(200)
  await sleep(Math.random() * 50)
  writing.child.kill('SIGKILL')
  await writing.ended
  const told = Number(writing.output().trimEnd().split('\n').at(-1))
  const connection = await openConnection(path, 'write')
  const [rows, pairs] = connection.values('SELECT count(*), count(DISTINCT name) FROM playlists')[0] as number[]
  expect(pairs).toBeGreaterThanOrEqual(told)
  expect(rows).toBe(2 * pairs!)
  connection.close()
})

test('a connection has the settings that all others rely on, and a reading one refuses to write', async () => {
  const path = await newFile()
  const writer = await openConnection(path, 'write')
  const pragma = (name: string) => writer.values(`PRAGMA ${name}`)[0]![0]
  expect(['journal_mode', 'busy_timeout', 'synchronous', 'foreign_keys'].map(pragma)).toEqual(['wal', 5000, 1, 1])
  const reader = await openConnection(path, 'read')
  expect(() => reader.run('DELETE FROM playlists')).toThrow('readonly')
  reader.close()
  writer.close()
})

test('a worker from after an update leaves the database to the program that runs', async () => {
  const path = await newFile()
  const connection = await openConnection(path, 'write')
  connection.exec(`PRAGMA user_version = ${schemaVersion - 1}`)
  const start = async (version: number) => {
    const worker = new Worker(`void (async () => { ${opening(path)} connection.close() })()`, {
      eval: true,
      workerData: { schemaVersion: version },
    })
    return Promise.race([once(worker, 'error'), once(worker, 'exit')])
  }
  expect(String(await start(schemaVersion - 1))).toContain('the program was updated')
  expect(connection.values('PRAGMA user_version')).toEqual([[schemaVersion - 1]])
  expect(await start(schemaVersion)).toEqual([0])
  expect(connection.values('PRAGMA user_version')).toEqual([[schemaVersion]])
  connection.close()
})
