/**
 * The page of `npm run player`. It opens an address on each engine, and shows the picture and all that the engine
 * tells.
 */
import { StrictMode, useState } from 'react'
import { createRoot } from 'react-dom/client'
import type { PlayerBackend } from '../../src/features/playback/player_engine.ts'
import { applyTheme } from '../../src/ui/theme/theme.ts'
import styles from './main.module.css'
import { Pane } from './pane.tsx'

const provider = new URLSearchParams(location.search).get('provider') ?? ''
const samples: Record<string, string> = {
  'H.264, AAC': '/live/demo/demo/1.ts',
  'H.264, AC-3': '/live/demo/demo/2.ts',
  'HEVC, AAC': '/live/demo/demo/4.ts',
  'MPEG-2, MP2': '/live/demo/demo/8.ts',
  'Two sounds, subtitles': '/live/demo/demo/6.ts',
  HLS: '/live/demo/demo/1.m3u8',
  'HLS, AC-3': '/live/demo/demo/2.m3u8',
  'HLS, expiring token': '/live/expiringToken/demo/5.m3u8',
  FLV: '/live/demo/demo/1.flv',
  'Film, mp4': '/movie/demo/demo/1.mp4',
  'Film, index at its end': '/movie/oneConnection/demo/9.mp4',
  'Film, mkv': '/movie/demo/demo/1.mkv',
  'Refused login': '/live/refusedLogin/demo/1.ts',
  Gone: '/live/notFound/demo/1.ts',
  'Breaks off': '/live/droppedStream/demo/1.ts',
  'Breaks off, then refused': '/live/refusedAfterCut/demo/1.ts',
  'Stands still': '/live/frozenStream/demo/1.ts',
  'Ends late': '/live/lateEnd/demo/1.ts',
}
const engines: Record<PlayerBackend, string> = {
  media3: 'Media engine',
  libmpv: 'libmpv',
  platformPlayer: 'Platform player',
}

function PlayerPage() {
  const [address, setAddress] = useState(provider + samples['H.264, AAC'])
  const [backend, setBackend] = useState<PlayerBackend>('media3')
  const [panes, setPanes] = useState([1])
  const [target, setTarget] = useState(1)
  const [opened, setOpened] = useState<Record<number, { address: string; backend: PlayerBackend; at: number }>>({})
  const open = (wanted: string) => {
    setAddress(wanted)
    setOpened({ ...opened, [target]: { address: wanted, backend, at: Date.now() } })
  }

  return (
    <main className={styles.page}>
      <form
        className={styles.bar}
        onSubmit={(event) => {
          event.preventDefault()
          open(address)
        }}
      >
        <input aria-label="Address" value={address} onChange={({ target }) => setAddress(target.value)} />
        <select
          aria-label="Engine"
          value={backend}
          onChange={({ target }) => setBackend(target.value as PlayerBackend)}
        >
          {Object.entries(engines).map(([value, label]) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))}
        </select>
        <button className={styles.main}>Open</button>
        <button type="button" onClick={() => setPanes(panes.length === 1 ? [1, 2] : [1])}>
          {panes.length === 1 ? 'Second picture' : 'One picture'}
        </button>
      </form>
      <nav className={styles.samples}>
        {Object.entries(samples).map(([label, path]) => (
          <button key={label} onClick={() => open(provider + path)}>
            {label}
          </button>
        ))}
      </nav>
      <div className={styles.panes}>
        {panes.map((number) => (
          <Pane
            key={number}
            opened={opened[number]}
            isTarget={panes.length > 1 && number === target}
            onChoose={() => setTarget(number)}
          />
        ))}
      </div>
    </main>
  )
}

applyTheme(document.documentElement, {
  mode: 'appleDark',
  accent: 0xffff6a2b,
  screen: { television: false, width: innerWidth, height: innerHeight },
  textScale: 1,
  isLowTier: false,
})
createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <PlayerPage />
  </StrictMode>,
)
