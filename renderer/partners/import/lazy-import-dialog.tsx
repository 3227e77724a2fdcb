import { lazy, Suspense, useState } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import type { WorkspaceImportDialogProps } from './workspace-import-dialog'

const Dialog = lazy(async () => ({ default: (await import('./workspace-import-dialog')).WorkspaceImportDialog }))

/** The dialog brings the markets' code with it, which the list of partners must not wait for. */
export function LazyImportDialog(props: WorkspaceImportDialogProps) {
  const isOpen = usePageState(props.templateImport, state => state.path !== '')
  // It stays when it has closed, since an import ends after that.
  const [isUsed, setUsed] = useState(isOpen)
  if (isOpen && !isUsed) setUsed(true)
  return <Suspense>{isUsed && <Dialog {...props} />}</Suspense>
}
