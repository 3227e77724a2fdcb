import type { MessagesRequest } from './request-body'

type Body = MessagesRequest['body']

interface Extra {
  /** How refusals name it. */
  name: RegExp
  without(body: Body): Body
}

/** What requests ask for beside an answer. Gateways and older models don't know all of it. */
const EXTRAS: readonly Extra[] = [
  {
    name: /thinking|output_config|effort/i,
    without: ({ thinking: _, output_config: __, ...rest }) => rest as Body,
  },
  {
    name: /cache_control/i,
    without: body =>
      JSON.parse(JSON.stringify(body, (key, value) => (key === 'cache_control' ? undefined : value)) ?? ''),
  },
]

/** By model. Learnt from refusals. */
const refusedExtras = new Map<string, Set<Extra>>()

export const withAcceptedExtras = (body: Body): Body =>
  [...(refusedExtras.get(body.model) ?? [])].reduce((rest, extra) => extra.without(rest), body)

/** Whether a refusal is about an extra, so that the request can be sent again without it. */
export function learnRefusedExtra({ model }: Body, refusal: string): boolean {
  // That is about reasoning within the conversation.
  if (/signature|modified/i.test(refusal)) return false
  const extra = EXTRAS.find(({ name }) => name.test(refusal))
  const known = refusedExtras.get(model) ?? new Set()
  if (!extra || known.has(extra)) return false
  refusedExtras.set(model, known.add(extra))
  return true
}
