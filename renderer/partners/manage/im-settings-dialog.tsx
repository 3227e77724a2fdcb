/*
 * Shows one partner's IM settings in a dialog. The store obtained here goes to both the key form
 * and the list of senders, so the two read the same record and the same `busy`. Neither is drawn
 * during loading or after a failed load; the error note then offers `store.load` again.
 */
import { usePageState } from '../../shell/stores/page-store'
import { Dialog, DialogLoadingBoundary, ErrorNote } from '../../ui'
import { usePartnerStore } from '../use-partner-store'
import { AdmittedSenders } from './admitted-senders'
import { WorkspaceImSettingsPanel } from './im-settings-panel'
import { ImSettingsStore } from './im-settings-store'

export function WorkspaceImSettingsDialog({ wkpCode, onClose }: { wkpCode: string; onClose: () => void }) {
  const store = usePartnerStore(ImSettingsStore, wkpCode)
  const { loading, error, busy } = usePageState(store)
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="IM配置"
      description="配置数字伙伴的钉钉机器人接入信息。"
      width={520}
      busy={busy !== undefined}
    >
      <DialogLoadingBoundary loading={loading} label="正在加载 IM 配置">
        {error ? (
          <ErrorNote onRetry={store.load}>{error}</ErrorNote>
        ) : (
          <>
            <WorkspaceImSettingsPanel store={store} />
            <AdmittedSenders store={store} />
          </>
        )}
      </DialogLoadingBoundary>
    </Dialog>
  )
}
