import type { BenchRow } from './row.ts'

export const guideRows: BenchRow[] = []
