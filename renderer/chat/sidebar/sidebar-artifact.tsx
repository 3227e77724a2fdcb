/*
 * Holds the shared pieces that show an artifact in the sidebar: its icon, its size line and its
 * context menu, plus a helper that reports a failed action. Whether an artifact is a material
 * decides both the word in the size line and which actions reach the menu. The menu itself is
 * built by `ArtifactContextMenu` from the handlers passed on here.
 */
import type { ReactElement } from 'react'
import { ArtifactContextMenu, type ArtifactHandler } from '../../conversation/artifacts/artifact-menu'
import {
  type ArtifactView,
  getArtifactBadgeLabel,
  isArtifactAvailable,
} from '../../conversation/artifacts/artifact-view'
import { getSessionArtifactKindIcon } from '../../conversation/artifacts/file-icon'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'

// What the rows of the list, the tabs and the head of a preview have in common.

/** What is not given is not offered. */
export interface SidebarArtifactActions {
  onArtifactAddToDialog?: ArtifactHandler
  onArtifactModifyInDialog?: ArtifactHandler
  onArtifactAddToKnowledgeBase?: ArtifactHandler
  onArtifactAddToMaterialLibrary?: ArtifactHandler
  /** Of a material. */
  onArtifactDelete?: ArtifactHandler
}

/**
 * An artifact without metadata counts as no material.
 */
const isMaterialArtifact = ({ metadata }: ArtifactView) => metadata?.artifactKind === 'material'

/**
 * An empty title falls back to the relative path, so the icon can still go by a file name.
 */
export const ArtifactKindIcon = ({ artifact, size }: { artifact: ArtifactView; size?: number }) =>
  getSessionArtifactKindIcon(artifact.kind, { fileName: artifact.title || artifact.relativePath, size })

export function ArtifactSizeLine({ artifact }: { artifact: ArtifactView }) {
  // With its kind and size alone, a file that isn't there would look delivered.
  if (!isArtifactAvailable(artifact))
    return <span className="block truncate text-warning text-xs">{artifact.subtitle}</span>
  // Without a size label there is no line at all, not even the kind.
  return (
    artifact.sizeLabel && (
      <span className="block truncate text-muted-foreground text-xs">
        {isMaterialArtifact(artifact) ? '素材' : getArtifactBadgeLabel(artifact.kind)} · {artifact.sizeLabel}
      </span>
    )
  )
}

interface SidebarArtifactMenuProps {
  artifact: ArtifactView
  actions: SidebarArtifactActions
  children: ReactElement
}

/**
 * A material is in the library already, so it loses both "add" entries and is the one kind that
 * can be removed. For other artifacts `onArtifactDelete` is dropped even when the page gives it.
 */
export function SidebarArtifactMenu({ artifact, actions, children }: SidebarArtifactMenuProps) {
  const isMaterial = isMaterialArtifact(artifact)
  return (
    <ArtifactContextMenu
      artifact={artifact}
      onAddToDialog={actions.onArtifactAddToDialog}
      onAddToKnowledgeBase={isMaterial ? undefined : actions.onArtifactAddToKnowledgeBase}
      onAddToMaterialLibrary={isMaterial ? undefined : actions.onArtifactAddToMaterialLibrary}
      onDelete={isMaterial ? actions.onArtifactDelete : undefined}
      deleteLabel="移出素材库"
      deleteConfirmTitle="移出素材库"
      deleteConfirmDescription="只会移除素材库中的副本，不会删除原始文件。"
    >
      {children}
    </ArtifactContextMenu>
  )
}

/**
 * Awaiting inside the `try` catches a handler that throws at once as well as one whose promise
 * rejects. The error ends in a toast, so the caller can't tell failure from success by the result.
 */
export async function actOrTell(act: ArtifactHandler, artifact: ArtifactView, failure: string) {
  try {
    await act(artifact)
  } catch (error) {
    appToast.error(failureText(error, failure))
  }
}
