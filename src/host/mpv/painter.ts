import type { Writable } from 'node:stream'
import { promisify } from 'node:util'
import koffi from 'koffi'
import { check, libmpv, nativeCall, type Pointer } from './libmpv.ts'

const createRenderer = nativeCall<(renderer: [Pointer | null], player: Pointer, parameters: Buffer) => number>(
  libmpv,
  'int mpv_render_context_create(_Out_ void **, void *, void *)',
)
const changesOf = nativeCall<(renderer: Pointer) => number>(libmpv, 'uint64_t mpv_render_context_update(void *)')
const newPicture = 1
const render = promisify(
  nativeCall<(renderer: Pointer, parameters: Buffer) => number>(libmpv, 'int mpv_render_context_render(void *, void *)')
    .async,
)
const parameterIds = { api: 1, skipsDrawing: 13, size: 17, format: 18, stride: 19, pixels: 20 } as const

// Sets what libmpv calls at each change: `sem_post`, which wakes `run`. A JavaScript function would block libmpv.
const onChange = nativeCall<(renderer: Pointer, callback: Pointer, argument: Buffer) => void>(
  libmpv,
  'void mpv_render_context_set_update_callback(void *, void *, void *)',
)
const system = koffi.load(null)
const postSemaphore = nativeCall<(semaphore: Buffer) => number>(system, 'int sem_post(void *)')
const initSemaphore = nativeCall<(semaphore: Buffer, isShared: number, value: number) => number>(
  system,
  'int sem_init(void *, int, unsigned int)',
)
const waitForSemaphore = promisify(nativeCall<(semaphore: Buffer) => number>(system, 'int sem_wait(void *)').async)

/** The length of what stands in front of each picture: its width and height. */
const headBytes = 8
const mostWidth = 1280
const mostHeight = 720

/**
 * Draws the pictures of a player that has `vo=libmpv`, and sends them with four bytes a pixel: red, green, blue,
 * opacity.
 */
export class Painter {
  readonly #renderer: Pointer
  readonly #semaphore = Buffer.alloc(64)
  readonly #skipping = new ParameterList([[parameterIds.skipsDrawing, int32s(1)]])
  /** The memory for a picture, or null until its size is known. */
  #picture: PictureMemory | null = null
  #hasNewSize = false
  #hasPicture = false
  #output: Writable | null = null
  #isSending = false

  constructor(player: Pointer) {
    const api = new ParameterList([[parameterIds.api, text('sw')]])
    const renderer: [Pointer | null] = [null]
    check(createRenderer(renderer, player, api.memory), 'renderer')
    this.#renderer = renderer[0]!
    initSemaphore(this.#semaphore, 0, 0)
    onChange(this.#renderer, system.symbol('sem_post') as Pointer, this.#semaphore)
  }

  /** Sets the size of the pictures. `width` and `height` are as the viewer should see the stream, in square pixels. */
  resize(width: number, height: number) {
    const scale = Math.min(mostWidth / width, mostHeight / height, 1)
    this.#picture = new PictureMemory(Math.round(width * scale), Math.round(height * scale))
    // Draws the present picture again at the new size, since the next picture may take its time.
    this.#hasNewSize = true
    postSemaphore(this.#semaphore)
  }

  /** Sends the pictures to this connection from now on, and closes the one before. */
  sendTo(output: Writable) {
    this.#output?.destroy()
    this.#output = output.on('error', () => {}) // the page is gone, and this process soon too
  }

  async run(): Promise<never> {
    for (;;) {
      await waitForSemaphore(this.#semaphore)
      const isNew = (changesOf(this.#renderer) & newPicture) !== 0
      this.#hasPicture ||= isNew
      // Before the first picture there is nothing to draw at a new size: it would show black.
      if (!isNew && !(this.#hasNewSize && this.#hasPicture)) continue
      // A page that reads slowly misses pictures, since libmpv must never wait for it.
      const canSend = this.#output && this.#picture && !this.#isSending
      if (canSend) await this.#send(this.#picture!, this.#output!)
      else await render(this.#renderer, this.#skipping.memory)
    }
  }

  async #send(picture: PictureMemory, output: Writable) {
    this.#hasNewSize = false
    check(await render(this.#renderer, picture.parameters.memory), 'render')
    const { message, pixels } = picture
    // libmpv leaves anything in the fourth byte, which is the opacity and could make the picture transparent.
    for (let i = 0; i < pixels.length; i++) pixels[i]! |= 0xff000000
    this.#isSending = true
    output.write(message, () => (this.#isSending = false))
  }
}

class PictureMemory {
  readonly message: Buffer
  readonly pixels: Uint32Array
  readonly parameters: ParameterList

  constructor(width: number, height: number) {
    const bytes = new ArrayBuffer(headBytes + width * height * 4)
    this.message = Buffer.from(bytes)
    this.message.writeUInt32LE(width, 0)
    this.message.writeUInt32LE(height, 4)
    this.pixels = new Uint32Array(bytes, headBytes)
    this.parameters = new ParameterList([
      [parameterIds.size, int32s(width, height)],
      [parameterIds.format, text('rgb0')],
      [parameterIds.stride, int32s(width * 4, 0)],
      [parameterIds.pixels, this.message.subarray(headBytes)],
    ])
  }
}

/**
 * The parameters of the renderer's calls: pairs of a number and a pointer, up to a pair of zeros. `values` keeps alive
 * what the pointers lead to.
 */
class ParameterList {
  readonly memory: Buffer
  readonly values: readonly Buffer[]

  constructor(parameters: readonly (readonly [id: number, value: Buffer])[]) {
    this.values = parameters.map(([, value]) => value)
    this.memory = Buffer.alloc((parameters.length + 1) * 16)
    parameters.forEach(([id, value], i) => {
      this.memory.writeInt32LE(id, i * 16)
      this.memory.writeBigUInt64LE(koffi.address(value), i * 16 + 8)
    })
  }
}

const text = (value: string) => Buffer.from(`${value}\0`)
const int32s = (...values: number[]) => Buffer.from(Int32Array.from(values).buffer)
