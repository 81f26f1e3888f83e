import { constants } from 'node:os'

/**
 * Waits for a child process to end, and returns its exit code. Signals to us are passed on to the child; after such a
 * signal we exit, too, as soon as the child has ended.
 */
export async function exitCodeOf(child) {
  let wasStopped = false
  let hasTerminal = true
  const passOn = (signal) => {
    wasStopped = true
    // If the terminal has closed, npm ends, too. So npm's end no longer means that the child has to end.
    if (signal === 'SIGHUP') hasTerminal = false
    child.kill(signal)
  }
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP']
  for (const signal of signals) process.on(signal, passOn)
  // npm runs us through a shell that doesn't pass signals on. If that shell is gone, npm was told to end.
  const parent = process.ppid
  const watching = setInterval(() => {
    if (process.env.npm_lifecycle_event && hasTerminal && process.ppid !== parent) passOn('SIGTERM')
  }, 500)
  try {
    const code = await new Promise((resolve, reject) => {
      child.on('error', reject)
      child.on('close', (ownCode, signal) => resolve(ownCode ?? 128 + constants.signals[signal]))
    })
    if (wasStopped) process.exit(code)
    return code
  } finally {
    clearInterval(watching)
    for (const signal of signals) process.off(signal, passOn)
  }
}
