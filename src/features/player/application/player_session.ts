import { failureKind } from '../../../core/errors/user_messages.ts'
import { beforeProgramEnds } from '../../../core/program_end.ts'
import type { Container } from '../../../core/state/container.ts'
import { NewestRun } from '../../../core/state/newest_run.ts'
import { untilData } from '../../../core/state/until_data.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import {
  channelPlayerLocation,
  episodePlayerLocation,
  moviePlayerLocation,
  type PlayerRouteArgs,
} from '../../locations.ts'
import {
  activeLiveCategoryId,
  readLiveListsAgain,
  visibleLiveChannels,
} from '../../library/application/channel_lists.ts'
import { pendingChannelFocus, previewMuted } from '../../playback/application/live_preview.ts'
import { selectedPlaylistId } from '../../library/application/playlist_state.ts'
import { lastSeenEpisode } from '../../vod/application/series_episodes.ts'
import { Emitter } from '../../../core/state/emitter.ts'
import {
  castSession,
  findReachedMs,
  isAsleep,
  isCasting,
  leftReceiver,
  playOnReceiver,
  takeFromReceiver,
} from '../../playback/application/casting.ts'
import { isPlaylistRecording } from '../../library/application/recording_list.ts'
import { lockOf } from '../../playback/application/content_lock.ts'
import { contentKind, findContent } from '../../playback/application/content_lookup.ts'
import { channelOf, type LiveChannelSource, type PlaybackSource } from '../../playback/application/playback_source.ts'
import type { OpenOptions } from '../../playback/application/playback_place.ts'
import type { PlayerController } from '../../playback/application/player_controller.ts'
import { lastingFailure } from '../../playback/application/player_state.ts'
import { channelPreview, paneController } from '../../playback/application/players.ts'
import { neighbourOf, type ZapStep } from './zapping.ts'

export interface PlayerSessionState {
  /** What the player was asked to play; none while it is looked up, and when it is gone. */
  readonly source: PlaybackSource | null
  /** The channel that plays or will in a moment, live or from its archive. */
  readonly channel: ListedChannel | null
  /** How often the user has gone on to another channel. */
  readonly switches: number
}

/** The page around it. */
export interface PlayerSessionPage {
  /** The page shows something else now: a reload opens that. */
  setLocation(location: string): void
  leave(): void
  /** True when the channel plays in another program now, as the user wants it. */
  playsElsewhere(source: LiveChannelSource): Promise<boolean>
  /** The receiver won't have the channel. */
  tellRefused(): void
  /** What it plays is locked now, and so is perhaps where the user came from. */
  goHome(): void
}

const placeForReload = 'qorvane.playerPlace'
type PlaceForReload = [wanted: string | null, positionMs: number | null]

/** For the first page that plays after it. */
function takePlaceOfReload(): PlaceForReload {
  const kept = globalThis.sessionStorage?.getItem(placeForReload)
  if (!kept) return [null, null]
  sessionStorage.removeItem(placeForReload)
  return JSON.parse(kept) as PlaceForReload
}

/** What a player page plays: first what its address names, then the channels that the user goes on to. */
export class PlayerSession {
  state: PlayerSessionState
  readonly #c: Container
  readonly #player: PlayerController
  readonly #page: PlayerSessionPage
  readonly #changes = new Emitter<void>()
  readonly #opens = new NewestRun()
  #wanted: PlayerRouteArgs
  #visit: AbortController | null = null
  #stopLockWatch = () => {}
  /** What the picture was last seen of, and the list in which that stood. */
  #seen: PlaybackSource | null = null
  #lastStoodIn: readonly ListedChannel[] = []
  /** How far it was when another page came over this one, or the program was loaded anew. */
  #leftAtMs: number | null = null
  /** Only what the page was opened with goes to another program. */
  #isOffered = false
  /** The provider has no room for it now: it opens nothing. */
  isHeld: boolean

  /** The second pane begins held, with a channel that is known already. */
  constructor(
    c: Container,
    args: PlayerRouteArgs,
    page: PlayerSessionPage,
    secondChannel: ListedChannel | null = null,
  ) {
    this.#c = c
    this.#player = c.read(paneController(secondChannel ? 1 : 0))
    this.#wanted = args
    this.#page = page
    this.state = { source: null, channel: secondChannel, switches: 0 }
    this.isHeld = secondChannel !== null
    const [wanted, positionMs] = takePlaceOfReload()
    if (wanted === JSON.stringify(args)) this.#leftAtMs = positionMs
  }

  readonly listen = (changed: () => void) => this.#changes.listen(changed)

