/**
 * Types for the part of castv2 that the receiver uses: a TLS server whose messages name their
 * client, sender, recipient and namespace.
 */
declare module 'castv2' {
  export class Server {
    readonly server: import('node:tls').Server
    constructor(options: { key: string; cert: string })
    listen(port: number, host: string, listening: () => void): void
    on(
      event: 'message',
      hear: (client: string, from: string, to: string, namespace: string, data: string) => void,
    ): void
    send(client: string, from: string, to: string, namespace: string, data: string): void
    close(): void
  }
}
