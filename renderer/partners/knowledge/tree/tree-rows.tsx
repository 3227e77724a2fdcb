/*
 * Provides the rows of the library tree and the buttons on them. The exported rows share one
 * layout and send clicks to the store, with deletions passing through a question first. Whether a
 * record is busy, selected or being deleted is read from the store by the row itself, so the tree
 * above need not know or pass it on.
 */
import {
  ChevronDown,
  ChevronRight,
  FilePlus,
  FileText,
  Folder,
  FolderOpen,
  FolderPlus,
  Lock,
  Pencil,
  Tags,
  Trash2,
} from 'lucide-react'
import { memo, type ReactNode } from 'react'
import type {
  KnowledgeDocumentSummary,
  KnowledgeFolder,
  KnowledgeSourceRow,
} from '../../../../common/knowledge/records'
import { confirm } from '../../../shell/feedback/confirm'
import { usePageState } from '../../../shell/stores/page-store'
import { cn, EllipsisText, IconButton, Progress } from '../../../ui'
import type { KnowledgeStore } from '../knowledge-store'
import { DocumentStatusBadge, QueryBadge, uploadedQueryTag } from '../status-badges'

// Each row is drawn again only when its own record changes: a library has a thousand, and is polled.

const INDENT = 20
const MAIN_LOOK =
  'flex h-9 min-w-0 flex-1 items-center gap-2 rounded-md text-left [&>svg]:size-4 [&>svg]:shrink-0 [&>svg]:text-muted-foreground'

/**
 * Uploaded files form no tree and leave out depth and selected.
 */
interface RowProps {
  depth?: number
  selected?: boolean
  className?: string
  children: ReactNode
}

/**
 * The padding is 8 pixels plus 20 for each level, so a row at depth 2 starts at 48.
 */
const Row = ({ depth = 0, selected, className, children }: RowProps) => (
  <li
    style={{ paddingLeft: 8 + depth * INDENT }}
    className={cn(
      'flex items-center gap-1 rounded-md pr-1',
      selected ? 'bg-brand/9' : 'hover:bg-foreground-3',
      className,
    )}
  >
    {children}
  </li>
)

/**
 * The question, the consequence and onDelete are used up here; label, loading and disabled go on
 * to the icon button unchanged.
 */
interface DeleteButtonProps {
  label: string
  question: string
  consequence: string
  loading: boolean
  disabled?: boolean
  /**
   * The result is not awaited, which is why it may be anything. Progress comes back through
   * loading.
   */
  onDelete: () => unknown
}

/** The question closes at once; the row shows the work. */
const DeleteButton = ({ question, consequence, onDelete, ...button }: DeleteButtonProps) => (
  <IconButton
    {...button}
    tooltip="删除"
    icon={<Trash2 />}
    className="enabled:hover:text-destructive-text"
    onClick={async () => {
      // Nothing is deleted unless the answer is truthy.
      if (await confirm({ title: question, description: consequence, confirmLabel: '删除', intent: 'destructive' }))
        onDelete()
    }}
  />
)

/**
 * A null parentId creates at the top level, as in the heading of the group; a folder row passes
 * its own id to create inside it.
 */
export const CreateButtons = ({ store, parentId }: { store: KnowledgeStore; parentId: string | null }) => (
  <>
    <IconButton
      label="新建文件"
      icon={<FilePlus />}
      onClick={() => store.openDialog({ mode: 'create-document', parentId })}
    />
    <IconButton
      label="新建文件夹"
      icon={<FolderPlus />}
      onClick={() => store.openDialog({ mode: 'create-folder', parentId })}
    />
  </>
)

/**
 * collapsed is expected to be false for a folder without children, even if it was closed before it
 * became empty. The tree sees to that.
 */
interface FolderRowProps {
  store: KnowledgeStore
  folder: KnowledgeFolder
  depth: number
  hasChildren: boolean
  collapsed: boolean
  onToggle: (id: string) => void
}

/**
 * onToggle takes the id, so one function serves all folder rows. A closure made per row would be
 * new on each render and undo the memo.
 */
