import { useEffect, useRef, useState } from 'react'
import {
  aspectModes,
  type AspectMode,
  type PlaybackStats,
  type PlayerBackend,
  type Track,
} from '../../src/features/playback/player_engine.ts'
import { watchedEngine, type HeardEvent, type WatchedEngine } from './engines.ts'
import styles from './main.module.css'

interface PaneProps {
  opened: { address: string; backend: PlayerBackend; at: number } | undefined
  isTarget: boolean
  onChoose: () => void
}

/** One engine: its picture, translucent controls over it, and its events. */
export function Pane({ opened, isTarget, onChoose }: PaneProps) {
  const stage = useRef<HTMLDivElement>(null)
  const [watched, setWatched] = useState<WatchedEngine | null>(null)
  const [failure, setFailure] = useState('')
  const [events, setEvents] = useState<HeardEvent[]>([])
  const [isMuted, setMuted] = useState(false)
  const backend = opened?.backend

  useEffect(() => {
    if (!backend) return
    let engine: WatchedEngine | null = null
    let isLeft = false
    watchedEngine('fullScreen', { backend }).then(
      (made) => {
        engine = made
        if (isLeft) return made.engine.dispose()
        made.engine.showIn(stage.current!)
        made.engine.setStatsEnabled(true)
        setWatched(made)
        setFailure('')
      },
      (error: unknown) => setFailure(String(error)),
    )
    return () => {
      isLeft = true
      setWatched(null)
      engine?.engine.dispose().catch((error: unknown) => setFailure(String(error)))
    }
  }, [backend])

  useEffect(() => {
    if (!watched || !opened) return
    watched.onEvent = () => setEvents([...watched.events])
    setFailure('')
    watched.open(opened.address).catch((error: unknown) => setFailure(String(error)))
  }, [watched, opened])

  const engine = watched?.engine
  const run = (action: Promise<unknown>) => {
    action.catch((error: unknown) => setFailure(String(error)))
  }
  return (
    <section className={styles.pane} data-target={isTarget || undefined} onClick={onChoose}>
      <div className={styles.stage}>
        <div ref={stage} className={styles.picture} />
        <p className={styles.title} dir="auto">
          {failure || opened?.address || 'Nothing is open'}
        </p>
        {engine && (
          <div className={styles.controls}>
            <button onClick={() => run(engine.playing ? engine.pause() : engine.play())}>
              {engine.playing ? 'Pause' : 'Play'}
            </button>
            <span className={styles.time}>
              {engine.buffering ? 'Loading ' : ''}
              {clock(engine.positionMs)}
              {engine.durationMs > 0 && ` / ${clock(engine.durationMs)}`}
            </span>
            <input
              type="range"
              aria-label="Position"
              disabled={engine.durationMs === 0}
              max={engine.durationMs || 1}
              value={engine.positionMs}
              onChange={({ target }) => run(engine.seek(Number(target.value)))}
            />
            <TrackChoice
              label="Sound"
              tracks={engine.tracks.audio}
              chosen={engine.selection.audio}
              choose={(id) => run(engine.setAudioTrack(id))}
            />
            <TrackChoice
              label="Subtitles"
              tracks={[noSubtitles, ...engine.tracks.subtitle]}
              chosen={engine.selection.subtitle ?? 'no'}
              choose={(id) => run(engine.setSubtitleTrack(id))}
            />
            <select aria-label="Picture" onChange={({ target }) => engine.setAspect(target.value as AspectMode)}>
              {aspectModes.map((mode) => (
                <option key={mode}>{mode}</option>
              ))}
            </select>
            <button
              onClick={() => {
                setMuted(!isMuted)
                run(engine.setVolume(isMuted ? 1 : 0))
              }}
            >
              {isMuted ? 'Unmute' : 'Mute'}
            </button>
            <button onClick={() => run(engine.enterPictureInPicture())}>Own window</button>
          </div>
        )}
      </div>
      <Stats stats={events.findLast(({ name }) => name === 'stats')?.value as PlaybackStats | undefined} />
      <ol className={styles.events}>
        {events
          .filter(({ name }) => name !== 'position' && name !== 'stats')
          .toReversed()
          .map(({ atMs, name, value }, i) => (
            <li key={events.length - i} data-name={name}>
              <time>{atMs} ms</time> <b>{name}</b> <span dir="auto">{describe(value)}</span>
            </li>
          ))}
      </ol>
    </section>
  )
}

const noSubtitles: Track = { id: 'no', title: 'No subtitles', language: null, codec: null }

interface TrackChoiceProps {
  label: string
  tracks: readonly Track[]
  chosen: string | null
  choose: (id: string) => void
}

function TrackChoice({ label, tracks, chosen, choose }: TrackChoiceProps) {
  return (
    <select
      aria-label={label}
      disabled={tracks.length < 2}
      value={chosen ?? ''}
      onChange={({ target }) => choose(target.value)}
    >
      {tracks.map(({ id, title, language, codec }) => (
        <option key={id} value={id}>
          {[title, language, codec].filter(Boolean).join(' · ') || id}
        </option>
      ))}
    </select>
  )
}

function Stats({ stats }: { stats: PlaybackStats | undefined }) {
  const shown = Object.entries(stats ?? {}).filter(([, value]) => value !== null)
  return (
    <dl className={styles.stats}>
      {shown.map(([name, value]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>{typeof value === 'number' ? Math.round(value * 100) / 100 : value}</dd>
        </div>
      ))}
    </dl>
  )
}

const describe = (value: unknown) =>
  JSON.stringify(value, (_, inner: unknown) => (inner === null || inner === false ? undefined : inner))

function clock(ms: number) {
  const seconds = Math.floor(ms / 1000)
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
