import { useId, type ReactNode } from 'react'
import { PaintedIcon } from '../../../../ui/icons/painted_icon.tsx'
import styles from './onboarding_drawings.module.css'

/** A lock on a shield. */
export function PrivacyDrawing() {
  const id = useId()
  const shield = 'M0 -120l98 34v80c0 62-40 104-98 126-58-22-98-64-98-126v-80z'
  return (
    <Drawing>
      <linearGradient id={id} x1="0" y1="0" x2="1" y2="1">
        <stop stopColor="#a48bff" />
        <stop offset="1" stopColor="#4a2fc0" />
      </linearGradient>
      <g transform="translate(240 132) scale(0.78)">
        <path className={styles.halo} d={shield} transform="scale(1.34)" />
        <path className={styles.halo} d={shield} transform="scale(1.17)" />
        <path d={shield} fill={`url(#${id})`} stroke={`url(#${id})`} strokeWidth="10" strokeLinejoin="round" />
        <path className={styles.shackle} d="M-24 -10v-20a24 24 0 0 1 48 0v20" />
        <rect x={-42} y={-14} width={84} height={66} rx={14} fill="#fff" />
        <path d="M0 10v18" stroke="#4a2fc0" strokeWidth="9" strokeLinecap="round" />
      </g>
    </Drawing>
  )
}

/** A television, a strip of channels and a remote whose up and down keys light up. */
export function ZapByRemoteDrawing() {
  const id = useId()
  return (
    <Drawing>
      <path className={styles.device} d="M164 228h44l8 26h-60z" />
      <rect className={styles.device} x={126} y={250} width={120} height={8} rx={4} />
      <rect className={styles.device} x={8} y={8} width={356} height={224} rx={18} />
      <Landscape id={id} x={16} y={16} width={340} height={208} radius={11} />
      <g transform="translate(34 48)">
        <ChannelRow y={0} colour="var(--drawing-series)" nameWidth={56} />
        <ChannelRow y={50} colour="var(--drawing-live)" nameWidth={70} isCurrent />
        <ChannelRow y={100} colour="var(--drawing-movies)" nameWidth={48} />
      </g>
      <g transform="translate(390 14)">
        <rect className={styles.device} width={76} height={240} rx={38} />
        <circle className={styles.key} cx={38} cy={78} r={30} />
        <circle className={styles.device} cx={38} cy={78} r={11} />
        <path className={styles.lit} d="M30 61l8-8 8 8M30 95l8 8 8-8" />
        <circle className={styles.key} cx={24} cy={138} r={8} />
        <circle className={styles.key} cx={52} cy={138} r={8} />
        <circle className={styles.key} cx={24} cy={166} r={8} />
        <circle className={styles.key} cx={52} cy={166} r={8} />
        <rect className={styles.key} x={26} y={192} width={24} height={8} rx={4} />
      </g>
    </Drawing>
  )
}

/** A phone held sideways with a finger that draws the next channel up. */
export function ZapBySwipeDrawing() {
  const id = useId()
  return (
    <Drawing>
      <rect className={styles.device} x={30} y={28} width={420} height={212} rx={34} />
      <Landscape id={id} x={42} y={40} width={396} height={188} radius={24} />
      <linearGradient id={`${id}trail`} x1="0" y1="1" x2="0" y2="0">
        <stop stopColor="#fff" stopOpacity="0" />
        <stop offset="1" stopColor="#fff" stopOpacity=".55" />
      </linearGradient>
      <rect x={222} y={92} width={36} height={124} rx={18} fill={`url(#${id}trail)`} />
      <circle cx={240} cy={110} r={18} fill="#fff" />
      <path className={styles.swipe} d="M228 78l12-12 12 12" />
      <path className={styles.swipe} d="M228 62l12-12 12 12" opacity=".45" />
    </Drawing>
  )
}

/** A search field, and a channel, a movie and a series that it has found. */
export function SearchDrawing() {
  const id = useId()
  return (
    <Drawing>
      <rect className={styles.device} x={60} y={18} width={360} height={60} rx={30} />
      <circle className={styles.line} cx={95} cy={46} r={10} />
      <path className={styles.line} d="M102.5 53.5l8 8" />
      <rect className={styles.text} x={128} y={42} width={112} height={12} rx={6} />
      <rect x={250} y={34} width={3} height={28} rx={1.5} fill="var(--accent)" />
      <g transform="translate(60 102)">
        <Found id={`${id}a`} x={0} colour="var(--drawing-live)">
          <rect x={26} y={34} width={56} height={38} rx={8} />
          <path d="M42 24l12 10 12-10" />
        </Found>
        <Found id={`${id}b`} x={126} colour="var(--drawing-movies)">
          <rect x={26} y={26} width={56} height={46} rx={8} />
          <path d="M26 40h56M40 26l-6 14M56 26l-6 14M72 26l-6 14" />
        </Found>
        <Found id={`${id}c`} x={252} colour="var(--drawing-series)">
          <rect x={26} y={38} width={56} height={34} rx={8} />
          <path d="M32 30h44M38 22h32" />
        </Found>
      </g>
    </Drawing>
  )
}

