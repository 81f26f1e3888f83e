/** Ends a program that was started by hand if its port is taken. A sentence says so, in place of a stack trace. */
export const endIfPortIsTaken = (advice: string) => (error: NodeJS.ErrnoException & { port?: number }) => {
  // Vite's error has no code, only a text.
  const port = error.code === 'EADDRINUSE' ? error.port : /^Port (\d+) is already in use$/.exec(error.message)?.[1]
  if (port === undefined) throw error
  console.error(`Port ${port} is taken by another program. ${advice}`)
  process.exit(1)
}
