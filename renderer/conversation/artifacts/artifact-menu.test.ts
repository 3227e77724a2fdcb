/*
 * Checks which entries the artifact menu holds, in what order, and which of them can be chosen.
 */
import { expect, it } from 'vitest'
import { type ArtifactMenuActions, artifactMenuEntries } from './artifact-menu'
import type { ArtifactView } from './artifact-view'

/**
 * Has no path, so its `artifactId` alone must make the file entries usable.
 */
const DELIVERY: ArtifactView = { id: 'a1', artifactId: 'a1', kind: 'pdf', title: 'a.pdf', source: 'workspace-artifact' }
/**
 * With neither id nor path, `FILE` can't be reached until a row adds a path.
 */
const { artifactId: _, ...FILE } = DELIVERY
const material = { artifactKind: 'material', materialId: 'm1' } as const
const act = () => {}
const ALL: ArtifactMenuActions = {
  onAddToDialog: act,
  onAddToKnowledgeBase: act,
  onAddToMaterialLibrary: act,
  onDelete: act,
  deleteLabel: '移出素材库',
}

const DIALOG = '添加到对话框'
const FOLDER = '打开文件夹'

it.each<[string, ArtifactView, ArtifactMenuActions, (string | false)[]]>([
  ['a delivery', DELIVERY, ALL, [DIALOG, '添加到知识库', '加入素材库', FOLDER, '移出素材库']],
  ['one on a page without handlers', DELIVERY, {}, [false, FOLDER]],
  [
    'one that is not ready',
    { ...DELIVERY, metadata: { status: 'pending' } },
    ALL,
    [false, false, false, false, '移出素材库'],
  ],
  ['a material', { ...FILE, path: '/m/a.pdf', metadata: material }, { onAddToDialog: act }, [DIALOG, FOLDER]],
  ['a material that a message names', { ...FILE, metadata: material }, { onAddToDialog: act }, [DIALOG, false]],
  // The agent could not find it, and the next turn would fail.
  ['an attachment', { ...FILE, path: '/m/a.pdf' }, { onAddToDialog: act }, [false, FOLDER]],
])('offers for %s what can be done', (_name, artifact, actions, expected) => {
  const entries = artifactMenuEntries(artifact, actions)
  // A disabled entry becomes `false`, while one that isn't offered is absent. So the pending
  // delivery gives four `false` and a delete entry that still works, and a page without handlers
  // gives just two items.
  expect(entries.map(({ label, disabled }) => !disabled && label)).toEqual(expected)
})
