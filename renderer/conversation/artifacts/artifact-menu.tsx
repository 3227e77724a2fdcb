/*
 * Builds the context menu of an artifact from the artifact's state and the handlers that a page
 * gives. `artifactMenuEntries` decides what is there and what is disabled, and
 * `ArtifactContextMenu` puts the result around its child. Chosen entries go through `run`, which
 * turns a failure into a toast, except deletion, which goes through a confirmation first.
 */
import { BookOpen, FolderOpen, Images, Plus, Trash2 } from 'lucide-react'
import type { ReactElement } from 'react'
import { confirm } from '../../shell/feedback/confirm'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { ContextMenu, type MenuAction } from '../../ui'
import { revealArtifactFile } from './artifact-files'
import { type ArtifactView, isArtifactAvailable } from './artifact-view'
import { isMentionable } from './mention-payload'

/** What a page does with a file. It may return a promise; one that rejects is told to the user. */
export type ArtifactHandler = (artifact: ArtifactView) => unknown

export interface ArtifactMenuActions {
  onAddToDialog?: ArtifactHandler
  onAddToKnowledgeBase?: ArtifactHandler
  onAddToMaterialLibrary?: ArtifactHandler
  onDelete?: ArtifactHandler
  /**
   * Names the menu entry and the confirming button alike.
   */
  deleteLabel?: string
  deleteConfirmTitle?: string
  deleteConfirmDescription?: string
}

export interface ArtifactContextMenuProps extends ArtifactMenuActions {
  artifact: ArtifactView
  /** What answers the right click. */
  children: ReactElement
}

export const ArtifactContextMenu = ({ artifact, children, ...actions }: ArtifactContextMenuProps) => (
  <ContextMenu entries={artifactMenuEntries(artifact, actions)}>{children}</ContextMenu>
)

export function artifactMenuEntries(
  artifact: ArtifactView,
  {
    onAddToDialog,
    onAddToKnowledgeBase,
    onAddToMaterialLibrary,
    onDelete,
    deleteLabel = '删除',
    deleteConfirmTitle = '确认删除',
    deleteConfirmDescription = '删除后不可从当前列表恢复。',
  }: ArtifactMenuActions = {},
): MenuAction[] {
  const isAvailable = isArtifactAvailable(artifact)
  // Stricter than being available: the file must also have an id or a path to be reached by.
  const isAccessible = isAvailable && Boolean(artifact.artifactId || artifact.path)
  const withFile = (label: string, icon: ReactElement, handler: ArtifactHandler): MenuAction => ({
    label,
    icon,
    disabled: !isAccessible,
    onSelect: () => run(handler, artifact),
  })

  // This entry stays in the menu without a handler, merely disabled, whereas the other optional
  // ones are left out. It asks for `isMentionable` instead of an id or path, so a material without
  // a path can still be added.
  const entries: MenuAction[] = [
    {
      label: '添加到对话框',
      icon: <Plus />,
      disabled: !onAddToDialog || !isAvailable || !isMentionable(artifact),
      onSelect: () => onAddToDialog && run(onAddToDialog, artifact),
    },
  ]
  if (onAddToKnowledgeBase) entries.push(withFile('添加到知识库', <BookOpen />, onAddToKnowledgeBase))
  if (onAddToMaterialLibrary) entries.push(withFile('加入素材库', <Images />, onAddToMaterialLibrary))
  entries.push(withFile('打开文件夹', <FolderOpen />, revealArtifactFile))
  // Never disabled, so an artifact whose file is pending or gone can still be removed from its
  // list.
  if (onDelete)
    entries.push({
      label: deleteLabel,
      icon: <Trash2 />,
      danger: true,
      onSelect: () =>
        void confirm({
          title: deleteConfirmTitle,
          description: deleteConfirmDescription,
          confirmLabel: deleteLabel,
          intent: 'destructive',
          // Its result goes back to `confirm` and doesn't pass through `run`, so the toast below
          // doesn't cover it.
          onConfirm: () => onDelete(artifact),
        }),
    })
  return entries
}

/**
 * The `await` inside the `try` covers handlers that throw at once and those that reject. An
 * entry's `onSelect` can therefore drop the promise.
 */
async function run(handler: ArtifactHandler, artifact: ArtifactView) {
  try {
    await handler(artifact)
  } catch (error) {
    appToast.error(failureText(error, '操作失败'))
  }
}
