/*
 * Checks how files, skills and apps become picker items, how the query filters them, and how the
 * arrow keys move through a list.
 */
import { expect, it } from 'vitest'
import type { ArtifactView } from '../../../conversation/artifacts/artifact-view'
import { filterMentionItems, toAppAgentItems, toReferenceItems, toSkillItem } from './mention-items'
import { moveHighlight } from './mention-list'

const file = { id: 'a1', artifactId: 'a1', title: '报告.PDF', kind: 'pdf', source: 'workspace-artifact' } as const
/**
 * Has no artifactId, only a materialId in its metadata. The expected key is therefore artifact:m1,
 * not one made from the id material:m1.
 */
const material: ArtifactView = {
  ...file,
  id: 'material:m1',
  artifactId: undefined,
  metadata: { artifactKind: 'material', materialId: 'm1' },
}

it('offers only files that the agent can find, under their own ids', () => {
  // The third view has neither id and is dropped: three go in, two come out.
  const items = toReferenceItems([file, material, { ...file, artifactId: undefined }])
  expect(items.map(({ key, description }) => [key, description])).toEqual([
    ['artifact:a1', '会话产物'],
    ['artifact:m1', '会话产物'],
  ])
  // Both match because the search text holds the title and the kind, compared in lower case.
  expect(filterMentionItems(items, 'pdf')).toHaveLength(2)
  expect(filterMentionItems(items, 'docx')).toEqual([])
})

it('names things by what is known of them', () => {
  // Two more than the menu takes, so the expected length of 10 proves the cut.
  const apps = Array.from({ length: 12 }, (_, place) => ({ appCode: `${place}`, appName: 'App', appVersion: '1.0' }))
  const items = toAppAgentItems([], apps)
  expect(items).toHaveLength(10)
  expect(items[0]?.description).toBe('版本 1.0')
  expect(toSkillItem({ slug: 'pdf', name: '', description: '' })).toMatchObject({
    label: 'pdf',
    description: '数字人技能',
  })
})

// A start of 7 stands for a highlight left over from a longer list: down goes to 0, up to min(7,
// 3) - 1 = 2.
it.each([
  ['ArrowDown', undefined, 0],
  ['ArrowDown', 2, 0],
  ['ArrowDown', 7, 0],
  ['ArrowUp', undefined, 2],
  ['ArrowUp', 0, 2],
  ['ArrowUp', 7, 2],
  ['Tab', 1, undefined],
])('%s from %s leads to %s in a list of three', (key, from, to) => expect(moveHighlight(key, from, 3)).toBe(to))
