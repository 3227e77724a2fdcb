/*
 * Checks how a library material becomes a view, how that view is named in a mention, and which
 * preview kind its type and MIME type lead to.
 */
import { describe, expect, it } from 'vitest'
import type { WorkspaceMaterialAsset } from '../../../common/partners/material'
import { materialAssetToArtifactView, materialPreview } from './material-view'
import { toArtifactMentionPayload } from './mention-payload'

describe('materials', () => {
  const asset: WorkspaceMaterialAsset = {
    id: 'm1',
    wkpCode: 'w',
    title: '开场.mp4',
    type: 'video',
    source: 'local',
    usage: 'reference',
    tags: [],
    productRefs: [],
    projectRefs: [],
    licenseStatus: '',
    analysisStatus: '',
    originalFileName: '开场.mp4',
    libraryPath: '/library/m1.mp4',
    libraryRelativePath: 'm1.mp4',
    sizeBytes: 1536,
    createdAt: 'never',
    updatedAt: '2026-03-05T09:00:00.000Z',
  }

  it('are files like others, and are named to the agent by their own id', () => {
    const view = materialAssetToArtifactView(asset)
    // 1536 bytes are 1.5 KB, counted in steps of 1024.
    expect(view).toMatchObject({
      id: 'material:m1',
      subtitle: '素材库 · 1.5 KB',
      summary: '素材库 · 开场.mp4 · 1.5 KB',
    })
    // `Date.parse('never')` is NaN, which the view turns into undefined instead of passing it on.
    expect([view.createdMs, view.mtimeMs]).toEqual([undefined, 1772701200000])
    // The id loses its `material:` prefix here, and `video` becomes `file` because it is no
    // preview kind that a mention can carry.
    expect(toArtifactMentionPayload(view)).toEqual({
      artifactId: 'm1',
      title: '开场.mp4',
      kind: 'file',
      source: 'material',
    })
  })

  // `Application/PDF` shows that case doesn't matter. CSV has no entry of its own and falls to
  // `text` by its prefix.
  it.each([
    ['image', undefined, 'image'],
    ['document', 'Application/PDF', 'pdf'],
    ['document', 'text/markdown', 'markdown'],
    ['document', 'text/csv', 'text'],
    ['document', 'application/octet-stream', 'file'],
    ['audio', 'audio/mpeg', 'file'],
  ] as const)('%s %s shows as %s', (type, mimeType, kind) =>
    expect(materialPreview({ type, mimeType }).kind).toBe(kind),
  )
})
