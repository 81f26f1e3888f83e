/** Waits until we are told to stop. Ctrl-C tells it twice: the terminal does, and so does the script that runs us. */
export function stopSignal(): Promise<unknown> {
  return new Promise((resolve) => {
    for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, resolve)
  })
}
