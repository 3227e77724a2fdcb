import type { ConversationTimelineView, ToolGroupView, ToolPrefix, TurnActivityView } from './timeline-types'

/** The first word that a tool's names or texts hold decides. */
const PREFIX_BY_WORD: readonly [word: string, prefix: ToolPrefix][] = [
  // A tool of the workspace's server, but no app is involved.
  ['__present_files', 'file'],
  ['browser', 'browser'],
  ['workspace', 'workspace'],
  ['task', 'task'],
  ['file', 'file'],
  ['shell', 'shell'],
  ['console', 'shell'],
  ['terminal', 'shell'],
  ['complete', 'complete'],
  ['grep', 'search'],
  ['search', 'search'],
]

const GROUP_NAMES: Record<ToolPrefix, string> = {
  browser: '浏览器操作',
  workspace: '数字伙伴 APP 路由',
  task: '任务规划',
  complete: '任务完成',
  file: '文件操作',
  shell: '终端指令',
  search: '搜索查询',
  default: '工具调用',
}

export function getToolPrefix(tool: ConversationTimelineView): ToolPrefix {
  const { canonicalToolName, toolName, title, description, toolDisplayMeta } = tool
  const texts = [canonicalToolName, toolName, title, description, toolDisplayMeta?.displayName]
  const text = texts.filter(Boolean).join(' ').toLowerCase()
  return PREFIX_BY_WORD.find(([word]) => text.includes(word))?.[1] ?? 'default'
}

export const getToolGroupName = (prefix: ToolPrefix, count: number): string => `${GROUP_NAMES[prefix]} (${count}步)`

/** A tool call joins the group before it when both are of one sort. */
export function appendActivityItem(activities: TurnActivityView[], item: ConversationTimelineView): void {
  if (item.kind !== 'tool') {
    activities.push(item)
    return
  }
  const prefix = getToolPrefix(item)
  const last = activities.at(-1)
  if (last?.kind === 'tool_group' && last.prefix === prefix) last.items.push(item)
  else activities.push({ kind: 'tool_group', id: `group-${item.id}`, prefix, items: [item] } satisfies ToolGroupView)
}

/** The steps one by one. */
export const flattenHiddenProcessItems = (activities: readonly TurnActivityView[]): ConversationTimelineView[] =>
  activities.flatMap(activity => (activity.kind === 'tool_group' ? activity.items : [activity]))
