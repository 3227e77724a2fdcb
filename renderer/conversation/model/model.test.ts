import { describe, expect, it } from 'vitest'
import type { AgentRun } from '../../../common/partners/runnable-agent'
import type { AITaskMessage } from '../../shell/bridge/task-records'
import { emptyTask } from '../testing/replay'
import { formatToolDisplayTitle } from './file-tool-title'
import { buildConversationHeaderView } from './header-view'
import { getRuntimePreviewLabel } from './process-label'
import { buildConversationTimelineViews } from './timeline'
import type { ConversationTimelineView } from './timeline-types'
import { extractTodosFromToolInput, getLatestTodosFromTimeline } from './todos'
import { appendActivityItem } from './tool-groups'
import { buildConversationTurns } from './turns'
import { sanitizeUserVisibleMessageContent } from './user-text'

/**
 * Only the seconds differ between stamps, so a test's numbers show its order directly.
 */
const at = (second: number) => new Date(Date.UTC(2026, 2, 5, 8, 0, second)).toISOString()

/**
 * Two items of one kind share an id unless a test sets its own, and time is 0 for each, so the
 * order of the array is what counts.
 */
const item = (kind: ConversationTimelineView['kind'], fields: Partial<ConversationTimelineView> = {}) => ({
  id: `${kind}-1`,
  kind,
  timestamp: at(0),
  time: 0,
  ...fields,
})

// The output "unreadable {" has an opening brace but no closing one, so neither attempt at parsing
// works and the write keeps its open wording. The two rows with a saved file differ only in their
// changes, which is what turns the same tool into creating or modifying.
it.each<[title: string, call: Parameters<typeof formatToolDisplayTitle>[0]]>([
  ['更新任务清单', { canonicalToolName: 'mcp__session__TodoWrite', displayName: '清单' }],
  ['批量修改文件', { displayName: 'MultiEdit' }],
  ['查看目录', { displayName: 'LS' }],
  ['网络搜索', { canonicalToolName: 'mcp__official-web-search__query' }],
  ['发票查询', { canonicalToolName: 'mcp__erp__find', displayName: ' 发票查询 ' }],
  ['工具调用', { canonicalToolName: 'mcp__session__call_llm', displayName: 'call_llm' }],
  ['写入文件', { canonicalToolName: 'mcp__workspace__content_write', output: 'unreadable {' }],
  ['修改文件', { canonicalToolName: 'mcp__workspace__content_edit' }],
  ['创建文件', { canonicalToolName: 'mcp__workspace__content_write', output: savedFile({ created: 1 }) }],
  ['修改文件', { canonicalToolName: 'mcp__workspace__content_write', output: savedFile({ patched: 1 }) }],
])('calls a tool %s', (title, call) => {
  expect(formatToolDisplayTitle(call)).toBe(title)
})

/**
 * Wraps the record as deeply as the unwrapping has to cope with: a JSON text, a list with one text
 * part, a sentence, then the record as JSON again. The record is reached at depth 3, within the
 * limit of 5. It has no action field, so the changes alone decide.
 */
function savedFile(changes: Record<string, number>): string {
  // Zero deletions and an empty list of files are enough, because only their types are checked.
  const counts = { filesChanged: 1, additions: 1, deletions: 0, truncated: false, files: [] }
  const diff = { worksetId: 'w', toRevisionId: 'r', ...counts }
  const result = { saved: true, versioned: true, path: 'a', worksetId: 'w', revisionId: 'r', diff, changes }
  return JSON.stringify([{ type: 'text', text: `Saved: ${JSON.stringify(result)}` }])
}

// The first row has no marker and must come back untouched, blanks and line breaks included. The
// others start from a marker, which is removed or replaced by a sentence.
it.each<[shown: string, written: string]>([
  [' as it is \n\n\n', ' as it is \n\n\n'],
  ['Weekly report\n\nplease', '[agent:weekly] Weekly report  \n\n\n\nplease '],
  ['创建一个新的智能体。', 'Use [Skill:persist-agent] and so on'],
  ['请帮我修改这个智能体。', '[skill:modify-agent] [agent:weekly]'],
  ['请帮我改进这个智能体。\n\n更短\n\n更快', '[skill:modify-agent] 改进 it\n \n更短\n\n更快'],
])('shows the user %o', (shown, written) => {
  expect(sanitizeUserVisibleMessageContent(written)).toBe(shown)
})

