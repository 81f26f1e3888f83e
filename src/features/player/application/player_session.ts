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
  /** What the session has last found to play. Null until the first search has succeeded. */
  readonly source: PlaybackSource | null
  /** The channel that plays or will in a moment, live or from its archive. */
  readonly channel: ListedChannel | null
  /** How often the user has gone on to another channel. */
  readonly switches: number
}

/** What a session asks of its page. */
export interface PlayerSessionPage {
  /** Gives the page the address of what plays now, so that a reload opens the same. */
  setLocation(location: string): void
  leave(): void
  /** Opens the channel in another program if the user's settings say so. True when it plays there. */
  playsElsewhere(source: LiveChannelSource): Promise<boolean>
  /** Tells the user that the receiver refuses the channel. */
  tellRefused(): void
  /** Opens the home page when the source is locked. The page behind the player may be locked, too. */
  goHome(): void
}

const placeForReload = 'qorvane.playerPlace'
type PlaceForReload = [wanted: string | null, positionMs: number | null]

/** Returns the position that was stored before a reload, and forgets it: only the first player page may use it. */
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
  /** The source whose picture came last. */
  #seen: PlaybackSource | null = null
  /**
   * The list of channels when the last picture came. If the playing channel is hidden after that, zapping still finds
   * its neighbours here.
   */
  #lastStoodIn: readonly ListedChannel[] = []
  /** The position in the source when another page covered this one, or the program was loaded anew. */
  #leftAtMs: number | null = null
  /** True once a source was offered to another program, since only the page's first source is offered. */
  #isOffered = false
  /** True while the provider has no connection left for this session, which then opens nothing. */
  isHeld: boolean

  /** `secondChannel` makes this the session of the second pane. It opens nothing until `letPlay` is called. */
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

  /**
   * Starts to play. Called when the page comes into view. Returns a function to call when the page is left or covered.
   */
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
      // Whatever has aborted the visit earlier has also stopped the player, or given its picture to the preview.
      if (!visit.signal.aborted) this.#player.stop().catch(reportError)
      visit.abort()
    }
  }

  /** Switches to the next or the previous channel of the list. */
  async zap(step: ZapStep) {
    const channels = await this.#channels()
    const staysInCategory = this.#c.read(activeLiveCategoryId) !== null
    const next = neighbourOf(this.state.channel, step, channels, { lastStoodIn: this.#lastStoodIn, staysInCategory })
    if (next) this.switchTo(next)
  }

  /** Switches to the channel to which the user has given this number. False when there is none. */
  async goToNumber(number: number): Promise<boolean> {
    const channel = (await this.#channels()).find(({ customNumber }) => customNumber === number)
    if (channel) this.switchTo(channel)
    return channel !== undefined
  }

  switchTo(channel: ListedChannel) {
    const { state, isStandingBy } = this.#player
    // A player that stands by has no stream, so choosing the same channel opens it here again.
    const isThere = 'positionMs' in state && (!isStandingBy || this.isHeld) && channel.id === this.state.channel?.id
    this.#publish({ ...this.state, channel, switches: this.state.switches + 1 })
    if (isThere) return
    const { playlistId, id } = channel
    this.#wanted = { ...this.#wanted, playlistId, itemId: id }
    this.#leftAtMs = null
    this.#page.setLocation(channelPlayerLocation(playlistId, id))
    this.#open().catch(reportError)
  }

  /** Opens the source again after a failure. It is looked up anew, since it may have another address by now. */
  async retry() {
    const source = await this.#find()
    if (source) await this.#player.reopen(source)
  }

  /** Closes the stream until `letPlay` is called, to free the provider's connection. Resolves when that is closed. */
  async hold() {
    this.isHeld = true
    await this.#player.standBy()
  }

  letPlay() {
    if (!this.isHeld) return
    this.isHeld = false
    const { source, isStandingBy } = this.#player
    // While another channel is being looked up, the player still has the source of the previous one.
    const isWanted = source && channelOf(source)?.id === this.state.channel?.id
    if (isStandingBy && isWanted) this.#player.resume().catch(reportError)
  }

  /** Lets the preview go on with the channel, over the same connection if possible. Not while the player stands by. */
  returnToPreview() {
    if (this.#player.isStandingBy) return
    const preview = this.#c.read(channelPreview)
    const isMuted = this.#c.read(previewMuted)
    const { source } = this.#player
    // The player may already have a channel from the preview that this session hasn't found yet.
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

  /** The position to go on from. Null without a source, at its beginning and after its end. */
  get #positionMs() {
    const { source, state } = this.#player
    return source && state.phase !== 'ended' ? findReachedMs(this.#c, this.#player) || null : null
  }

  /** Stores the position for a reload, since nothing else remembers it for recordings and past programmes. */
  #keepPlaceForReload(): () => void {
    return beforeProgramEnds(() => {
      const place: PlaceForReload = [JSON.stringify(this.#wanted), this.#positionMs]
      sessionStorage.setItem(placeForReload, JSON.stringify(place))
    })
  }

  /** Where the source starts: as the page's address says, else where the receiver or this page has left it. */
  #placeOf(source: PlaybackSource, receiverMs = takeFromReceiver(this.#c, source)): OpenOptions {
    return { resumeAtMs: this.#wanted.resumeMs ?? receiverMs ?? this.#leftAtMs }
  }

  /** Offers the page's first source to another program. True when nothing is left to open here. */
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

  /** Sends a live channel to the receiver. Anything else waits here until the receiver is done. */
  async #openOnReceiver(source: PlaybackSource) {
    await this.#player.standBy(source, this.#placeOf(source, null))
    if (source.kind !== 'live' || source !== this.state.source) return
    if (!(await playOnReceiver(this.#c, source)) && this.#c.read(isCasting)) this.#page.tellRefused()
  }

  /**
   * Plays the source here when the receiver is done, from where the receiver got to. After the sleep timer the picture
   * stays paused.
   */
  #takeBack() {
    const { source, isStandingBy, positionMs } = this.#player
    if (this.#c.read(isCasting) || !source || !isStandingBy) return
    const place = { resumeAtMs: takeFromReceiver(this.#c, source) ?? positionMs }
    const isTaken = this.#c.read(isAsleep) ? this.#player.standBy(source, place) : this.#player.open(source, place)
    this.#c.set(isAsleep, false)
    isTaken.catch(reportError)
  }

  /**
   * Looks up what the page should play. Null when that is gone or can't be read, which the player then tells, and when
   * the user has switched to something else meanwhile.
   */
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
   * Opens the source again once a recording or `leftReceiver` has given back the account's connection. The player may
   * fail only after that, since it first plays its buffer.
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

  /**
   * Stops a source that is locked while it plays, and goes home. If the source were only paused, it would play on when
   * the program is shown again.
   */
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
      // The list of channels may take long to read, so it is read after the picture has come.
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

  /** Removes the start position from the page's address, so that a reload goes on where the film is by then. */
  #forgetStart(location: string) {
    this.#wanted = { ...this.#wanted, resumeMs: null }
    this.#page.setLocation(location)
  }

  async #channels() {
    // If the list has failed to load, it is read again, since the next try may succeed.
    if (this.#c.read(visibleLiveChannels).status === 'error') readLiveListsAgain(this.#c)
    return (await untilData(this.#c, visibleLiveChannels, this.#visit!.signal)) ?? []
  }

  /** Leaves the page, and returns true, when the user has selected another playlist meanwhile. */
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
    // The focus in live TV later goes to the first pane's channel, since the second pane may be closed by then.
    const isMain = this.#player === this.#c.read(paneController(0))
    if (isMain && state.channel && contentKind(this.#wanted) === 'live') {
      this.#c.set(pendingChannelFocus, state.channel.id)
    }
    // Tells the listeners only after the stream was requested, since a slow television takes long to redraw the page.
    setTimeout(() => this.#changes.emit())
  }
}