  /** The page comes into view. Gives the way out, for when it is left or another page covers it. */
  start(): () => void {
    const isBack = this.#visit !== null
    const visit = (this.#visit = new AbortController())
    const stops = [
      this.#player.stateChanges.listen(({ phase }) => phase === 'playing' && this.#onPicture()),
      this.#c.listen(selectedPlaylistId, () => this.#leaveOnPlaylistSwitch()),
      this.#c.listen(isCasting, () => this.#takeBack()),
      this.#returnWhenFree(),
      this.#keepPlaceForReload(),
    ]
    this.#watchLock()
    if (!visit.signal.aborted && (!isBack || !this.#leaveOnPlaylistSwitch())) this.#open().catch(reportError)
    return () => {
      for (const stop of stops) stop()
      this.#stopLockWatch()
      this.#leftAtMs = this.#positionMs
      // Whoever has ended it has told the player what to do.
      if (!visit.signal.aborted) this.#player.stop().catch(reportError)
      visit.abort()
    }
  }

  /** To a neighbour in the list. */
  async zap(step: ZapStep) {
    const channels = await this.#channels()
    const staysInCategory = this.#c.read(activeLiveCategoryId) !== null
    const next = neighbourOf(this.state.channel, step, channels, { lastStoodIn: this.#lastStoodIn, staysInCategory })
    if (next) this.switchTo(next)
  }

  /** Only numbers that the user gave count. False when no channel has this one. */
  async goToNumber(number: number): Promise<boolean> {
    const channel = (await this.#channels()).find(({ customNumber }) => customNumber === number)
    if (channel) this.switchTo(channel)
    return channel !== undefined
  }

  switchTo(channel: ListedChannel) {
    const { state, isStandingBy } = this.#player
    // What has gone to another program comes back.
    const isThere = 'positionMs' in state && (!isStandingBy || this.isHeld) && channel.id === this.state.channel?.id
    this.#publish({ ...this.state, channel, switches: this.state.switches + 1 })
    if (isThere) return
    const { playlistId, id } = channel
    this.#wanted = { ...this.#wanted, playlistId, itemId: id }
    this.#leftAtMs = null
    this.#page.setLocation(channelPlayerLocation(playlistId, id))
    this.#open().catch(reportError)
  }

  /** After a failure. What it plays may have another address by now. */
  async retry() {
    const source = await this.#find()
    if (source) await this.#player.reopen(source)
  }

  /** Ends when the provider's connection is closed. */
  async hold() {
    this.isHeld = true
    await this.#player.standBy()
  }

  letPlay() {
    if (!this.isHeld) return
    this.isHeld = false
    const { source, isStandingBy } = this.#player
    // Another channel may be on its way.
    const isWanted = source && channelOf(source)?.id === this.state.channel?.id
    if (isStandingBy && isWanted) this.#player.resume().catch(reportError)
  }

  /** The preview goes on with the channel, over the same connection if it can. Not when another player has it. */
  returnToPreview() {
    if (this.#player.isStandingBy) return
    const preview = this.#c.read(channelPreview)
    const isMuted = this.#c.read(previewMuted)
    const { source } = this.#player
    // What came from the preview is there before the page knows it.
    const channel = this.state.channel ?? (source && channelOf(source))
    this.#visit?.abort()
    if (source && channelOf(source)?.id === channel?.id && preview.takeOver(this.#player, isMuted)) return
    const previewAnew = async () => {
      await this.#player.stop()
      if (channel) await preview.preview(channel.id, isMuted)
    }
    previewAnew().catch(reportError)
  }

  async #open() {
    const { signal } = this.#visit!
    await untilData(this.#c, castSession, signal)
    const source = signal.aborted ? null : await this.#find()
    if (!source) return
    if (this.#c.read(isCasting)) return this.#openOnReceiver(source)
    const place = this.#placeOf(source)
    if (this.isHeld) await this.#player.standBy(source, place)
    else if (!(await this.#offer(source, signal))) await this.#player.open(source, place)
  }

  /** None before there is something to go on with, and after its end. */
  get #positionMs() {
    const { source, state } = this.#player
    return source && state.phase !== 'ended' ? findReachedMs(this.#c, this.#player) || null : null
  }

  /** No address and no list names a place in a recording or a past programme. */
  #keepPlaceForReload(): () => void {
    return beforeProgramEnds(() => {
      const place: PlaceForReload = [JSON.stringify(this.#wanted), this.#positionMs]
      sessionStorage.setItem(placeForReload, JSON.stringify(place))
    })
  }

  /** Where it goes on, unless the user has just said from where. */
  #placeOf(source: PlaybackSource, receiverMs = takeFromReceiver(this.#c, source)): OpenOptions {
    return { resumeAtMs: this.#wanted.resumeMs ?? receiverMs ?? this.#leftAtMs }
  }

  /** Whether there is nothing left to open here. */
  async #offer(source: PlaybackSource, signal: AbortSignal): Promise<boolean> {
    const wanted = this.#wanted
    const isOffered = this.#isOffered
    this.#isOffered = true
    if (isOffered || source.kind !== 'live') return false
    const isTaken = await this.#page.playsElsewhere(source)
    if (signal.aborted || wanted !== this.#wanted) return true
    if (isTaken) this.#page.leave()
    return isTaken
  }

  /** A film waits here until the receiver is done. */
  async #openOnReceiver(source: PlaybackSource) {
    await this.#player.standBy(source, this.#placeOf(source, null))
    if (source.kind !== 'live' || source !== this.state.source) return
    if (!(await playOnReceiver(this.#c, source)) && this.#c.read(isCasting)) this.#page.tellRefused()
  }

  /** The receiver is done: what waits here goes on, where that has got to. */
  #takeBack() {
    const { source, isStandingBy, positionMs } = this.#player
    if (this.#c.read(isCasting) || !source || !isStandingBy) return
    const place = { resumeAtMs: takeFromReceiver(this.#c, source) ?? positionMs }
    const isTaken = this.#c.read(isAsleep) ? this.#player.standBy(source, place) : this.#player.open(source, place)
    this.#c.set(isAsleep, false)
    isTaken.catch(reportError)
  }

  /** None when it is gone or can't be read, which the player then tells, and when something else is wanted by now. */
  async #find(): Promise<PlaybackSource | null> {
    const { signal } = this.#visit!
    const isNewest = this.#opens.start()
    let source
    try {
      source = await findContent(this.#c, this.#wanted, signal)
    } catch (error) {
      if (failureKind(error) === 'broken') throw error
      if (isNewest() && !signal.aborted) this.#player.reportUnreadable(error)
      return null
    }
    if (!isNewest() || signal.aborted) return null
    if (source) this.#publish({ ...this.state, source, channel: channelOf(source) })
    else this.#player.reportMissing(this.#wanted.itemId, this.#wanted.recordingId !== null)
    this.#watchLock()
    return source
  }

  /**
   * A recording may take the account's connection from the picture, which plays on from its buffer for a while, and a receiver
   * that we had lost may still have it.
   */
  #returnWhenFree(): () => void {
    const isRecording = isPlaylistRecording(this.#wanted.playlistId)
    let wasTaken = false
    const look = () => {
      if (this.#c.read(isRecording) || this.#c.read(leftReceiver)) wasTaken = true
      else if (wasTaken && lastingFailure(this.#player.state)?.kind === 'concurrent') {
        wasTaken = false
        this.retry().catch(reportError)
      }
    }
    const stops = [
      this.#c.listen(isRecording, look),
      this.#c.listen(leftReceiver, look),
      this.#player.stateChanges.listen(look),
    ]
    return () => stops.forEach((stop) => stop())
  }

  /** Ends at once what is locked while it plays: nothing of it comes back with the program. */
  #watchLock() {
    this.#stopLockWatch()
    const { source } = this.state
    if (!source) return
    const isLocked = lockOf(source)
    const look = () => {
      if (!this.#c.read(isLocked) || this.#visit!.signal.aborted) return
      this.#visit!.abort()
      this.#player.stop().catch(reportError)
      this.#page.goHome()
    }
    this.#stopLockWatch = this.#c.listen(isLocked, look)
    look()
  }

  #onPicture() {
    const { source } = this.state
    if (source === this.#seen) return
    this.#seen = source
    if (source?.kind === 'live') {
      // The way to the next channel may be long: the picture comes first.
      this.#channels()
        .then((channels) => (this.#lastStoodIn = channels))
        .catch(reportError)
    }
    if (source?.kind === 'movie') this.#forgetStart(moviePlayerLocation(source.playlist.id, source.movie.id))
    if (source?.kind === 'episode') {
      this.#c.set(lastSeenEpisode, source.episode.id)
      this.#forgetStart(episodePlayerLocation(source.playlist.id, source.episode.id))
    }
  }

  /** From here on a reload goes on where the film is, not where the address made it start. */
  #forgetStart(location: string) {
    this.#wanted = { ...this.#wanted, resumeMs: null }
    this.#page.setLocation(location)
  }

  async #channels() {
    // It may have failed only then.
    if (this.#c.read(visibleLiveChannels).status === 'error') readLiveListsAgain(this.#c)
    return (await untilData(this.#c, visibleLiveChannels, this.#visit!.signal)) ?? []
  }

  /** Whoever has gone on to another playlist doesn't want this one's channels any more. */
  #leaveOnPlaylistSwitch(): boolean {
    const { playlistId, recordingId } = this.#wanted
    const selected = this.#c.read(selectedPlaylistId)
    if (this.state.source === null || recordingId !== null || selected === null || selected === playlistId) return false
    AppLogger.info(`player: playlist switched away from ${playlistId}`)
    this.#page.leave()
    return true
  }

  #publish(state: PlayerSessionState) {
    this.state = state
    // A second channel may go again: the first one's page is the one that stays.
    const isMain = this.#player === this.#c.read(paneController(0))
    if (isMain && state.channel && contentKind(this.#wanted) === 'live') {
      this.#c.set(pendingChannelFocus, state.channel.id)
    }
    // It is drawn next: a slow television would ask for the stream only after that.
    setTimeout(() => this.#changes.emit())
  }
}
