import { setTimeout as sleep } from 'node:timers/promises'
import { MessageChannel, type Worker } from 'node:worker_threads'
import { AppLogger } from '../core/log/logger.ts'
import type { Wire } from '../platform/calls/wire.ts'
import { portWire } from '../platform/node/port_wire.ts'

const restartPauseMs = 500

/** A worker thread that serves pages and is started again when it dies: open calls fail, the next ones work. */
export class ServingThread {
  readonly #name: string
  readonly #start: () => Worker
  #worker: Worker
  #closing = false

  constructor(name: string, start: () => Worker) {
    this.#name = name
    this.#start = start
    this.#worker = this.#run()
  }

  /** A wire of its own to the thread's services. */
  connect(): Wire {
    const { port1, port2 } = new MessageChannel()
    this.#worker.postMessage({ page: port2 }, [port2])
    return portWire(port1)
  }

  async close() {
    this.#closing = true
    await this.#worker.terminate()
  }

  #run(): Worker {
    const worker = this.#start()
    worker.on('error', (error) => AppLogger.error(`the ${this.#name} thread died`, error))
    worker.on('exit', () => {
      if (this.#closing) return
      sleep(restartPauseMs).then(
        () => !this.#closing && (this.#worker = this.#run()),
        () => {},
      )
    })
    return worker
  }
}
