/** The section icons of the home hub, which we have drawn ourselves in thin lines with square ends. */
const drawings = {
  search: (
    <>
      <circle cx="11" cy="11" r="6" />
      <path d="M16 16l5 5" />
    </>
  ),
  settings: (
    <>
      <path d="M9 9h6v6H9z" />
      <path d="M12 2v3M12 19v3M2 12h3M19 12h3M5 5l2 2M17 17l2 2M5 19l2-2M17 7l2-2" />
    </>
  ),
  playlists: (
    <>
      <path d="M4 6h12M4 12h12M4 18h8" />
      <path d="M18 14l5 3-5 3z" fill="currentColor" stroke="none" />
    </>
  ),
  favorites: <path d={star({ x: 12, y: 12.5 }, 9, 4)} />,
  guide: (
    <>
      <rect x="3" y="5" width="18" height="14" rx="2" />
      <path d="M3 10h18M3 14h18M9 5v14M15 5v14" />
    </>
  ),
  recordings: (
    <>
      <circle cx="12" cy="12" r="8" />
      <circle cx="12" cy="12" r="3.5" fill="currentColor" stroke="none" />
    </>
  ),
  catchup: (
    <>
      <path d="M12 4a8 8 0 1 1-8 8" />
      <path d="M4 4v5h5M12 8v4l3 2" />
    </>
  ),
}

export type PaintedIconName = keyof typeof drawings
export const paintedIconNames = Object.keys(drawings) as PaintedIconName[]

/** A section icon in the colour of the text around it. Screen readers skip it, so it needs a label beside it. */
export function PaintedIcon({ name, size }: { name: PaintedIconName; size: number }) {
  return (
    <svg
      viewBox="0 0 24 24"
      width={size}
      height={size}
      fill="none"
      stroke="currentColor"
      strokeWidth="1.8"
      strokeLinecap="square"
      aria-hidden
      style={{ flex: 'none' }}
    >
      {drawings[name]}
    </svg>
  )
}

function star({ x, y }: { x: number; y: number }, outer: number, inner: number): string {
  const points = Array.from({ length: 10 }, (_, i) => {
    const radius = i % 2 === 0 ? outer : inner
    const angle = (i * Math.PI) / 5 - Math.PI / 2
    return `${(x + radius * Math.cos(angle)).toFixed(2)} ${(y + radius * Math.sin(angle)).toFixed(2)}`
  })
  return `M${points.join('L')}Z`
}
