import { constants } from 'node:os'

/** The exit code of a child process. Signals to us are passed on to it, and when it has ended we end too. */
export async function exitCodeOf(child) {
  let wasStopped = false
  let hasTerminal = true
  const passOn = (signal) => {
    wasStopped = true
    // It ends npm too. What our child makes of that is its own affair.
    if (signal === 'SIGHUP') hasTerminal = false
    child.kill(signal)
  }
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP']
  for (const signal of signals) process.on(signal, passOn)
  // npm runs us through a shell that doesn't pass signals on: if it is gone, npm was told to end.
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
