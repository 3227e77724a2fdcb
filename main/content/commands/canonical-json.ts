import { isRecord } from '../../../common/is-record'
import { sha256 } from '../../../platform/sha256'

/** One text for equal values, whatever the order of their members. Bytes enter by their digest. */
export function canonicalJson(value: unknown): string {
  if (value instanceof Uint8Array) return canonicalJson({ $bytesSha256: sha256(value) })
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`
  if (!isRecord(value)) return JSON.stringify(value ?? null)
  const members = Object.keys(value)
    .filter(name => value[name] !== undefined)
    .sort()
    .map(name => `${JSON.stringify(name)}:${canonicalJson(value[name])}`)
  return `{${members.join(',')}}`
}