export const FolderRow = memo(function FolderRow({
  store,
  folder,
  depth,
  hasChildren,
  collapsed,
  onToggle,
}: FolderRowProps) {
  const { id, name } = folder
  // Selects a boolean and not the whole set, so the value changes only when this folder itself
  // starts or stops being busy.
  const deleting = usePageState(store, ({ busyIds }) => busyIds.has(id))
  // For an empty folder the arrow is drawn but invisible, which keeps its name in line with its
  // siblings. The button is then disabled and carries no expanded state, as there is nothing to
  // open.
  const Arrow = collapsed ? ChevronRight : ChevronDown
  return (
    <Row depth={depth}>
      <button
        type="button"
        aria-label={`${collapsed ? '展开' : '收起'}文件夹：${name}`}
        aria-expanded={hasChildren ? !collapsed : undefined}
        disabled={!hasChildren}
        className={MAIN_LOOK}
        onClick={() => onToggle(id)}
      >
        <Arrow className={cn(!hasChildren && 'invisible')} />
        {collapsed ? <Folder /> : <FolderOpen />}
        <EllipsisText className="font-medium">{name}</EllipsisText>
      </button>
      <CreateButtons store={store} parentId={id} />
      <IconButton
        label="重命名"
        icon={<Pencil />}
        onClick={() => store.openDialog({ mode: 'rename-folder', folder })}
      />
      <DeleteButton
        label={`删除文件夹：${name}`}
        question="删除这个文件夹？"
        consequence="只能删除空文件夹。"
        loading={deleting}
        onDelete={() => store.deleteFolder(folder)}
      />
    </Row>
  )
})

interface DocumentRowProps {
  store: KnowledgeStore
  document: KnowledgeDocumentSummary
  depth: number
}

export const DocumentRow = memo(function DocumentRow({ store, document, depth }: DocumentRowProps) {
  const { id, title, status } = document
  // While the document is busy, a click on its title does nothing and the delete button shows the
  // work.
  const busy = usePageState(store, ({ busyIds }) => busyIds.has(id))
  // Compared inside the selector, so opening another document changes the value for just two rows:
  // the one left and the one entered.
  const selected = usePageState(store, ({ openDocumentId }) => openDocumentId === id)
  return (
    <Row depth={depth} selected={selected}>
      <button type="button" className={cn(MAIN_LOOK, 'pl-6')} onClick={() => busy || store.openDocument(id)}>
        <FileText />
        <EllipsisText>{title}</EllipsisText>
      </button>
      <DocumentStatusBadge status={status} />
      <DeleteButton
        label={`删除文档：${title}`}
        question="删除这份文档？"
        consequence="如果已同步，会同时移除问答索引中的版本。"
        loading={busy}
        onDelete={() => store.deleteDocument(document)}
      />
    </Row>
  )
})

/**
 * An upload cannot be opened from here. Its row offers labels and deletion, and both are blocked
 * while the file is being processed.
 */
export const UploadedRow = memo(function UploadedRow({
  store,
  source,
}: {
  store: KnowledgeStore
  source: KnowledgeSourceRow
}) {
  // Without a reported progress the bar starts at 10. The value is later held between 5 and 95, so
  // 0 is drawn as 5 and 100 as 95, and the bar never looks empty or finished while processing goes
  // on.
  const { id, title, extractionStatus, extractionProgress = 10 } = source
  // The store names one source at most as being deleted. That row shows the work, and the delete
  // buttons of the others are disabled until the id is undefined again.
  const deletingId = usePageState(store, ({ deletingSourceId }) => deletingSourceId)
  const processing = extractionStatus === 'processing'
  // A reason, when there is one, appears twice: as text under the title, cut to two lines, and as
  // the tooltip of the badge.
  const tag = uploadedQueryTag(source)
  // The browser may skip drawing rows that are out of view. Until a row has been drawn once, 36
  // pixels stand in for its height, so the scrollbar stays roughly right.
  return (
    <Row className="[contain-intrinsic-size:auto_36px] [content-visibility:auto]">
      <Lock className="mr-1 ml-6 size-4 shrink-0 text-muted-foreground" />
      <div className="min-w-0 flex-1 py-2 pr-2">
        <EllipsisText className="font-medium">{title}</EllipsisText>
        {tag.reason && (
          <EllipsisText lines={2} className="text-muted-foreground text-xs">
            {tag.reason}
          </EllipsisText>
        )}
      </div>
      {processing && (
        <Progress
          label={`解析进度：${title}`}
          value={Math.min(95, Math.max(5, extractionProgress))}
          className="mr-2 w-28"
        />
      )}
      <QueryBadge {...tag} />
      <IconButton
        label={processing ? '解析完成后可编辑标签' : '编辑标签'}
        icon={<Tags />}
        disabled={processing}
        onClick={() => store.openDialog({ mode: 'labels', source })}
      />
      <DeleteButton
        label={`删除本地知识：${title}`}
        question="删除这份本地知识？"
        consequence="会同时删除上传原件和编译后的知识页面。"
        loading={deletingId === id}
        disabled={processing || (deletingId !== undefined && deletingId !== id)}
        onDelete={() => store.deleteSource(source)}
      />
    </Row>
  )
})
