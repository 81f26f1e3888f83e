import { useId } from 'react'

/** The program's sign and name. Names don't change with the reading direction. */
export function BrandWordmark({ height }: { height: number }) {
  const id = useId()
  return (
    <div
      role="img"
      aria-label="Qorvane"
      dir="ltr"
      style={{ display: 'inline-flex', alignItems: 'center', gap: height * 0.2, blockSize: height }}
    >
      <svg viewBox="0 0 64 64" style={{ blockSize: height * 0.72 }} aria-hidden="true">
        <linearGradient id={id} x1="0" y1="0" x2="1" y2="1">
          <stop stopColor="var(--accent-light)" />
          <stop offset="1" stopColor="var(--accent-deep)" />
        </linearGradient>
        <rect width="64" height="64" rx="16" fill={`url(#${id})`} />
        <path d="M20 46V20l26 13z" fill="#fff" stroke="#fff" strokeWidth="4" strokeLinejoin="round" />
      </svg>
      <span
        aria-hidden="true"
        style={{
          font: `700 ${height * 0.62}px / 1 'Inter Variable', sans-serif`,
          fontVariationSettings: "'opsz' 32",
          letterSpacing: '-0.045em',
        }}
      >
        Qorvane
      </span>
    </div>
  )
}
