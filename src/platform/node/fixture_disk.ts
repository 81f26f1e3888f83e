import { execFileSync } from 'node:child_process'
import { appendFileSync, mkdtempSync, rmdirSync, statfsSync, statSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Mounts a small disk for tests that fill it up. Null if this user may not mount one. */
export function mountSmallDisk(megabytes: number) {
  const folder = mkdtempSync(join(tmpdir(), 'qorvane-disk-'))
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${megabytes}m`, 'tmpfs', folder], { stdio: 'ignore' })
  } catch {
    rmdirSync(folder)
    return null
  }
  const ballast = join(folder, 'ballast')
  return {
    folder,
    freeBytes() {
      const { bavail, bsize } = statfsSync(folder)
      return bavail * bsize
    },
    /** Fills the disk, as other programs would do, except for `leftBytes`. */
    fill(leftBytes = 0) {
      const piece = Buffer.alloc(64 * 1024)
      try {
        for (;;) appendFileSync(ballast, piece)
      } catch {
        if (leftBytes > 0) truncateSync(ballast, statSync(ballast).size - leftBytes)
      }
    },
    unmount() {
      execFileSync('umount', ['-l', folder])
      rmdirSync(folder)
    },
  }
}
