/*
 * Lists scheduled tasks as cards or as a table, filters them by status and name, and opens the
 * editor for a new or an existing one. One TaskList is shared by the paging hook, the refresh
 * button, both views and the editor's save, so they all work on the same list. Two push
 * subscriptions reload it when tasks or the run queue change.
 */
import { AlarmClock, Plus } from 'lucide-react'
import { useEffect, useState } from 'react'
import { pushes } from '../../../common/ipc/channels/pushes'
import type { ScheduledTask } from '../../../common/workflows/scheduled-task'
import { onPush } from '../../shell/bridge/call'
import { Button, CardGrid, EmptyState, SearchField, Select, ViewModeToggle } from '../../ui'
import { ListEnd, ListFaces, ListPage, ListSpinner, RefreshButton } from '../lists/list-page'
import { useSearchText } from '../lists/search-text'
import { usePagedList } from '../lists/use-paged-list'
import { useViewMode } from '../lists/view-mode'
import { TaskEditModal } from './lazy-task-editor'
import { ScheduledTaskCard } from './task-card'
import { TaskList } from './task-list'
import { toScheduledTaskEditorData } from './task-records'
import { TaskTable } from './task-table'

const VIEW_MODE_STORAGE_KEY = 'korvane:scheduled-task-view-mode'

const STATUS_OPTIONS = [
  { value: 'all', label: '全部状态' },
  { value: 'on', label: '已启用' },
  { value: 'off', label: '已禁用' },
] as const
/**
 * Turns the chosen status into the enabled value of the query. Its keys are also the type of the
 * status state, so a new option needs an entry here.
 */
const ENABLED = { all: -1, on: 1, off: 0 } as const

export function ScheduledTaskPage() {
  // The initializer runs once, so the instance stays the same across renders. The effects below
  // depend on it and would subscribe anew with each new list.
  const [list] = useState(() => new TaskList())
  const search = useSearchText(500)
  const view = useViewMode(VIEW_MODE_STORAGE_KEY)
  const [status, setStatus] = useState<keyof typeof ENABLED>('all')
  // Holds the editor's three states: undefined is closed, 'new' is open without initial data, and
  // a task is open with that task's data.
  const [edited, setEdited] = useState<ScheduledTask | 'new'>()
  // An empty search text is passed as undefined rather than as a name to look for.
  const { rows, total, busy } = usePagedList(list, { taskName: search.applied || undefined, enabled: ENABLED[status] })
  // The content of the push is ignored and the list is read again. What onPush returns goes to
  // React as the effect's cleanup, so the arrow must keep returning it.
  useEffect(() => onPush(pushes.scheduledTaskChanged, _change => void list.reload()), [list])
  // How the last run has ended.
  useEffect(() => onPush(pushes.runQueueUpdated, _queue => void list.reload()), [list])

  // Both views end in this element: the table takes it as its footer, the card grid has it as a
  // sibling below.
  const end = <ListEnd list={list} endText={`已加载全部任务 共 ${total} 条`} />
  return (
    <ListPage
      title="定时任务"
      label="定时任务列表"
      actions={
        <>
          <RefreshButton label="刷新定时任务" busy={busy === 'first'} onClick={list.reload} />
          <ViewModeToggle label="任务视图" {...view} />
          <Button variant="primary" icon={<Plus />} onClick={() => setEdited('new')}>
            创建
          </Button>
        </>
      }
      filters={
        <div className="flex gap-2">
          <Select
            aria-label="任务状态"
            options={STATUS_OPTIONS}
            value={status}
            onValueChange={setStatus}
            className="w-32"
          />
          <SearchField {...search.field} placeholder="请输入任务名称" clearLabel="清除搜索" className="w-70" />
        </div>
      }
    >
      <ListFaces
        list={list}
        loading={<ListSpinner label="正在加载定时任务" />}
        empty={
          <EmptyState
            picture={<AlarmClock />}
            title="暂无定时任务"
            description="创建任务后，应用或智能体会按设定周期运行。"
            action={<Button onClick={() => setEdited('new')}>创建定时任务</Button>}
          />
        }
      >
        {view.value === 'table' ? (
          <TaskTable tasks={rows} list={list} onEdit={setEdited} footer={end} />
        ) : (
          <>
            <CardGrid label="定时任务" minWidth={320}>
              {rows.map(task => (
                <ScheduledTaskCard key={task.id} task={task} list={list} onEdit={setEdited} />
              ))}
            </CardGrid>
            {end}
          </>
        )}
      </ListFaces>
      <TaskEditModal
        open={edited !== undefined}
        initialData={typeof edited === 'object' ? toScheduledTaskEditorData(edited) : undefined}
        onCancel={() => setEdited(undefined)}
        onOk={async record => {
          // The editor closes only once the save has come back truthy. Otherwise edited is left as
          // it is and the dialog stays open.
          if (await list.save(record)) setEdited(undefined)
        }}
      />
    </ListPage>
  )
}
