/** The small part of DNS that finds services in the local network. */

export const recordTypes = { pointer: 12, text: 16, service: 33 } as const

export interface DnsRecord {
  readonly name: string
  readonly type: number
  readonly data: Buffer
}

/** Asks who offers a service, such as "_googlecast._tcp.local". */
export function dnsQuestion(name: string): Buffer {
  const header = Buffer.alloc(12)
  header.writeUInt16BE(1, 4)
  return Buffer.concat([header, dnsName(name), Buffer.from([0, recordTypes.pointer, 0, 1])])
}

export function dnsAnswer(records: readonly DnsRecord[]): Buffer {
  const header = Buffer.alloc(12)
  header.writeUInt16BE(0x8400, 2)
  header.writeUInt16BE(records.length, 6)
  const parts = records.map(({ name, type, data }) => {
    const fields = Buffer.alloc(10)
    fields.writeUInt16BE(type, 0)
    fields.writeUInt16BE(1, 2)
    fields.writeUInt32BE(120, 4)
    fields.writeUInt16BE(data.length, 8)
    return Buffer.concat([dnsName(name), fields, data])
  })
  return Buffer.concat([header, ...parts])
}

export const dnsName = (name: string) => Buffer.concat([...name.split('.').map(withLength), Buffer.from([0])])

/** A list of short texts, each behind its length. */
export const dnsTexts = (texts: readonly string[]) => Buffer.concat(texts.map(withLength))

function withLength(text: string): Buffer {
  const bytes = Buffer.from(text)
  return Buffer.concat([Buffer.from([bytes.length]), bytes])
}

/** Reads all records of an answer. A question has none, and neither has a damaged message. */
export function readDnsAnswer(message: Buffer): DnsRecord[] {
  try {
    if ((message.readUInt16BE(2) & 0x8000) === 0) return []
    let at = 12
    for (let left = message.readUInt16BE(4); left > 0; left--) at = readName(message, at).end + 4
    const count = message.readUInt16BE(6) + message.readUInt16BE(8) + message.readUInt16BE(10)
    return Array.from({ length: Math.min(count, 200) }, () => {
      const { name, end } = readName(message, at)
      const type = message.readUInt16BE(end)
      const length = message.readUInt16BE(end + 8)
      at = end + 10 + length
      if (at > message.length) throw new RangeError('the record is longer than its message')
      return { name, type, data: message.subarray(end + 10, at) }
    })
  } catch (error) {
    if (error instanceof RangeError) return []
    throw error
  }
}

/** Reads texts of the form `name=value`, and returns the values by name. */
export function readDnsTexts(data: Buffer): Map<string, string> {
  const texts = new Map<string, string>()
  for (let at = 0; at < data.length; at += 1 + data[at]!) {
    const text = data.subarray(at + 1, at + 1 + data[at]!).toString()
    const equals = text.indexOf('=')
    if (equals > 0) texts.set(text.slice(0, equals), text.slice(equals + 1))
  }
  return texts
}

/** Reads a name. It may end in a reference to another one further up in the message. */
function readName(message: Buffer, start: number): { name: string; end: number } {
  const labels: string[] = []
  let end: number | null = null
  let at = start
  for (let steps = 0; steps < 128; steps++) {
    const length = message.readUInt8(at)
    if (length === 0) return { name: labels.join('.'), end: end ?? at + 1 }
    if (length >= 0xc0) {
      end ??= at + 2
      at = message.readUInt16BE(at) & 0x3fff
    } else {
      labels.push(message.subarray(at + 1, at + 1 + length).toString())
      at += 1 + length
    }
  }
  throw new RangeError('the name has no end')
}
