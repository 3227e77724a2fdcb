/*
 * Lays out the page of the partner named in the route: a way back, the header, and two tabs for
 * its role and its assets. The open tab is not kept in state but read from `type` in the query, so
 * choosing a tab rewrites the address and the page follows it. Older tab names are translated on
 * the way in, and some of them redirect to the chat.
 */
import { ArrowLeft } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Navigate, useNavigate, useParams, useSearchParams } from 'react-router'
import { partnerMaterials } from '../../../common/ipc/channels/partners'
import { call } from '../../shell/bridge/call'
import { buildWorkspaceChatPath } from '../../shell/paths'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { Button, Tabs } from '../../ui'
import { WorkspaceRoleIdentityPanel } from '../role/role-identity-panel'
import { ManageHeader } from './manage-header'
import { resolveLegacyWorkspaceManageTab, WORKSPACE_MANAGE_TAB_SPECS } from './manage-tabs'
import { WorkspaceAssetsPage } from './workspace-assets-page'

/** One partner: who it is, what it may use, and what it knows. */
export function WorkspaceManagePage() {
  const { wkpCode = '' } = useParams()
  // Another code mounts the page anew, so an open dialog or the library flag of one partner does
  // not carry over to the next.
  return <PartnerPage key={wkpCode} wkpCode={wkpCode} />
}

function PartnerPage({ wkpCode }: { wkpCode: string }) {
  const navigate = useNavigate()
  const [query, setQuery] = useSearchParams()
  const materialLibraryEnabled = useMaterialLibraryEnabled(wkpCode)
  useEffect(() => {
    // The header shows what the store has.
    workSpaceStore.ensureFresh().catch(() => {})
  }, [])

  // `materials` gives the assets tab, and a missing `type` the role tab. The hooks stand above the
  // redirect below because React needs them called on every render.
  const tab = resolveLegacyWorkspaceManageTab(query.get('type'))
  // As a new entry of the history, the way back would lead here and on to the chat again.
  if (tab === 'chat') return <Navigate to={buildWorkspaceChatPath(wkpCode)} replace />

  const chooseTab = (type: string) => {
    // A copy keeps the other parameters of the address. Replacing the entry lets the back button
    // leave the page at once, however many tabs were opened.
    const next = new URLSearchParams(query)
    next.set('type', type)
    setQuery(next, { replace: true })
  }
  return (
    <div className="mx-auto max-w-280 px-6 pt-3 pb-8">
      <Button variant="ghost" size="sm" className="-ml-2" icon={<ArrowLeft />} onClick={() => navigate(-1)}>
        返回
      </Button>
      <ManageHeader wkpCode={wkpCode} />
      <Tabs
        label="数字伙伴管理"
        items={WORKSPACE_MANAGE_TAB_SPECS}
        value={tab}
        onValueChange={chooseTab}
        panelClassName="pt-2"
      >
        {tab === 'role-identity' ? (
          <WorkspaceRoleIdentityPanel wkpCode={wkpCode} />
        ) : (
          <WorkspaceAssetsPage wkpCode={wkpCode} materialLibraryEnabled={materialLibraryEnabled} />
        )}
      </Tabs>
    </div>
  )
}

/**
 * False until the answer arrives and also after a failure, so the library is left out in both
 * cases.
 */
function useMaterialLibraryEnabled(wkpCode: string): boolean {
  const [enabled, setEnabled] = useState(false)
  useEffect(() => {
    call(partnerMaterials.getMaterialLibraryState, wkpCode).then(
      state => setEnabled(state.enabled),
      error => console.error('加载素材库状态失败:', error),
    )
  }, [wkpCode])
  return enabled
}
