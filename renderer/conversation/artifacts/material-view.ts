/*
 * Turns a material of the library into the view that delivered files have, so that the same cards
 * and previews can show it. Its type and MIME type decide the kind, and a date that can't be
 * parsed is left out.
 */
import { formatBytes } from '../../../common/format-bytes'
import type { WorkspaceMaterialAsset } from '../../../common/partners/material'
import type { ArtifactKind, ArtifactView } from './artifact-view'

/**
 * Looked up by the lower-cased MIME type. The kind found here serves as the `language` too.
 */
const TEXT_TYPES: Record<string, ArtifactKind> = {
  'text/markdown': 'markdown',
  'text/html': 'html',
  'application/json': 'json',
}

/** How a material can be looked at. */
export function materialPreview({
  type,
  mimeType = '',
}: Pick<WorkspaceMaterialAsset, 'type' | 'mimeType'>): Pick<ArtifactView, 'kind' | 'language'> {
  const mime = mimeType.toLowerCase()
  // Either sign is enough: a `document` with `image/png` is a picture, and the type `image` needs
  // no MIME type.
  if (type === 'image' || mime.startsWith('image/')) return { kind: 'image' }
  if (type === 'video' || mime.startsWith('video/')) return { kind: 'video' }
  if (mime === 'application/pdf') return { kind: 'pdf' }
  const kind = TEXT_TYPES[mime]
  if (kind) return { kind, language: kind }
  return { kind: mime.startsWith('text/') ? 'text' : 'file' }
}

/**
 * NaN and infinite sizes get no label.
 */
export const formatSizeLabel = (bytes: number): string | undefined =>
  Number.isFinite(bytes) ? formatBytes(bytes) : undefined

/** A material beside delivered files, for references and previews. */
export function materialAssetToArtifactView(asset: WorkspaceMaterialAsset): ArtifactView {
  const { id, title, sizeBytes } = asset
  const sizeLabel = formatSizeLabel(sizeBytes)
  // A missing part goes together with its separator: without a size label the subtitle is just
  // 素材库.
  const described = (...parts: (string | undefined)[]) => ['素材库', ...parts].filter(Boolean).join(' · ')
  return {
    id: `material:${id}`,
    ...materialPreview(asset),
    title,
    subtitle: described(sizeLabel),
    summary: described(title, sizeLabel),
    path: asset.libraryPath,
    relativePath: asset.libraryRelativePath,
    source: 'workspace-artifact',
    sizeLabel,
    sizeBytes,
    createdMs: Date.parse(asset.createdAt) || undefined,
    mtimeMs: Date.parse(asset.updatedAt) || undefined,
    metadata: {
      artifactKind: 'material',
      materialId: id,
      materialSource: asset.source,
      usage: asset.usage,
      tags: asset.tags,
    },
  }
}
