import { once } from 'node:events'
import { createServer, type AddressInfo, type Socket } from 'node:net'

/** Sends a transport stream to whoever asks over RTSP, within the same connection. */
export async function serveRtsp(open: () => Promise<AsyncIterable<Uint8Array>>) {
  const server = createServer((socket) => {
    let text = ''
    socket.on('error', () => {})
    socket.on('data', (data: Buffer) => {
      text += data.toString('latin1')
      for (let end = text.indexOf('\r\n\r\n'); end >= 0; end = text.indexOf('\r\n\r\n')) {
        const request = text.slice(0, end)
        text = text.slice(end + 4)
        const [method] = request.split(' ')
        const headers = [`CSeq: ${/CSeq: *(\d+)/i.exec(request)?.[1]}`, 'Session: 1']
        const sdp = method === 'DESCRIBE' ? 'v=0\r\ns=x\r\nt=0 0\r\nm=video 0 RTP/AVP 33\r\na=control:track\r\n' : ''
        if (method === 'SETUP') headers.push('Transport: RTP/AVP/TCP;unicast;interleaved=0-1')
        if (sdp) headers.push('Content-Type: application/sdp', `Content-Length: ${sdp.length}`)
        socket.write(`RTSP/1.0 200 OK\r\n${headers.join('\r\n')}\r\n\r\n${sdp}`)
        if (method === 'PLAY') send(socket, open()).catch(() => {}) // the provider has closed the stream
      }
    })
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    address: `rtsp://127.0.0.1:${(server.address() as AddressInfo).port}/live`,
    [Symbol.asyncDispose]: async () => void server.close(),
  }
}

async function send(socket: Socket, stream: Promise<AsyncIterable<Uint8Array>>) {
  let number = 0
  let rest = Buffer.alloc(0)
  for await (const chunk of await stream) {
    if (socket.destroyed) return
    rest = Buffer.concat([rest, chunk])
    for (; rest.length >= 1316; rest = rest.subarray(1316)) {
      const head = Buffer.from([0x24, 0, 0, 0, 0x80, 33, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1])
      head.writeUInt16BE(12 + 1316, 2)
      head.writeUInt16BE(number++ & 0xffff, 6)
      head.writeUInt32BE(Math.round(performance.now() * 90) >>> 0, 8)
      socket.write(Buffer.concat([head, rest.subarray(0, 1316)]))
    }
  }
}
