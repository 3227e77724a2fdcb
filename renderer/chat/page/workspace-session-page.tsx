import { useCallback, useMemo, useState } from 'react'
import { Navigate, useParams, useSearchParams } from 'react-router'
import { buildWorkspaceChatPath, normalizeWorkspaceSessionCode } from '../../shell/paths'
import { AIWorkspace } from './ai-workspace'
import { type EntryRequest, forgetEntryRequest, readEntryRequest } from './model/entry-requests'

/** The chat page of the partner in the address, with what the user came for. */
export function WorkspaceSessionPage() {
  const params = useParams()
  const [query, setQuery] = useSearchParams()
  const wkpCode = normalizeWorkspaceSessionCode(params.wkpCode)
  const sessionId = query.get('sessionId') ?? undefined
  // Requests of other pages stand in the session storage, which tells nobody of its changes.
  const [handled, setHandled] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: read anew after each request.
  const request = useMemo(() => wkpCode && readEntryRequest(wkpCode, query), [wkpCode, query, handled])

  const forget = useCallback(
    (used: EntryRequest) => {
      const rest = forgetEntryRequest(used, query)
      setHandled(count => count + 1)
      if (rest.size !== query.size) setQuery(rest, { replace: true })
    },
    [query, setQuery],
  )

  if (!wkpCode) {
    const action = query.get('createAgent') === '1' ? 'create-agent' : undefined
    return <Navigate to={buildWorkspaceChatPath(undefined, action)} replace />
  }
  return (
    <AIWorkspace
      key={`${wkpCode}|${sessionId}`}
      wkpCode={wkpCode}
      sessionId={sessionId}
      request={request || undefined}
      onRequestUsed={forget}
    />
  )
}
