/*
 * Turns the flat lists of folders and documents into a sorted tree, and the tree into rows with a
 * depth. Building resolves parents through a map of child arrays; listing then walks the result
 * without changing it.
 */
import type { KnowledgeDocumentSummary, KnowledgeFolder } from '../../../../common/knowledge/records'

export type KnowledgeNode =
  | { kind: 'folder'; folder: KnowledgeFolder; children: KnowledgeNode[] }
  | { kind: 'document'; document: KnowledgeDocumentSummary }

const byName = new Intl.Collator('zh-CN').compare

const sortKey = (node: KnowledgeNode) =>
  node.kind === 'folder'
    ? { record: node.folder, kindRank: 0, label: node.folder.name }
    : { record: node.document, kindRank: 1, label: node.document.title }

/**
 * Lower order comes first, then the newer update, then folders before documents, then the name. A
 * difference of 0 falls through to the next key, and so does the NaN of a date that cannot be
 * parsed.
 */
function compareKnowledgeItems(leftNode: KnowledgeNode, rightNode: KnowledgeNode): number {
  const [left, right] = [sortKey(leftNode), sortKey(rightNode)]
  return (
    left.record.order - right.record.order ||
    Date.parse(right.record.updatedAt) - Date.parse(left.record.updatedAt) ||
    left.kindRank - right.kindRank ||
    byName(left.label, right.label)
  )
}

/** What names no known folder lies at the top. Folders whose parents form a circle are never reached from there. */
export function buildKnowledgeLibraryTree(
  folders: readonly KnowledgeFolder[],
  documents: readonly KnowledgeDocumentSummary[],
): KnowledgeNode[] {
  const roots: KnowledgeNode[] = []
  const levels = new Map(folders.map(({ id }): [string, KnowledgeNode[]] => [id, []]))
  // A null or unknown id falls back to the roots, while the id of a listed folder finds its own
  // array.
  const levelOf = (id: string | null) => levels.get(id ?? '') ?? roots
  // The node shares its children array with the map, so what is pushed there later still lands in
  // the node. That is why a child may come before its parent.
  for (const folder of folders) levelOf(folder.parentId).push({ kind: 'folder', folder, children: levelOf(folder.id) })
  for (const document of documents) levelOf(document.folderId).push({ kind: 'document', document })
  // Sorts in place, since the nodes hold these same arrays and would not see a sorted copy.
  for (const level of [roots, ...levels.values()]) level.sort(compareKnowledgeItems)
  return roots
}

/** The rows from top to bottom, without what collapsed folders hold. */
export const listVisibleNodes = (
  nodes: readonly KnowledgeNode[],
  collapsed: ReadonlySet<string>,
  depth = 0,
): { node: KnowledgeNode; depth: number }[] =>
  nodes.flatMap(node => [
    { node, depth },
    ...(node.kind === 'folder' && !collapsed.has(node.folder.id)
      ? listVisibleNodes(node.children, collapsed, depth + 1)
      : []),
  ])

/**
 * The map makes a new array, so sorting leaves the caller's list as it was.
 */
export const folderOptions = (folders: readonly KnowledgeFolder[]) =>
  folders.map(({ id, name }) => ({ value: id, label: name })).sort((left, right) => byName(left.label, right.label))
