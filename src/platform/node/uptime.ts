import { uptime } from 'node:os'

/** How long the machine has been running, its sleep included. */
export const uptimeMs = () => uptime() * 1000
