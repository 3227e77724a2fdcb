/*
 * Lists the runs of apps with filters, search, and actions for each row. Search text, trigger and
 * status form the query; `usePagedList` shows it on the `PagedList`, which fetches through
 * `readPage` and hands rows and loading state back to the table. A push from the run queue, the
 * refresh button and a deletion all go through the list's `reload`, which keeps the pages that are
 * loaded. The detail dialog is drawn beside the list.
 */
import { FileSearch, FileText, FolderOpen, Trash2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { RunLogQuery, RunLogRecord } from '../../../common/apps/run-log'
import { runLog } from '../../../common/ipc/channels/apps'
import { pushes } from '../../../common/ipc/channels/pushes'
import { getAiApi } from '../../shell/bridge/bridge'
import { call, onPush } from '../../shell/bridge/call'
import { confirm } from '../../shell/feedback/confirm'
import { appToast } from '../../shell/feedback/toast'
import { Badge, type DataColumn, DataTable, EmptyState, IconButton, SearchField, Select } from '../../ui'
import { ListEnd, ListFaces, ListPage, ListSpinner, RefreshButton } from '../lists/list-page'
import { PagedList } from '../lists/paged-list'
import { useSearchText } from '../lists/search-text'
import { usePagedList } from '../lists/use-paged-list'
import { RunLogDetailDialog } from './run-log-detail'
import { ALL, formatTime, STATUS_OPTIONS, TRIGGER_OPTIONS, triggerLook } from './run-log-view'
import { RunOutcome } from './run-outcome'

const PAGE_SIZE = 40

/**
 * Kept outside the component, so the table gets the same array on every render.
 */
const COLUMNS: DataColumn<RunLogRecord>[] = [
  { key: 'app', title: '应用名称', render: ({ appName }) => appName || '未知应用' },
  {
    key: 'time',
    title: '开始时间',
    width: 200,
    render: ({ startTime }) => <span className="tabular-nums">{formatTime(startTime)}</span>,
  },
  {
    key: 'trigger',
    title: '触发方式',
    width: 130,
    render: ({ triggerType }) => {
      const { tone, label } = triggerLook(triggerType)
      return <Badge tone={tone}>{label}</Badge>
    },
  },
  {
    key: 'status',
    title: '状态',
    width: 140,
    render: record => <RunOutcome run={record} />,
  },
]

/**
 * Fits the channel's answer to the `Page` that the list expects. Any failure is replaced by one
 * fixed message, with the real one kept as its `cause`.
 */
async function readPage(query: RunLogQuery, pageNo: number, pageSize: number) {
  const page = await call(runLog.list, { type: 'list', data: { ...query, pageNo, pageSize } }).catch(cause => {
    throw new Error('获取日志列表失败', { cause })
  })
  return { rows: page.data, total: page.totalCount, hasMore: page.hasNextPage }
}

/**
 * A failure ends in a toast, so callers need not wait for it or catch anything.
 */
const reveal = ({ path }: RunLogRecord) =>
  getAiApi()
    .revealInFinder(path)
    .catch(() => appToast.error('打开本地日志路径失败'))

export function RunLog() {
  // The initializer makes one list for the life of the page. A new one on each render would
  // restart the effect in `usePagedList`, which depends on it, and lose the loaded rows.
  const [list] = useState(() => new PagedList(readPage, ({ logId }) => logId, PAGE_SIZE))
  // Typing is searched after a pause of 500 ms.
  const search = useSearchText(500)
  const [trigger, setTrigger] = useState(ALL)
  const [status, setStatus] = useState(ALL)
  // Holds the record itself and not its id, so the dialog stays open when a reload drops that row.
  const [opened, setOpened] = useState<RunLogRecord>()
  // The object is new on every render, but the hook compares its JSON, and there undefined fields
  // vanish. With status "2" and nothing else chosen that is {"search":"","status":"2"}, so only a
  // real change empties the list and asks again from page 1.
  const { rows, total, busy, reloading } = usePagedList(list, {
    search: search.applied,
    triggerType: trigger === ALL ? undefined : trigger,
    status: status === ALL ? undefined : status,
  })
  // Else a run would go on here after its end.
  useEffect(() => onPush(pushes.runQueueUpdated, _queue => void list.reload()), [list])

  const remove = ({ logId, appName }: RunLogRecord) =>
    confirm({
      title: '删除日志',
      description: `确定要删除应用 "${appName}" 的运行日志吗？`,
      confirmLabel: '删除',
      intent: 'destructive',
      onConfirm: async () => {
        // A rejected call becomes undefined, so it ends in the same toast as an answer without
        // `success`.
        const reply = await call(runLog.delete, { type: 'delete', data: { logId } }).catch(() => undefined)
        if (!reply?.success) return appToast.error('删除失败')
        appToast.success('删除成功')
        // The row stays until the reload has answered. `reload` does not reject when fetching
        // fails: the old rows, with the deleted one among them, then stand below the error note.
        await list.reload()
      },
    })

  // Refresh counts as busy for a first load and for a reload, but not for a plain further page. A
  // record without a path can be neither revealed nor read, yet it can be deleted, since deletion
  // goes by `logId`.
  return (
    <ListPage
      title="运行日志"
      label="运行日志列表"
      actions={<RefreshButton label="刷新运行日志" busy={busy === 'first' || reloading} onClick={list.reload} />}
      filters={
        <section aria-label="日志筛选" className="flex flex-wrap gap-2">
          <Select
            aria-label="触发方式"
            options={TRIGGER_OPTIONS}
            value={trigger}
            onValueChange={setTrigger}
            className="w-32"
          />
          <Select
            aria-label="运行状态"
            options={STATUS_OPTIONS}
            value={status}
            onValueChange={setStatus}
            className="w-32"
          />
          <SearchField {...search.field} label="搜索应用名称" placeholder="搜索应用名称..." className="w-70" />
        </section>
      }
    >
      <ListFaces
        list={list}
        loading={<ListSpinner label="正在加载运行日志" />}
        empty={
          <EmptyState
            picture={<FileSearch />}
            title="暂无运行日志"
            description="当前筛选条件下没有可显示的运行记录。"
          />
        }
      >
        <DataTable
          label="运行日志"
          columns={COLUMNS}
          rows={rows}
          rowKey={list.key}
          actionsWidth={120}
          rowActions={record => (
            <>
              <IconButton
                label="打开日志目录"
                icon={<FolderOpen />}
                disabled={!record.path}
                onClick={() => reveal(record)}
              />
              <IconButton
                label="查看日志详情"
                icon={<FileText />}
                disabled={!record.path}
                onClick={() => setOpened(record)}
              />
              <IconButton
                label="删除日志"
                icon={<Trash2 />}
                className="enabled:hover:text-destructive"
                onClick={() => remove(record)}
              />
            </>
          )}
          footer={<ListEnd list={list} loadingText="加载中..." endText={`已加载全部日志，共 ${total} 条`} />}
        />
      </ListFaces>
      {opened && <RunLogDetailDialog record={opened} onClose={() => setOpened(undefined)} />}
    </ListPage>
  )
}
