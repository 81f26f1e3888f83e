/** For programs that are started by hand: where their port is taken, a sentence says so in place of a stack trace. */
export const endIfPortIsTaken = (advice: string) => (error: NodeJS.ErrnoException & { port?: number }) => {
  // The second is how Vite says it.
  const port = error.code === 'EADDRINUSE' ? error.port : /^Port (\d+) is already in use$/.exec(error.message)?.[1]
  if (port === undefined) throw error
  console.error(`Port ${port} is taken by another program. ${advice}`)
  process.exit(1)
}
