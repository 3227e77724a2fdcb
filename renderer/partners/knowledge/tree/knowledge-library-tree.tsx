/*
 * Draws the library as two groups: the written folders and documents as a tree that can be
 * collapsed, and the uploaded files as a flat list. Both pass their rows through usePortions, draw
 * the portion they get and put its extra element below. What is open or collapsed is local state
 * here, while the rows take their actions from the store.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { memo, useCallback, useDeferredValue, useMemo, useState } from 'react'
import type { KnowledgeOverview } from '../../../../common/knowledge/records'
import { Badge, EmptyState } from '../../../ui'
import { usePortions } from '../../use-portions'
import type { KnowledgeStore } from '../knowledge-store'
import { buildKnowledgeLibraryTree, listVisibleNodes } from './build-tree'
import { CreateButtons, DocumentRow, FolderRow, UploadedRow } from './tree-rows'

const DRAWN_AT_ONCE = 30
const HEAD_LOOK = 'flex h-10 items-center gap-1 border-b px-2 pr-1 font-medium'
/** A long group scrolls by itself, so that what stands below it can be reached. */
const BODY_LOOK = 'max-h-120 overflow-y-auto py-1'

interface TreeProps {
  store: KnowledgeStore
  library: KnowledgeOverview
}

/**
 * The memo compares store and library by reference, so a redraw of the page for a dialog passes
 * the tree by as long as library is the same object.
 */
export const KnowledgeLibraryTree = memo(function KnowledgeLibraryTree(props: TreeProps) {
  return (
    <div className="flex flex-col gap-2">
      <AuthoredGroup {...props} />
      <UploadedGroup {...props} />
    </div>
  )
})

function AuthoredGroup({ store, library: { folders, documents } }: TreeProps) {
  // Holds the ids of closed folders rather than open ones, so a newly created folder starts out
  // open.
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set())
  // Depends on the two lists and not on collapsed, so toggling a folder lists the rows again
  // without rebuilding and sorting the tree.
  const roots = useMemo(() => buildKnowledgeLibraryTree(folders, documents), [folders, documents])
  // Collapsing is applied before the rows are portioned, so what a closed folder holds takes up no
  // place among the rows drawn.
  const { drawn, more } = usePortions(listVisibleNodes(roots, collapsed), DRAWN_AT_ONCE)
  // Must keep its identity, as a new function on each render would defeat the memo of FolderRow.
  // The updater form reads the current set, which is what allows the empty dependency list.
  const toggle = useCallback(
    (id: string) =>
      setCollapsed(current => {
        const next = new Set(current)
        // delete returns false when the id was not in the set, so one step does both directions: a
        // set with the id loses it, and one without it gains it. It works on a copy because React
        // ignores a state that is the same object.
        if (!next.delete(id)) next.add(id)
        return next
      }),
    [],
  )
  return (
    <section aria-label="自建知识">
      <div className={HEAD_LOOK}>
        <h3 className="flex-1">自建知识</h3>
        <CreateButtons store={store} parentId={null} />
      </div>
      {roots.length === 0 ? (
        <EmptyState className="py-6" title="暂无自建文档" description="新建文件或文件夹开始整理知识。" />
      ) : (
        <div className={BODY_LOOK}>
          <ul>
            {drawn.map(({ node, depth }) =>
              node.kind === 'document' ? (
                <DocumentRow key={node.document.id} store={store} document={node.document} depth={depth} />
              ) : (
                <FolderRow
                  key={node.folder.id}
                  store={store}
                  folder={node.folder}
                  depth={depth}
                  hasChildren={node.children.length > 0}
                  collapsed={node.children.length > 0 && collapsed.has(node.folder.id)}
                  onToggle={toggle}
                />
              ),
            )}
          </ul>
          {more}
        </div>
      )}
    </section>
  )
}

/**
 * The hooks run whether the group is open or not, so closing it removes the list from the page but
 * keeps the state they hold.
 */
function UploadedGroup({ store, library: { uploaded } }: TreeProps) {
  const [open, setOpen] = useState(true)
  // The file that changed last stands first, so one poll of an import can bring a whole portion of new rows.
  const sources = useDeferredValue(uploaded.sources)
  // Rows and the count in the heading both use the deferred list, so they agree while a newer one
  // is still waiting to be drawn.
  const { drawn, more } = usePortions(sources, DRAWN_AT_ONCE)
  const Arrow = open ? ChevronDown : ChevronRight
  return (
    <section aria-label="上传文件">
      <h3 className={HEAD_LOOK}>
        <button
          type="button"
          aria-expanded={open}
          className="mr-1 flex items-center gap-2 rounded-md"
          onClick={() => setOpen(!open)}
        >
          <Arrow className="size-4 text-muted-foreground" />
          上传文件
        </button>
        <Badge>{`${sources.length} 个`}</Badge>
      </h3>
      {open &&
        (drawn.length === 0 ? (
          <EmptyState className="py-6" title="暂无上传文件" description="上传的文档会归档在这里。" />
        ) : (
          <div className={BODY_LOOK}>
            <ul>
              {drawn.map(source => (
                <UploadedRow key={source.id} store={store} source={source} />
              ))}
            </ul>
            {more}
          </div>
        ))}
    </section>
  )
}
