import { uptime } from 'node:os'

/** Of the machine, its sleep included. */
export const uptimeMs = () => uptime() * 1000
