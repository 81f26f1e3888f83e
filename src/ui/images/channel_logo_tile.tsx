import type { CSSProperties } from 'react'
import styles from './channel_logo_tile.module.css'
import { monogramOf } from './monogram.ts'
import { NetworkImage } from './network_image.tsx'

/** A channel's logo on a square. While there is no logo, the channel's initial is shown. */
export function ChannelLogoTile({
  address,
  name,
  size,
  radius = 8,
}: {
  address: string | null
  name: string
  size: number
  radius?: number
}) {
  return (
    <span
      className={styles.tile}
      style={{ inlineSize: size, blockSize: size, '--radius': `${radius}px` } as CSSProperties}
      aria-hidden
    >
      <NetworkImage
        address={address}
        kind="logo"
        fit="contain"
        inset={0.12 * size}
        placeholder={<InitialsAvatar name={name} size={size} />}
      />
    </span>
  )
}

/** The channel's initial on a muted colour, which is always the same for the same name. */
function InitialsAvatar({ name, size }: { name: string; size: number }) {
  return (
    <span className={styles.avatar} style={{ background: avatarColorFor(name), fontSize: 0.42 * size }}>
      {monogramOf(name)}
    </span>
  )
}

const colours = [
  '#2e3a47',
  '#40342e',
  '#2e4035',
  '#3a2e40',
  '#40392e',
  '#2e3540',
  '#3f2e2e',
  '#2e4040',
  '#332e40',
  '#2e402f',
  '#40342e',
  '#383a40',
]

function avatarColorFor(name: string): string {
  let hash = 0
  for (let i = 0; i < name.length; i++) hash = (hash * 31 + name.charCodeAt(i)) | 0
  // Not quite opaque, which saves a list dozens of layers: Chromium draws texts on an opaque background in layers of
  // their own.
  return colours[Math.abs(hash % colours.length)]! + 'fe'
}
