import type { Recording } from '../../../database/records.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { isAccountRefused } from '../../catalogue/application/refused_account.ts'
import { channelHttpHeaders } from '../../library/application/channel_playback.ts'
import { readAccounts } from '../../library/application/shared_account.ts'
import { findChannelToRecord, type ChannelToRecord } from './channel_to_record.ts'
import type { RunningCapture } from './running_capture.ts'

/** Lets the host fetch the recorded channel, since the host knows what else is open at the provider. */
export class ChannelRelay {
  readonly #runtime: WorkerRuntime
  #recording: Recording
  #source: ChannelToRecord
  readonly #capture: RunningCapture
  readonly #begunAt: Date
  /** `programmeEndAt`: when the programme ends, as far as the host knows. */
  #open: { target: string; address: string; closing: AbortController; programmeEndAt: Date | null } | null = null

  constructor(runtime: WorkerRuntime, recording: Recording, source: ChannelToRecord, capture: RunningCapture) {
    this.#runtime = runtime
    this.#recording = recording
    this.#source = source
    this.#capture = capture
    this.#begunAt = recording.startedAt ?? new Date()
  }

  /**
   * The host's address for the stream. Ask before each connection: an import may have brought another login. `wasClip`:
   * the last connection has brought a clip in place of the stream.
   */
  async address(wasClip: boolean): Promise<string> {
    const { database, platform } = this.#runtime
    if (this.#open) {
      if (wasClip) await platform.media.noteClip(this.#open.address)
      const channelId = this.#source.channel.id
      const source = await findChannelToRecord(database, { ...this.#recording, channelId })
      // A channel that is gone from the provider's list may still be sent, so its last address stays.
      if (typeof source !== 'string') this.#source = source
    }
    const { channel, playlist } = this.#source
    const headers = channelHttpHeaders(playlist, channel, channel.streamUrl)
    const found = await platform.hostLookup.resolveStreamHost(channel.streamUrl, headers)
    const target = JSON.stringify(found)
    if (this.#open?.target === target) return this.#open.address
    this.#open?.closing.abort()
    const { programmeEndAt } = this.#recording
    const closing = new AbortController()
    const signal = AbortSignal.any([this.#capture.signal, closing.signal])
    const { limit } = database.read((db) => readAccounts(db).find(this.#recording))
    const address = await new Promise<string>((resolve, reject) => {
      const { scheduledStartAt: startAt } = this.#recording
      const begunAt = this.#capture.bytes > 0 ? this.#begunAt : null
      const priority = { maxConnections: limit, startAt, programmeEndAt, begunAt }
      const tell = (address: string | null) => (address === null ? this.#giveWay() : resolve(address))
      platform.media.relayToRecorder(found.address, found.headers, priority, tell, signal).catch(reject)
    })
    this.#open = { target, address, closing, programmeEndAt }
    return address
  }

  /**
   * Ends the recording with its programme, since the next recording has taken the connection. Otherwise the minutes
   * after the programme would count as missing.
   */
  #giveWay() {
    this.#capture.moveEnd(this.#recording.programmeEndAt ?? new Date())
  }

  /** Tells the host if the guide has moved the programme's end, until which the recording keeps its connection. */
  async moveProgrammeEnd(programmeEndAt: Date | null) {
    this.#recording = { ...this.#recording, programmeEndAt }
    const open = this.#open
    if (!open || Number(open.programmeEndAt) === Number(programmeEndAt)) return
    await this.#runtime.platform.media.moveProgrammeEnd(open.address, programmeEndAt)
    open.programmeEndAt = programmeEndAt
  }

  /** Asks the provider whether the login or the account is why it sends nothing. */
  isLoginRefused(): Promise<boolean> {
    return isAccountRefused(this.#runtime, this.#source.playlist)
  }
}
