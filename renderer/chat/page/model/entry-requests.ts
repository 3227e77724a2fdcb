import { isRecord } from '../../../../common/is-record'

/** What another page sent the user here for. */
export type EntryRequest =
  | { kind: 'continue-task'; taskId: string }
  | { kind: 'create-agent' }
  | { kind: 'edit-agent'; slug: string }
  | { kind: 'run-agent'; slug: string; input: Record<string, unknown> }

const RUN_KEY = 'ai-session:auto-run-agent'
const EDIT_KEY = 'ai-session:auto-edit-agent'

/** The first request that is meant for this partner. One for another partner waits for its page. */
export function readEntryRequest(wkpCode: string, query: URLSearchParams): EntryRequest | undefined {
  const taskId = query.get('continueTaskId')
  if (taskId) return { kind: 'continue-task', taskId }
  if (query.get('createAgent') === '1') return { kind: 'create-agent' }
  const run = readStored(RUN_KEY, wkpCode)
  if (run && isRecord(run.input)) return { kind: 'run-agent', slug: run.slug, input: run.input }
  const edit = readStored(EDIT_KEY, wkpCode)
  return edit && { kind: 'edit-agent', slug: edit.slug }
}

/** Answers the query without the request, so that it is not acted on again. */
export function forgetEntryRequest({ kind }: EntryRequest, query: URLSearchParams): URLSearchParams {
  if (kind === 'run-agent') sessionStorage.removeItem(RUN_KEY)
  if (kind === 'edit-agent') sessionStorage.removeItem(EDIT_KEY)
  const rest = new URLSearchParams(query)
  rest.delete('createAgent')
  rest.delete('continueTaskId')
  return rest
}

function readStored(key: string, wkpCode: string): { slug: string; input?: unknown } | undefined {
  try {
    const request: unknown = JSON.parse(sessionStorage.getItem(key) ?? '')
    if (!isRecord(request) || request.wkpCode !== wkpCode) return undefined
    const { slug, input } = request
    return typeof slug === 'string' && slug ? { slug, input } : undefined
  } catch {
    return undefined
  }
}
