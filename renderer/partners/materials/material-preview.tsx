/*
 * Previews one material, or offers to open it outside the app. The asset is first turned into the
 * artifact view that the conversation's viewers understand; size and kind then decide between the
 * audio player, the shared viewer and the fallback. Both readers show the same skeleton until
 * their content is there.
 */
import { useMemo } from 'react'
import { errorText } from '../../../common/error-text'
import { MAX_PREVIEW_BYTES, MAX_TEXT_PREVIEW_BYTES } from '../../../common/limits'
import type { WorkspaceMaterialAsset } from '../../../common/partners/material'
import { readArtifactDataUrl } from '../../conversation/artifacts/artifact-files'
import type { ArtifactView } from '../../conversation/artifacts/artifact-view'
import { materialAssetToArtifactView } from '../../conversation/artifacts/material-view'
import { ArtifactPreviewContent } from '../../conversation/artifacts/preview-content'
import { useArtifactRead } from '../../conversation/artifacts/use-artifact-read'
import { useArtifactTextContent } from '../../conversation/artifacts/use-artifact-text'
import { Button, DialogLoadingSkeleton, EmptyState, ErrorNote } from '../../ui'
import { materialTypeLook } from './material-labels'
import { openMaterial } from './materials-store'

const TEXT_KINDS = ['markdown', 'text', 'json', 'html']

interface WorkspaceMaterialPreviewProps {
  asset: WorkspaceMaterialAsset
  onEscape: () => void
}

export function WorkspaceMaterialPreview({ asset, onEscape }: WorkspaceMaterialPreviewProps) {
  // Memoized, so that the readers below get the same view object until the asset changes.
  const artifact = useMemo(() => {
    // The library stores web pages without a type of their own.
    const isPage = /\.html?$/i.test(asset.libraryPath)
    // The type is set on a copy, because the asset belongs to the store's list.
    return materialAssetToArtifactView(isPage ? { ...asset, mimeType: 'text/html' } : asset)
  }, [asset])
  // Text kinds have a limit of their own, and a file of exactly the limit is still previewed. A
  // larger one falls through to the button below, as does the kind `file` unless it is audio.
  if (asset.sizeBytes <= (TEXT_KINDS.includes(artifact.kind) ? MAX_TEXT_PREVIEW_BYTES : MAX_PREVIEW_BYTES)) {
    // Asked before the kind, so audio gets the player whatever kind the view was given.
    if (asset.type === 'audio') return <Sound artifact={artifact} />
    if (artifact.kind !== 'file') return <Content artifact={artifact} onEscape={onEscape} />
  }
  const { Icon } = materialTypeLook(asset.type)
  return (
    <EmptyState
      className="m-auto"
      picture={<Icon />}
      title="该素材可在本地打开查看"
      action={<Button onClick={() => openMaterial(asset.libraryPath)}>打开素材</Button>}
    />
  )
}

const Reading = () => <DialogLoadingSkeleton label="正在读取素材" className="p-5" />

function Content({ artifact, onEscape }: { artifact: ArtifactView; onEscape: () => void }) {
  const read = useArtifactTextContent(artifact)
  // JSON that does not parse is shown as it is.
  const text = read.content ? { ...read, error: undefined } : read
  return text.loading ? <Reading /> : <ArtifactPreviewContent artifact={artifact} text={text} onEscape={onEscape} />
}

function Sound({ artifact }: { artifact: ArtifactView }) {
  const { loading, value, error } = useArtifactRead(artifact, readArtifactDataUrl)
  if (loading) return <Reading />
  // Compared with undefined, so that an empty error value still counts as a failure.
  if (error !== undefined) return <ErrorNote className="m-auto">{errorText(error)}</ErrorNote>
  // biome-ignore lint/a11y/useMediaCaption: the user's own file has none.
  return <audio controls src={value} aria-label={artifact.title} className="m-auto w-120 max-w-full" />
}
