// How values cross between pages and main process: JSON text, with a mark for what JSON can't say.
// Bytes follow the text unchanged, so a large file is copied but never re-coded.

const MARK = '$shell'

/** Room for 32 MiB of bytes, also as the text of a data address. */
export const LARGEST_MESSAGE = 96 * 1024 * 1024

type Packed = string | number | boolean | null | Packed[] | { [key: string]: Packed }

function pack(value: unknown, attachments: Uint8Array[]): Packed {
  if (value === undefined) return { [MARK]: 'undefined' }
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value
  if (typeof value === 'number') return value
  if (typeof value !== 'object') throw new TypeError(`A ${typeof value} can't be sent between page and main process.`)
  if (value instanceof ArrayBuffer) return attach(new Uint8Array(value), attachments)
  if (ArrayBuffer.isView(value)) {
    return attach(new Uint8Array(value.buffer, value.byteOffset, value.byteLength), attachments)
  }
  if (Array.isArray(value)) return Array.from(value, item => pack(item, attachments))
  if ('toJSON' in value && typeof value.toJSON === 'function') return pack(value.toJSON(), attachments)
  const record = Object.fromEntries(Object.entries(value).map(([key, item]) => [key, pack(item, attachments)]))
  return MARK in record ? { [MARK]: 'record', record } : record
}

function attach(bytes: Uint8Array, attachments: Uint8Array[]): Packed {
  attachments.push(bytes)
  return { [MARK]: 'bytes', length: bytes.length }
}

/** In place, since the value is freshly parsed: copying a long list would hold up a frame of the page. */
function unpack(value: Packed, takeBytes: (length: number) => Uint8Array): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(item => unpack(item, takeBytes))
  if (value[MARK] === 'undefined') return undefined
  if (value[MARK] === 'bytes') return takeBytes(Number(value.length))
  const record = value[MARK] === 'record' ? value.record : value
  if (typeof record !== 'object' || record === null || Array.isArray(record)) return {}
  const unpacked: Record<string, unknown> = record
  for (const key of Object.keys(record)) {
    const item = record[key]
    if (typeof item === 'object') unpacked[key] = unpack(item, takeBytes)
  }
  return unpacked
}

/** Text when there are no bytes; otherwise the text's length in four bytes, the text, then all bytes in order. */
export function encode(value: unknown): string | Uint8Array<ArrayBuffer> {
  const attachments: Uint8Array[] = []
  const text = JSON.stringify(pack(value, attachments))
  if (attachments.length === 0) {
    refuseLarger(text.length)
    return text
  }
  const head = new TextEncoder().encode(text)
  const size = attachments.reduce((sum, bytes) => sum + bytes.length, 4 + head.length)
  refuseLarger(size)
  const frame = new Uint8Array(size)
  new DataView(frame.buffer).setUint32(0, head.length)
  frame.set(head, 4)
  let position = 4 + head.length
  for (const bytes of attachments) {
    frame.set(bytes, position)
    position += bytes.length
  }
  return frame
}

export function decode(message: string | Uint8Array): unknown {
  if (typeof message === 'string') return unpack(JSON.parse(message), () => new Uint8Array())
  const headLength = new DataView(message.buffer, message.byteOffset).getUint32(0)
  let position = 4 + headLength
  const text = new TextDecoder().decode(message.subarray(4, position))
  return unpack(JSON.parse(text), length => {
    // A copy with a buffer of its own: users of `.buffer` must not see the rest of the message.
    const bytes = new Uint8Array(message.subarray(position, position + length))
    position += length
    return bytes
  })
}

function refuseLarger(size: number): void {
  if (size > LARGEST_MESSAGE) throw new RangeError('The message is too large to be sent between page and main process.')
}
