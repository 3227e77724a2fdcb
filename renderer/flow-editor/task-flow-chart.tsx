import { useSearchParams } from 'react-router'
import { ErrorNote, Spinner } from '../ui'
import { FlowCanvas } from './canvas/flow-canvas'
import { CONFIG_PANEL_WIDTH, ConfigPanel } from './forms/config-panel'
import { useLeaveQuestion } from './model/unsaved-changes'
import { TopHeader } from './top-header'
import { useEditorVisit } from './use-editor-visit'

/** The flow editor: for the app that the address names, or for the new one that `appManage` holds. */
export function TaskFlowChart() {
  const [address] = useSearchParams()
  const appCode = address.get('appCode')
  const newAppId = address.get('newApp')
  return <Editor key={appCode ?? newAppId} appCode={appCode} newAppId={newAppId} />
}

function Editor({ appCode, newAppId }: { appCode: string | null; newAppId: string | null }) {
  const { changes, failure, retry } = useEditorVisit(appCode, newAppId)
  useLeaveQuestion(changes)
  if (!changes && !failure) {
    return (
      <div className="grid h-full place-items-center text-muted-foreground text-xl">
        <Spinner label="正在加载任务" />
      </div>
    )
  }
  return (
    <div className="flex h-full flex-col">
      <TopHeader changes={changes} />
      {failure && (
        <ErrorNote className="rounded-none px-4" onRetry={retry}>
          任务加载失败：{failure}
        </ErrorNote>
      )}
      {/* What was built on a failed load could never be saved. */}
      <div inert={Boolean(failure)} className="relative isolate min-h-0 flex-1">
        <FlowCanvas panelWidth={CONFIG_PANEL_WIDTH} />
        <ConfigPanel />
      </div>
    </div>
  )
}
