/** For programs that are started by hand: where their port is taken, a sentence says so in place of a stack trace. */
export const endIfPortIsTaken = (advice: string) => (error: NodeJS.ErrnoException & { port?: number }) => {
  if (error.code !== 'EADDRINUSE') throw error
  console.error(`Port ${error.port} is taken by another program. ${advice}`)
  process.exit(1)
}
