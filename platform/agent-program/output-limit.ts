import type { MessagesRequest } from './request-body'

type Body = MessagesRequest['body']

/** By model: the most output tokens that its endpoint lets a request ask for. Learnt from refusals. */
const limits = new Map<string, number>()

/** Small models refuse a request that asks for more output than they can give, or than their window has `room` for. */
export function withinOutputLimit(body: Body, room: number): Body {
  const limit = Math.min(limits.get(body.model) ?? room, room)
  if (Number(body.max_tokens) <= limit) return body
  // Reasoning counts as output, and needs room for an answer after it.
  const thinking = { type: 'enabled', budget_tokens: Math.floor(limit / 2) }
  return { ...body, max_tokens: limit, ...(budgetOf(body) >= limit && { thinking }) }
}

/** How endpoints say that input and output together exceed the window. */
const SHARED_WINDOW = [
  /context length is (?<window>\d+) tokens\D+(?:\d+ tokens \()?(?<input>\d+) (?:input tokens|in the messages)/i,
  /(?<input>\d+) \+ \d+ > (?<window>\d+)/,
]
/** With less of the window left, a conversation is better summarised than answered. */
const SMALLEST_SHARE = 1 / 16

/** What a window has left for output; 0 when that is too little, nothing when the refusal is about something else. */
export function outputRoomIn(refusal: string): number | undefined {
  const counts = SHARED_WINDOW.map(words => words.exec(refusal)?.groups).find(Boolean)
  if (!counts) return undefined
  const window = Number(counts.window)
  const room = window - Number(counts.input)
  return room >= window * SMALLEST_SHARE ? room : 0
}

/** Whether a refusal names a lower limit, with which the request can be sent again. */
export function learnOutputLimit({ model, max_tokens }: Body, refusal: string): boolean {
  if (!/max_\w*tokens/i.test(refusal)) return false
  // "max_tokens: 32000 > 8192, which is the maximum", "should be in [1, 8192]", "supports at most 4,096".
  const numbers = refusal.match(/\d[\d,]*/g)?.map(number => Number(number.replaceAll(',', ''))) ?? []
  const limit = Math.max(0, ...numbers.filter(number => number < Number(max_tokens)))
  if (limit < SMALLEST_LIMIT) return false
  limits.set(model, limit)
  return true
}

/** Below this the number is something else, such as the version of the model. */
const SMALLEST_LIMIT = 256

const budgetOf = ({ thinking }: Body): number =>
  typeof thinking === 'object' && thinking !== null && 'budget_tokens' in thinking ? Number(thinking.budget_tokens) : 0
