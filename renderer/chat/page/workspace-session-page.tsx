import { useMemo, useState } from 'react'
import { Navigate, useParams, useSearchParams } from 'react-router'
import { buildWorkspaceChatPath, normalizeWorkspaceSessionCode } from '../../shell/paths'
import { usePageState } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { AIWorkspace } from './ai-workspace'
import { type EntryRequest, forgetEntryRequest, readEntryRequest } from './model/entry-requests'

/** The chat page of the partner in the address, with what the user came for. */
export function WorkspaceSessionPage() {
  const params = useParams()
  const [query, setQuery] = useSearchParams()
  const wkpCode = normalizeWorkspaceSessionCode(params.wkpCode)
  const sessionId = query.get('sessionId') ?? undefined
  const [storageReads, setStorageReads] = useState(0)
  const search = query.toString()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the session storage tells nobody of its changes.
  const request = useMemo(
    () => (wkpCode ? readEntryRequest(wkpCode, new URLSearchParams(search)) : undefined),
    [wkpCode, search, storageReads],
  )
  const forget = (used: EntryRequest) => {
    const rest = forgetEntryRequest(used, query)
    // One of the two, so that the request is never read again in between.
    if (rest.size < query.size) setQuery(rest, { replace: true })
    else setStorageReads(count => count + 1)
  }

  // Only a list that is up to date can say that there is no such partner.
  const isUnknown = usePageState(
    workSpaceStore,
    ({ initialized, dirty, refreshing, workspaceItems }) =>
      initialized && !dirty && !refreshing && !workspaceItems.some(item => item.wkpCode === wkpCode),
  )

  if (!wkpCode || isUnknown) {
    const action = query.get('createAgent') === '1' ? 'create-agent' : undefined
    return <Navigate to={buildWorkspaceChatPath(undefined, action)} replace />
  }
  return (
    <AIWorkspace
      key={`${wkpCode}|${sessionId}`}
      wkpCode={wkpCode}
      sessionId={sessionId}
      request={request}
      onRequestUsed={forget}
    />
  )
}
