import { setTimeout as sleep } from 'node:timers/promises'
import { MessageChannel, type MessagePort, type Worker } from 'node:worker_threads'
import { AppLogger } from '../core/log/logger.ts'
import type { Wire } from '../platform/calls/wire.ts'
import { portWire } from '../platform/node/port_wire.ts'

const shortestPauseMs = 500
const longestPauseMs = 10_000

/** A worker thread that serves pages and is started again when it dies: open calls fail, later ones work. */
export class ServingThread {
  readonly #name: string
  readonly #start: () => Worker
  /** Null between the thread's death and its next start. */
  #worker: Worker | null = null
  /** Ports of pages that connected while no thread ran. The next thread gets them. */
  #waiting: MessagePort[] = []
  readonly #connected = new Set<MessagePort>()
  #closing = false

  constructor(name: string, start: () => Worker) {
    this.#name = name
    this.#start = start
    this.#run(shortestPauseMs)
  }

  /** Opens a new wire to the thread's services. */
  connect(): Wire {
    const { port1, port2 } = new MessageChannel()
    this.#connected.add(port1)
    port1.once('close', () => this.#connected.delete(port1))
    if (this.#worker) this.#worker.postMessage({ page: port2 }, [port2])
    else this.#waiting.push(port2)
    return portWire(port1)
  }

  async close() {
    this.#closing = true
    await this.#worker?.terminate()
  }

  #run(pauseMs: number) {
    const worker = this.#start()
    const startedAt = performance.now()
    this.#worker = worker
    for (const page of this.#waiting.splice(0)) worker.postMessage({ page }, [page])
    worker.on('error', (error) => AppLogger.error(`the ${this.#name} thread died`, error))
    worker.on('exit', () => {
      this.#worker = null
      // Closes the ports of all pages. A port that the dying thread no longer took would stay open, and its calls
      // without an answer.
      for (const port of this.#connected) port.close()
      if (this.#closing) return
      // A thread that died soon after its start will mostly do so again, for instance of a damaged file.
      const hasWorked = performance.now() - startedAt > longestPauseMs
      const ownPauseMs = hasWorked ? shortestPauseMs : pauseMs
      sleep(ownPauseMs).then(
        () => !this.#closing && this.#run(Math.min(ownPauseMs * 2, longestPauseMs)),
        () => {},
      )
    })
  }
}
