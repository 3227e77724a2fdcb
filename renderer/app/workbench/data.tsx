/*
 * Lays out the kit's components for showing data: tabs, badges, status dots, progress bars, tables
 * and cards. The rows and cards are constants, and the tables share one set of columns. The state
 * holds just the chosen tab and view mode, and neither filters the rows or changes how they are
 * drawn. Most callbacks do nothing, since the looks are what is on show.
 */
import { Ellipsis, Play, SearchX } from 'lucide-react'
import { useState } from 'react'
import {
  Avatar,
  Badge,
  Button,
  Card,
  CardGrid,
  type DataColumn,
  DataTable,
  EmptyState,
  IconButton,
  LoadMore,
  Menu,
  Progress,
  StatusDot,
  type StatusDotProps,
  Tabs,
  ViewModeToggle,
} from '../../ui'
import { Group, Line, LONG_NAME } from './specimen'

/**
 * One row of the log table. The values are display text already, so the columns render them
 * without formatting.
 */
interface Run {
  name: string
  started: string
  /**
   * Taken from the component's props, so a status that StatusDot does not accept fails the type
   * check.
   */
  status: StatusDotProps['status']
  state: string
  /**
   * Text rather than a number, which lets the waiting run show a dash in place of a duration.
   */
  seconds: string
}

/**
 * The names serve as React keys and as row keys, so they must be unique. The end text of the first
 * table speaks of 4 entries and has to be changed along with this list.
 */
const RUNS: Run[] = [
  { name: '订单汇总', started: '今天 09:24', status: 'running', state: '执行中', seconds: '38' },
  { name: '发票核对', started: '今天 08:00', status: 'succeeded', state: '已完成', seconds: '112' },
  { name: LONG_NAME, started: '昨天 18:30', status: 'failed', state: '失败', seconds: '7' },
  { name: '库存预警', started: '昨天 08:00', status: 'waiting', state: '等待中', seconds: '—' },
]
/**
 * The name column has no width of its own, unlike the other three. The status column draws on two
 * fields: status for the dot and state for its words.
 */
const COLUMNS: DataColumn<Run>[] = [
  { key: 'name', title: '应用名称', render: run => run.name },
  { key: 'started', title: '开始时间', width: 140, render: run => run.started },
  { key: 'status', title: '状态', width: 110, render: run => <StatusDot status={run.status}>{run.state}</StatusDot> },
  { key: 'seconds', title: '用时（秒）', width: 100, align: 'end', render: run => run.seconds },
]
/**
 * The middle entry puts the long name in every field, twice over in the description, to show how a
 * card copes with overflow. The card at index 2 is drawn as selected, so reordering the list moves
 * the selection to another partner.
 */
const PARTNERS = [
  { name: '财务助手', by: '官方 · 1.2.0', text: '核对发票、整理报销单，每月生成费用分析。', tag: '财务' },
  { name: LONG_NAME, by: LONG_NAME, text: `${LONG_NAME}${LONG_NAME}`, tag: LONG_NAME },
  { name: 'Research Partner', by: '林晓 · 0.9.1', text: '收集行业资料，写成带出处的简报。', tag: '研究' },
]

export function Data() {
  // Both tab strips read and set this value, so a choice in one shows in the other.
  const [tab, setTab] = useState<'all' | 'mine' | 'off'>('all')
  const [view, setView] = useState<'card' | 'table'>('card')
  // With as const the values stay literals. Widened to string, they would no longer fit the type
  // that setTab accepts. The last tab is disabled and has no count.
  const tabs = [
    { value: 'all', label: '全部', count: 24 },
    { value: 'mine', label: '我创建的', count: 3 },
    { value: 'off', label: '已停用', disabled: true },
  ] as const
  // Spread into all four tables, which then differ in their rows and state: filled, loading,
  // failed with a retry, and empty with a picture and an action.
  const table = { label: '运行日志', columns: COLUMNS, rowKey: (run: Run) => run.name }
  return (
    <Group id="data" title="数据">
      <Line title="Tabs">
        <Tabs label="范围" items={tabs} value={tab} onValueChange={setTab} className="w-80" />
        <Tabs label="范围" look="segments" items={tabs} value={tab} onValueChange={setTab} />
        <ViewModeToggle value={view} onValueChange={setView} />
      </Line>
      <Line title="Badge, StatusDot">
        {(['grey', 'outline', 'brand', 'success', 'warning', 'danger'] as const).map(tone => (
          <Badge key={tone} tone={tone}>
            {tone === 'success' ? '已启用' : '官方'}
          </Badge>
        ))}
        {RUNS.map(run => (
          <StatusDot key={run.name} status={run.status}>
            {run.state}
          </StatusDot>
        ))}
      </Line>
      <Line title="Progress">
        <Progress label="更新下载进度" value={62} className="w-56" />
        <Progress label="更新下载进度" className="w-56" />
      </Line>
      <Line title="DataTable">
        <DataTable
          {...table}
          rows={RUNS}
          onRowOpen={() => {}}
          className="h-72 w-full"
          rowActions={() => (
            <>
              <IconButton label="再次运行" icon={<Play />} />
              <Menu
                trigger={<IconButton label="更多操作" icon={<Ellipsis />} />}
                align="end"
                entries={[{ label: '查看日志' }]}
              />
            </>
          )}
          footer={<LoadMore hasMore={false} loading={false} onLoad={() => {}} endText="已加载全部日志，共 4 条" />}
        />
        <DataTable {...table} rows={[]} loading rowActions={() => null} className="w-full" />
        <DataTable
          {...table}
          rows={[]}
          error="无法读取日志，请检查网络后重试。"
          onRetry={() => {}}
          className="w-full"
        />
        <DataTable
          {...table}
          rows={[]}
          className="w-full"
          empty={
            <EmptyState
              picture={<SearchX />}
              title="没有符合条件的记录"
              description="换一个关键词，或者清除筛选条件。"
              action={<Button>清除筛选</Button>}
            />
          }
        />
      </Line>
      <Line title="CardGrid, Card">
        <CardGrid label="伙伴" className="w-full">
          {PARTNERS.map(({ name, by, text, tag }, place) => (
            <Card
              key={name}
              picture={<Avatar name={name} />}
              title={name}
              subtitle={by}
              description={text}
              onOpen={() => {}}
              selected={place === 2}
              actions={
                <Menu
                  trigger={<IconButton label="更多操作" icon={<Ellipsis />} />}
                  align="end"
                  entries={[{ label: '编辑' }]}
                />
              }
              footer={
                <>
                  <Badge className="shrink">{tag}</Badge>
                  <span className="shrink-0 text-muted-foreground text-xs tabular-nums">1,204 次雇佣</span>
                </>
              }
            />
          ))}
        </CardGrid>
        <CardGrid label="伙伴" loading className="w-full" />
      </Line>
    </Group>
  )
}