describe('the timeline', () => {
  // The id comes from type and second, so two messages of one type in the same second need an id
  // of their own.
  const message = (type: AITaskMessage['type'], second: number, fields: Partial<AITaskMessage> = {}) => ({
    id: `${type}-${second}`,
    type,
    content: 'text',
    timestamp: at(second),
    ...fields,
  })
  // Equal seconds give equal ids and update stamps but new objects, just like runs that are read
  // again.
  const run = (status: AgentRun['status'], second: number): AgentRun => ({
    id: `r${second}`,
    sessionId: 's1',
    runnableAgentSlug: 'weekly',
    status,
    input: { task: ' Write  it ' },
    createdAt: at(second),
    updatedAt: at(second),
  })

  it('keeps the objects of what did not change, also for runs that were read anew', () => {
    const messages = [
      message('user', 1),
      message('tool', 3, { toolUseId: 't' }),
      message('tool', 4, { toolUseId: 't' }),
    ]
    // A function, so that each build gets fresh run objects and can't pass merely by being handed
    // the same ones.
    const runs = () => [run('submitted', 2), run('queued', 9)]
    const items = buildConversationTimelineViews(messages, runs())
    // Four items come from three messages and two runs: both tool messages carry the toolUseId "t"
    // and become one item.
    expect(items.map(({ kind, status }) => [kind, status])).toEqual([
      ['user', undefined],
      ['agent-run', 'success'],
      ['tool', 'success'],
      ['agent-run', 'loading'],
    ])
    // No runnable agents are passed, so the slug serves as the title.
    expect(items[1]).toMatchObject({ title: 'weekly', description: 'Write it' })
    const again = buildConversationTimelineViews([...messages, message('assistant', 5)], runs())
    // The check goes by identity: all four earlier items must be found again beside the new
    // answer.
    expect(again.filter(view => items.includes(view))).toHaveLength(items.length)
  })

  it('shows a run in the turn that it has begun, live and when it is read again', () => {
    const begun = (fields: Partial<AgentRun>) => ({ ...run('running', 2), ...fields })
    // The run begins at second 2, before the user message "r2" at second 3, yet it must stand
    // after that message. Sorting by time alone would put it into the turn before.
    const messages = [message('user', 1), message('assistant', 1), message('user', 3, { id: 'r2' }), message('tool', 4)]
    // The run is tied to the message once by its own id and once by submittedMessageId.
    for (const [id, submittedMessageId] of [['r2'], ['other', 'r2']] as const) {
      const items = buildConversationTimelineViews(messages, [begun({ id: id ?? '', submittedMessageId })])
      expect(items.map(({ kind }) => kind)).toEqual(['user', 'assistant', 'user', 'agent-run', 'tool'])
    }
  })

  it('tells a response as thoughts, text and calls, whatever their times say', () => {
    const turnId = 'm1'
    // The call has the earliest time but is expected last. The items keep their own timestamps;
    // only their order changes.
    const stored = [
      message('tool', 2, { toolUseId: 't', turnId }),
      message('thought', 3, { turnId }),
      message('reasoning', 4, { turnId }),
    ]
    const items = buildConversationTimelineViews(stored)
    expect(items.map(({ kind, timestamp }) => [kind, timestamp])).toEqual([
      ['thought', at(3)],
      ['reasoning', at(4)],
      ['tool', at(2)],
    ])
    // Reordering must not cost the items their identity when the same messages are built again.
    expect(buildConversationTimelineViews(stored).every((view, index) => view === items[index])).toBe(true)
  })

  it('leaves out the search for the right app, and results that the program itself hands over', () => {
    const hidden = [
      message('tool', 1, { canonicalToolName: 'mcp__workspace__workspace_app_route' }),
      message('user', 2, { content: '<workspace_app_run_result>{}' }),
    ]
    expect(buildConversationTimelineViews(hidden)).toEqual([])
    // The text of a failed call marks it as an error and must not appear as its content.
    const failed = message('tool', 3, { content: ' Error: gone', toolName: 'Read' })
    expect(buildConversationTimelineViews([failed])[0]).toMatchObject({ status: 'error', content: undefined })
  })
})

