/*
 * Builds one small library with orphans, nested folders and a circle, then compares the visible
 * rows with expected lists, where dashes stand for depth.
 */
import { expect, it } from 'vitest'
import { buildKnowledgeLibraryTree, listVisibleNodes } from './build-tree'

const times = (day: number) => ({ createdAt: '', updatedAt: `2026-03-0${day}T00:00:00.000Z` })
/**
 * The name doubles as the id, so a parent can be given by its name.
 */
const folder = (name: string, parentId: string | null, order = 0) => ({ id: name, name, parentId, order, ...times(1) })
const document = (title: string, folderId: string | null, day = 1) => ({
  id: title,
  title,
  folderId,
  order: 0,
  status: 'draft' as const,
  ...times(day),
  labels: [],
  tags: {},
  keywords: [],
  permissionTags: [],
})

/**
 * 甲 and 乙 name each other as parent, so neither they nor 圈内 may show up. The child 子 is listed
 * before its parent 父 to prove that input order does not matter.
 */
const tree = buildKnowledgeLibraryTree(
  [folder('孤儿', 'gone', 1), folder('子', '父'), folder('父', null), folder('甲', '乙'), folder('乙', '甲')],
  [document('张', null), document('李', 'gone'), document('新', null, 2), document('深', '子'), document('圈内', '甲')],
)

it.each([
  [[], ['新', '父', '-子', '--深', '李', '张', '孤儿']],
  [['父'], ['新', '父', '李', '张', '孤儿']],
])('orders by place, time, kind and name, and leaves circles out (collapsed: %j)', (collapsed, expected) => {
  const rows = listVisibleNodes(tree, new Set(collapsed)).map(
    ({ node, depth }) => '-'.repeat(depth) + (node.kind === 'folder' ? node.folder.name : node.document.title),
  )
  expect(rows).toEqual(expected)
})