/** The home menu with its settings entry chosen, and what can be set there. */
export function SettingsDrawing() {
  return (
    <Drawing>
      <rect className={styles.device} x={40} y={14} width={400} height={244} rx={22} />
      <g transform="translate(58 32)">
        {[0, 1, 3].map((row) => (
          <g key={row} transform={`translate(0 ${row * 53})`} opacity=".55">
            <circle className={styles.text} cx={24} cy={24} r={9} />
            <rect className={styles.text} x={44} y={19} width={[52, 40, 0, 46][row]} height={10} rx={5} />
          </g>
        ))}
        <g transform="translate(0 106)">
          <rect className={styles.chosen} width={124} height={48} rx={12} />
          <g className={styles.onChosen} transform="translate(12 12)">
            <PaintedIcon name="settings" size={24} />
          </g>
          <rect className={styles.onChosenText} x={46} y={19} width={58} height={10} rx={5} />
        </g>
      </g>
      <g transform="translate(206 34)">
        <Option y={0} width={92} colour="var(--drawing-series)" isOn />
        <Option y={70} width={70} colour="var(--drawing-movies)" />
        <g transform="translate(0 140)">
          <rect className={styles.card} width={214} height={62} rx={14} />
          <rect className={styles.groove} x={18} y={28} width={178} height={6} rx={3} />
          <rect x={18} y={28} width={112} height={6} rx={3} fill="var(--drawing-settings)" />
          <circle cx={130} cy={31} r={11} fill="#fff" />
        </g>
      </g>
    </Drawing>
  )
}

function Drawing({ children }: { children: ReactNode }) {
  return (
    <svg className={styles.drawing} viewBox="0 0 480 268" aria-hidden="true">
      {children}
    </svg>
  )
}

/** What the drawn screens show: evening over hills. */
function Landscape({
  id,
  x,
  y,
  width,
  height,
  radius,
}: Record<'x' | 'y' | 'width' | 'height' | 'radius', number> & { id: string }) {
  return (
    <>
      <linearGradient id={`${id}sky`} x1="0" y1="0" x2="0" y2="1">
        <stop stopColor="#251a52" />
        <stop offset=".5" stopColor="#7a4fd0" />
        <stop offset=".78" stopColor="#ff7d6b" />
        <stop offset="1" stopColor="#ffc27a" />
      </linearGradient>
      <clipPath id={`${id}screen`}>
        <rect x={x} y={y} width={width} height={height} rx={radius} />
      </clipPath>
      <g clipPath={`url(#${id}screen)`}>
        <rect x={x} y={y} width={width} height={height} fill={`url(#${id}sky)`} />
        <g transform={`translate(${x} ${y}) scale(${width / 344} ${height / 212})`}>
          <circle cx={262} cy={104} r={28} fill="#fff1c9" />
          <path d="M0 150c40-34 84-40 130-10s66 10 104-10 76-6 110 14v70H0z" fill="#5b3590" />
          <path d="M0 182c60-34 110-10 168 0s116-32 176-12v50H0z" fill="#2a1854" />
        </g>
      </g>
      <rect className={styles.rim} x={x} y={y} width={width} height={height} rx={radius} />
    </>
  )
}

function ChannelRow({
  y,
  colour,
  nameWidth,
  isCurrent = false,
}: {
  y: number
  colour: string
  nameWidth: number
  isCurrent?: boolean
}) {
  return (
    <g transform={`translate(0 ${y})`}>
      <rect width={136} height={42} rx={11} fill={isCurrent ? '#fff' : '#0a0a12'} opacity={isCurrent ? 1 : 0.5} />
      <rect x={8} y={8} width={26} height={26} rx={7} fill={colour} />
      <rect
        x={44}
        y={16}
        width={nameWidth}
        height={10}
        rx={5}
        fill={isCurrent ? '#16161a' : '#fff'}
        opacity={isCurrent ? 1 : 0.75}
      />
    </g>
  )
}

function Found({ id, x, colour, children }: { id: string; x: number; colour: string; children: ReactNode }) {
  return (
    <g transform={`translate(${x} 0)`}>
      <linearGradient id={id} x1="0" y1="0" x2="1" y2="1">
        <stop stopColor={colour} />
        <stop offset="1" stopColor={colour} stopOpacity=".45" />
      </linearGradient>
      <rect className={styles.device} width={108} height={148} rx={16} />
      <rect width={108} height={98} rx={16} fill={`url(#${id})`} />
      <g className={styles.found}>{children}</g>
      <rect className={styles.text} x={14} y={111} width={64} height={9} rx={4.5} />
      <rect className={styles.text} x={14} y={127} width={40} height={7} rx={3.5} opacity=".5" />
    </g>
  )
}

function Option({ y, width, colour, isOn = false }: { y: number; width: number; colour: string; isOn?: boolean }) {
  return (
    <g transform={`translate(0 ${y})`}>
      <rect className={styles.card} width={214} height={62} rx={14} />
      <rect className={styles.text} x={18} y={26} width={width} height={10} rx={5} />
      <rect
        x={154}
        y={19}
        width={44}
        height={24}
        rx={12}
        fill={isOn ? colour : undefined}
        className={isOn ? undefined : styles.groove}
      />
      <circle cx={isOn ? 186 : 166} cy={31} r={9} fill="#fff" />
    </g>
  )
}
