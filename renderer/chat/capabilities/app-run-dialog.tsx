/*
 * Draws the run parameters form from the store's `runModal` and hands edits, confirmation and
 * cancelling back to that store, which owns all of its state.
 */
import { AppRunParams } from '../../market/index'
import { usePageState } from '../../shell/stores/page-store'
import type { AppsStore } from '../page/state/apps'

export function AppRunDialog({ apps }: { apps: AppsStore }) {
  const modal = usePageState(apps, state => state.runModal)
  // No modal means no dialog. A modal with another id remounts the form through `key`, so local
  // state does not carry over.
  if (!modal) return null
  return (
    <AppRunParams
      key={modal.id}
      open
      loading={modal.loading}
      submitting={modal.submitting}
      runParamsData={modal.runParamsData}
      onChangeRunParamsData={edited => apps.editRunParams(edited)}
      onConfirm={() => apps.handleRunConfirm()}
      onCancel={() => apps.resetRunModal()}
    />
  )
}
