import type { BenchRow } from './row.ts'

export const playlistRows: BenchRow[] = []