describe('a turn', () => {
  it('takes the text written last for the answer until a step of the same response follows it', () => {
    const writing = item('assistant', { turnId: 'm1', isPending: true, streamState: 'pending', content: 'Let me' })
    // This step belongs to another response, so it must not turn the text being written into a
    // step.
    const foreign = item('tool', { id: 't0', turnId: 'm0' })
    const [open] = buildConversationTurns([writing, foreign])
    expect(open).toMatchObject({ id: 'turn-assistant-1', liveAnswer: writing, responses: [] })
    // A call with the text's own turnId shows that "Let me" was said before a step, so it moves
    // from liveAnswer to the activities.
    const [turned] = buildConversationTurns([writing, foreign, item('tool', { turnId: 'm1' })])
    expect(turned?.liveAnswer).toBeUndefined()
    expect(turned?.activities[0]).toMatchObject({ kind: 'reasoning', content: 'Let me' })
  })

  it('has a group for tools of one sort that follow each other', () => {
    const file = item('tool', { toolName: 'Read', title: '读取文件', description: 'a file' })
    const groups: Parameters<typeof appendActivityItem>[0] = []
    const delivery = item('tool', { toolName: 'mcp__workspace__present_files' })
    // The delivery joins the file group, which makes it 2. The thought ends that group, so the
    // next file starts a new one although it is of the same sort.
    for (const step of [file, delivery, item('thought'), file, item('tool', { toolName: 'Bash' })]) {
      appendActivityItem(groups, step)
    }
    expect(
      groups.map(group => (group.kind === 'tool_group' ? [group.prefix, group.items.length] : group.kind)),
    ).toEqual([['file', 2], 'thought', ['file', 1], ['default', 1]])
  })
})

it('reads lists of steps as models write them, the newest that says anything', () => {
  const plan = [
    { step: ' A ', status: 'done' },
    { title: 'B', status: 'running', active_form: 'Doing B' },
    { content: ' ' },
    'C',
    { text: 'D', status: 'Completed' },
  ]
  const todos = extractTodosFromToolInput({ todos: 'none', plan })
  expect(todos).toEqual([
    { content: 'A', status: 'completed' },
    { content: 'B', status: 'in_progress', activeForm: 'Doing B' },
    { content: 'D', status: 'pending' },
  ])
  // The last call holds an entry without any text and is passed over, so the plan before it
  // counts. Its second step, B, was in progress and becomes interrupted.
  const calls = [
    item('tool', { toolName: 'TodoWrite', toolInput: { todos: [{ content: 'Old' }] } }),
    item('tool', { toolName: 'mcp__x__update_plan', toolInput: { plan } }),
    item('tool', { toolName: 'TodoWrite', toolInput: { todos: [{}] } }),
  ]
  expect(getLatestTodosFromTimeline(calls, { interrupted: true })[1]?.status).toBe('interrupted')
})

describe('the line that stands for the steps', () => {
  const running = item('tool', { status: 'loading', title: '读取文件' })
  const group = (items: ConversationTimelineView[], prefix: 'file' | 'workspace' = 'file') =>
    ({ kind: 'tool_group', id: 'g', prefix, items }) as const
  // Rows without elapsedSeconds of their own use the 3 given below. At 11 seconds the first
  // response is still awaited, and 12 is where the wording changes. Of three running tools two are
  // named. A finished thought is shown without seconds, and 60 characters are cut to 46 plus the
  // ellipsis.
  it.each<[label: string, input: Partial<Parameters<typeof getRuntimePreviewLabel>[0]>]>([
    ['等待首个响应 · 11s', { elapsedSeconds: 11 }],
    ['仍在等待模型 · 12s', { elapsedSeconds: 12 }],
    ['正在执行：读取文件、读取文件 · 3s', { items: [group([running, running, running])] }],
    ['回复中 · 3s', { items: [group([running])], hasAssistantContent: true }],
    ['思考中 · 3s', { items: [item('thought', { content: 'Hm', isPending: true })] }],
    ['思考：Hm hm', { items: [item('thought', { content: 'Hm \n hm' })] }],
    ['准备下一步 · 3s', { items: [group([item('tool', { status: 'success' })])] }],
    ['正在连接“邮箱”… · 3s', { items: [item('system', { status: 'loading', content: '正在连接“邮箱”…' })] }],
    ['等待模型下一步 · 3s', { items: [item('system', { status: 'abort' })] }],
    ['思考与工具调用', { isLoading: false }],
    ['数字伙伴 APP 路由 (2步)', { isLoading: false, items: [group([running, running], 'workspace')] }],
    [`${'好'.repeat(46)}…`, { isLoading: false, items: [item('thought', { content: '好'.repeat(60) })] }],
  ])('%s', (label, input) => {
    expect(getRuntimePreviewLabel({ hasAssistantContent: false, elapsedSeconds: 3, isLoading: true, ...input })).toBe(
      label,
    )
  })
})

it('says above a conversation whether it runs or can be gone on with', () => {
  const task = emptyTask('s1', { status: 'failed', summary: '[agent:weekly] Report' })
  // A failed task is at rest and can be resumed; the same task while running can't, so status
  // alone makes the difference.
  expect(buildConversationHeaderView({ task })).toMatchObject({ summary: 'Report', isResumable: true })
  expect(buildConversationHeaderView({ task: { ...task, status: 'running' } })).toMatchObject({
    progressStage: '运行中',
    isResumable: false,
  })
})
