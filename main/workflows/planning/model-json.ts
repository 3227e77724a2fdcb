import { isRecord } from '../../../common/is-record'

const FENCE = '```'

/** Where a model's answer may hold its JSON object, the likeliest first: in a json block, in any block, anywhere. */
export function jsonSpans(answer: string): string[] {
  return [fencedBlock(answer, /```json/i), fencedBlock(answer, /```/), answer].flatMap(text => {
    const [start, end] = [text.indexOf('{'), text.lastIndexOf('}')]
    return start >= 0 && end > start ? text.slice(start, end + 1) : []
  })
}

function fencedBlock(answer: string, opening: RegExp): string {
  const start = answer.search(opening)
  const end = start < 0 ? -1 : answer.indexOf(FENCE, start + FENCE.length)
  return end < 0 ? '' : answer.slice(start, end)
}

export function parseSpan(span: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(span)
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}
