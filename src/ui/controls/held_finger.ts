let isHeld = false

/** The finger that is down has done something by being held: its click chooses nothing, whatever has come up under it. */
export const countAsHeld = () => (isHeld = true)

/** Whether the click comes from such a finger. Keys and other programs click without one, and count no clicks. */
export const isFromHeldFinger = ({ detail }: { detail: number }) => detail > 0 && isHeld

if (typeof window !== 'undefined') window.addEventListener('pointerdown', () => (isHeld = false), { capture: true })
