/**
 * Waits until we are told to stop. Ctrl-C does so twice, by the terminal and by the script that runs us, and the second
 * signal must not end us.
 */
export function stopSignal(): Promise<unknown> {
  return new Promise((resolve) => {
    for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, resolve)
  })
}
