/*
 * Draws the head of the document editor and turns input into calls on the session. Title, folder
 * and labels come from the session's draft and go back through `session.change`, so no second copy
 * can drift away from it. Synchronising is asked of the session directly, while closing and the
 * window size are left to the parent.
 */
import { Check, CircleAlert, Clock, Maximize2, Minimize2, RefreshCw, X } from 'lucide-react'
import { useMemo } from 'react'
import type { KnowledgeOverview } from '../../../../common/knowledge/records'
import { showTime } from '../../../shell/show-time'
import { usePageState } from '../../../shell/stores/page-store'
import { Button, cn, IconButton, Select, Spinner } from '../../../ui'
import { LabelSelect } from '../label-select'
import { DocumentStatusBadge } from '../status-badges'
import { folderOptions } from '../tree/build-tree'
import type { KnowledgeDocumentSession } from './document-session'

/**
 * Stands for the `null` folder in the select, both ways: a `folderId` of `null` shows this option,
 * and picking it sends `null` back. It must never equal the id of a folder.
 */
const ROOT = '__root__'

/**
 * Keyed by the session's `saveStatus`: a status without an entry here would break `StatusLine`,
 * which destructures what it finds.
 */
const SAVE_STATUS_LOOKS = {
  saving: { text: '保存中', colour: 'text-warning-text', mark: <Spinner decorative /> },
  dirty: { text: '有未保存修改', colour: 'text-warning-text', mark: <Clock /> },
  error: { text: '保存失败', colour: 'text-destructive-text', mark: <CircleAlert /> },
  saved: { text: '已保存', colour: 'text-success-text', mark: <Check /> },
}

interface KnowledgeDocumentShellProps {
  session: KnowledgeDocumentSession
  library: KnowledgeOverview | null
  immersive: boolean
  onImmersiveChange: (immersive: boolean) => void
  onClose: () => void
}

/** What stands above the text: title, state, folder and labels. */
export function KnowledgeDocumentShell({
  session,
  library,
  immersive,
  onImmersiveChange,
  onClose,
}: KnowledgeDocumentShellProps) {
  // The draft holds the title as typed. An empty one shows the placeholder and is saved as
  // `未命名文档`, but the sync button waits for a title that is more than blanks.
  const title = usePageState(session, ({ draft }) => draft.title)
  const folderId = usePageState(session, ({ draft }) => draft.folderId)
  const labels = usePageState(session, ({ draft }) => draft.labels)
  const syncing = usePageState(session, state => state.syncing)
  const closing = usePageState(session, state => state.closing)
  // Locks the fields during both. After a successful close the session sends no further save, so a
  // change made meanwhile would be lost.
  const busy = syncing || closing
  // Without a library only the root can be chosen. The list is rebuilt when the library changes,
  // not at each key typed into the title.
  const folders = useMemo(() => [{ value: ROOT, label: '根目录' }, ...folderOptions(library?.folders ?? [])], [library])

  return (
    <div className="flex flex-col gap-3 px-5 pt-4 pb-3">
      <div className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <input
            aria-label="文档标题"
            placeholder="未命名文档"
            value={title}
            readOnly={busy}
            className="-ml-1.5 h-8 w-full truncate rounded-md px-1.5 font-semibold text-xl placeholder:text-muted-foreground hover:bg-foreground-3"
            onChange={event => session.change({ title: event.target.value })}
          />
          <StatusLine session={session} />
        </div>
        <Button
          variant="primary"
          icon={<RefreshCw />}
          loading={syncing}
          disabled={closing || !title.trim()}
          onClick={() => session.sync()}
        >
          同步知识库
        </Button>
        <Button
          icon={immersive ? <Minimize2 /> : <Maximize2 />}
          disabled={busy}
          onClick={() => onImmersiveChange(!immersive)}
        >
          {immersive ? '退出沉浸' : '沉浸模式'}
        </Button>
        <IconButton
          label="关闭编辑器"
          className="mt-0.5"
          icon={<X />}
          loading={closing}
          disabled={syncing}
          onClick={onClose}
        />
      </div>
      <div className="flex items-center gap-2">
        <span className="shrink-0 text-muted-foreground">文件夹</span>
        <Select
          aria-label="文件夹"
          className="w-52 shrink-0"
          options={folders}
          value={folderId ?? ROOT}
          disabled={busy}
          onValueChange={value => session.change({ folderId: value === ROOT ? null : value })}
        />
        <span className="ml-3 shrink-0 text-muted-foreground">标签</span>
        <LabelSelect
          aria-label="文件标签"
          className="min-w-0 max-w-140 flex-1"
          library={library}
          value={labels}
          disabled={busy}
          onValueChange={values => session.change({ labels: values })}
        />
      </div>
    </div>
  )
}

function StatusLine({ session }: { session: KnowledgeDocumentSession }) {
  // Taken from the stored document, not from the draft: edits do not alter when the last
  // synchronisation took place.
  const { status, lastSyncedAt } = usePageState(session, ({ document }) => document)
  const saveStatus = usePageState(session, state => state.saveStatus)
  const lastSavedAt = usePageState(session, state => state.lastSavedAt)
  // The time stands only beside `saved`, where `trim` drops the gap if there is no time to show.
  // The mark sits in a `status` role, so screen readers announce its changes without moving the
  // focus.
  const { text, colour, mark } = SAVE_STATUS_LOOKS[saveStatus]
  return (
    <div className="mt-1 flex items-center gap-3 text-muted-foreground text-xs">
      <DocumentStatusBadge status={status} />
      <span role="status" className={cn('flex items-center gap-1 [&_svg]:size-3.5', colour)}>
        {mark}
        {saveStatus === 'saved' ? `${text} ${showTime(lastSavedAt, 'HH:mm')}`.trim() : text}
      </span>
      {lastSyncedAt ? `最近同步 ${showTime(lastSyncedAt, 'yyyy/M/d HH:mm:ss')}` : '草稿不会进入问答检索'}
    </div>
  )
}
