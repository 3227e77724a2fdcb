/*
 * Draws the bar above the flow editor, with the way back, the task's name, the partner choice, the
 * variables and the save button. The name is read from taskStore, while `changes` decides whether
 * variables and saving are enabled. Saving goes through a dialog that is mounted only while open;
 * once it succeeds, the changes are settled and the page is left.
 */
import { ArrowLeft, Save } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { usePageState } from '../shell/stores/page-store'
import { Button, EllipsisText } from '../ui'
import { SaveAppModal } from './dialogs/save-app/save-app-modal'
import { VariablesDrawer } from './dialogs/variables/variables-drawer'
import { taskStore } from './model/task-store'
import type { UnsavedChanges } from './model/unsaved-changes'
import { WorkspaceSection } from './workspace-section'

/** Without `changes` no app is loaded, and saving would put an empty flow in its place. */
export function TopHeader({ changes }: { changes?: UnsavedChanges }) {
  const navigate = useNavigate()
  const name = usePageState(taskStore, state => state.name)
  const [saveOpen, setSaveOpen] = useState(false)
  return (
    <header className="grid h-13 shrink-0 grid-cols-[1fr_minmax(0,auto)_1fr] items-center gap-4 border-y px-3">
      <Button variant="ghost" className="justify-self-start" icon={<ArrowLeft />} onClick={() => navigate(-1)}>
        返回
      </Button>
      <div className="min-w-0">
        {name && (
          <h1 className="font-semibold text-base">
            <EllipsisText>{name}</EllipsisText>
          </h1>
        )}
      </div>
      <div className="flex items-center justify-end gap-2">
        <WorkspaceSection />
        <VariablesDrawer disabled={!changes} />
        <Button variant="primary" icon={<Save />} disabled={!changes} onClick={() => setSaveOpen(true)}>
          保存
        </Button>
      </div>
      {saveOpen && (
        <SaveAppModal
          onClose={() => setSaveOpen(false)}
          onSuccess={() => {
            // Settling comes first, since leaving the page runs the cleanup of useEditorVisit,
            // which stops the changes and resets taskStore.
            changes?.settle()
            void navigate(-1)
          }}
        />
      )}
    </header>
  )
}
