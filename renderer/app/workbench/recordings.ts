/*
 * Builds scripted conversations as lists of timed session events. Small helpers turn a text or a
 * tool call into steps, the scenario constants spread these into a sequence, and record joins
 * scenarios and adds the session id. All of it is built once when the module loads, so ids are
 * fixed from then on and times stay at a placeholder until playback. Ready-made test conversations
 * are added at the end with an even pace.
 */
import type { SessionEvent, SessionEventBody } from '../../../common/sessions/session-events'
import type { ToolDisplayMeta } from '../../../common/sessions/session-types'
import { conversations } from '../../conversation/testing/conversations'
import chinese from './answers/chinese.md'

export interface Recording {
  name: string
  /** Each event with the milliseconds that pass before it. */
  steps: { wait: number; event: SessionEvent }[]
}

/**
 * A compact pair for writing scenarios by hand. The body has no session id yet; record adds it.
 */
type Step = [wait: number, event: SessionEventBody]

/**
 * One counter for the whole module, so no two generated ids are equal, whichever scenario asks.
 */
let lastId = 0
const newId = () => `recorded-${++lastId}`
/** The player puts the time in at which the event is played. */
const timestamp = 0

const say = (content: string): Step[] => [
  [300, { type: 'user_message', status: 'accepted', message: { id: newId(), role: 'user', content, timestamp } }],
]

/** As a model writes: some characters at a time. */
const inPieces = (text: string): string[] => text.match(/[\s\S]{1,7}/g) ?? []

/**
 * Streams the text in pieces of up to seven characters and then sends it whole. Sixteen characters
 * give pieces of 7, 7 and 2, so with the closing event it takes 4 × 50 = 200 ms. An empty text
 * gives only the closing event.
 */
const think = (turnId: string, text: string): Step[] => [
  ...inPieces(text).map((delta): Step => [50, { type: 'thinking_delta', delta, turnId }]),
  [50, { type: 'thinking_complete', text, turnId, timestamp, messageId: newId() }],
]

/**
 * Sends pieces only and never completes the text. narrate and answer add the completion; STOPPED
 * uses it bare to break off in the middle.
 */
const write = (turnId: string, text: string, pause = 40): Step[] =>
  inPieces(text).map(delta => [pause, { type: 'text_delta', delta, turnId }])

/**
 * Text between tool calls, marked as intermediate in the narration lane. The completion uses the
 * same turnId as its pieces.
 */
const narrate = (turnId: string, text: string): Step[] => [
  ...write(turnId, text),
  [40, { type: 'text_complete', text, lane: 'narration', isIntermediate: true, turnId, timestamp, messageId: newId() }],
]

/**
 * Differs from narrate in the lane and in lacking the intermediate mark: this is the reply itself.
 */
const answer = (turnId: string, text: string): Step[] => [
  ...write(turnId, text),
  [40, { type: 'text_complete', text, lane: 'response', turnId, timestamp, messageId: newId() }],
]

/**
 * Tools not listed here, such as the mcp__ ones, get no display name unless the call brings its
 * own.
 */
const NAMES: Partial<Record<string, string>> = {
  Bash: 'Terminal',
  Read: 'Read File',
  Write: 'Write File',
  Edit: 'Edit File',
  Grep: 'Search Files',
  Glob: 'Find Files',
  Task: 'Agent',
  WebSearch: 'Web Search',
  TodoWrite: 'Update Todos',
}

interface Call {
  turnId: string
  tool: string
  input: Record<string, unknown>
  /** How long it takes. */
  takes?: number
  result?: string
  isError?: boolean
  /**
   * The toolUseId of the call that this one runs under; that call needs an id set by hand so it
   * can be named here.
   */
  parentToolUseId?: string
  toolUseId?: string
  toolIntent?: string
  toolDisplayMeta?: ToolDisplayMeta
}

/**
 * Gives a start and a result that share one toolUseId, which is what pairs them. The default id is
 * made anew for each call that passes none. isError only sets the flag: without a result of its
 * own, a failed call still carries the default text.
 */
function call({ turnId, tool, input, takes = 900, result = '完成', isError, toolUseId = newId(), ...origin }: Call) {
  const { toolIntent, parentToolUseId } = origin
  const displayName = NAMES[tool]
  // Metadata from the caller wins, then the name table; with neither it stays undefined.
  const toolDisplayMeta = origin.toolDisplayMeta ?? (displayName ? { displayName, category: 'native' } : undefined)
  const start: Step = [
    120,
    {
      type: 'tool_start',
      toolName: tool,
      toolUseId,
      toolInput: input,
      toolIntent,
      toolDisplayMeta,
      turnId,
      parentToolUseId,
      timestamp,
    },
  ]
  // The wait comes before the result, so takes is the time the tool appears to run. Calls spread
  // one after another therefore run in sequence, not side by side.
  const end: Step = [
    takes,
    { type: 'tool_result', toolName: tool, toolUseId, result, isError, turnId, parentToolUseId, timestamp },
  ]
  return [start, end]
}

/**
 * Sends the whole list each time, with done as the number of finished items. Inside this function
 * the parameter hides the closing step of the same name.
 */
const todos = (turnId: string, done: number): Step[] => {
  const steps = [
    ['读取三个区域的回访记录', '正在读取回访记录'],
    ['核对续签名单', '正在核对续签名单'],
    ['写出结论和下一步', '正在写结论'],
  ]
  const list = steps.map(([content, activeForm], index) => {
    // With done at 1 the items are completed, in_progress and pending; with 3 no index matches and
    // all are completed.
    const status = index < done ? 'completed' : index === done ? 'in_progress' : 'pending'
    return { content, activeForm, status }
  })
  return call({ turnId, tool: 'TodoWrite', input: { todos: list }, takes: 80 })
}

/**
 * One pair shared by all scenarios. That works because record copies the event instead of changing
 * it.
 */
const done: Step = [100, { type: 'complete' }]

const RESEARCH: Step[] = [
  ...say('汇总第三季度重点客户的回访情况，给出续签率和需要跟进的客户。'),
  [1500, { type: 'usage_update', tokenUsage: { inputTokens: 1200 } }],
  ...think(
    'r1',
    '用户想看第三季度的回访结论。先找到回访记录，再和续签名单核对，最后按区域汇总。名单可能有两份，要以最新的为准。',
  ),
  ...narrate('r1', '我先找出回访记录和续签名单。'),
  ...todos('r1', 0),
  ...call({ turnId: 'r1', tool: 'Glob', input: { pattern: 'reports/q3/**/*.xlsx' }, result: '找到 4 个文件' }),
  ...call({ turnId: 'r2', tool: 'Read', input: { file_path: '/work/reports/q3/华东回访.xlsx' }, result: '共 18 行' }),
  ...call({ turnId: 'r2', tool: 'Read', input: { file_path: '/work/reports/q3/华南回访.xlsx' }, result: '共 14 行' }),
  ...call({ turnId: 'r2', tool: 'Read', input: { file_path: '/work/reports/q3/华北回访.xlsx' }, isError: true }),
  ...todos('r3', 1),
  ...narrate('r3', '华北的文件打不开，改用**导出的文本**。'),
  ...call({
    turnId: 'r3',
    tool: 'Bash',
    input: { command: 'cut -d, -f2,5 exports/north.csv | sort | uniq -c', description: '统计华北客户的续签状态' },
    takes: 2500,
    result: '16 行',
  }),
  ...call({
    turnId: 'r4',
    tool: 'mcp__crm__list_contracts',
    input: { quarter: '2026-Q3', status: 'renewed' },
    toolIntent: '核对已续签的合同',
    toolDisplayMeta: { displayName: '客户管理', category: 'source', iconDataUrl: '📇' },
    result: '31 份合同',
  }),
  ...todos('r5', 2),
  ...call({
    turnId: 'r5',
    tool: 'Edit',
    input: {
      file_path: '/work/reports/q3/summary.md',
      old_string: '续签率：待定',
      new_string: '续签率：65%\n需要跟进：3 家',
    },
    takes: 300,
  }),
  ...todos('r6', 3),
  ...answer('r7', chinese),
  done,
]

/**
 * The slice keeps only the start of the outer call, so its takes has no effect. Its result is
 * written by hand after the two searches, which places them inside its lifetime: 2 × (120 + 900) +
 * 300 = 2340 ms.
 */
const SUBAGENT: Step[] = [
  ...say('比较三家供应商的交货条件。'),
  ...call({
    turnId: 's1',
    tool: 'Task',
    toolUseId: 'subagent',
    input: { description: '查供应商的交货条件', subagent_type: 'research', prompt: '…' },
    takes: 300,
  }).slice(0, 1),
  ...call({ turnId: 's2', tool: 'WebSearch', input: { query: '供应商 A 交货周期' }, parentToolUseId: 'subagent' }),
  ...call({ turnId: 's2', tool: 'WebSearch', input: { query: '供应商 B 交货周期' }, parentToolUseId: 'subagent' }),
  [
    300,
    { type: 'tool_result', toolName: 'Task', toolUseId: 'subagent', result: '三家都查到了', turnId: 's1', timestamp },
  ],
  ...answer('s3', '**供应商 B** 交货最快，平均 5 天；A 和 C 都要 9 天以上，但 A 可以分批送货。'),
  done,
]

/**
 * Two rounds in one session, each closed by its own complete event and with its own turn id.
 */
const SHORT: Step[] = [
  ...say('你好，今天能帮我做什么？'),
  [1200, { type: 'usage_update', tokenUsage: { inputTokens: 300 } }],
  ...answer('q1', '你好！我可以整理客户回访、核对对账单，或者把一段数据做成表格。你手上有什么要处理的？'),
  done,
  ...say('先不用，谢谢。'),
  ...answer('q2', '好的，需要时叫我。'),
  done,
]

/**
 * The text has pieces but no completion when the interruption arrives, so the view has to cope
 * with an unfinished reply.
 */
const STOPPED: Step[] = [
  ...say('写一篇介绍公司的长文。'),
  ...write(
    'x1',
    '公司成立于 2011 年，最初只有五个人，在一间不到四十平方米的办公室里做第一版对账工具。后来客户越来越多，团队也搬了三次家。',
  ),
  [100, { type: 'interrupted' }],
  done,
]

/**
 * The tool call succeeds and the error follows 1.5 seconds later, with no reply text before the
 * end.
 */
const FAILED: Step[] = [
  ...say('继续上次的分析。'),
  ...call({ turnId: 'f1', tool: 'Read', input: { file_path: '/work/notes.md' } }),
  [1500, { type: 'error', error: '模型服务暂时没有回应。请稍后再发一次，或在设置里换一个模型。' }],
  done,
]

/**
 * The tool call names only the path; the text of the plan arrives in the separate plan_submitted
 * event with the same path.
 */
const PLAN: Step[] = [
  ...say('先给我一个迁移旧数据的计划。'),
  ...think('p1', '要先知道旧数据有多少，再决定分几步。'),
  ...call({ turnId: 'p1', tool: 'Grep', input: { pattern: 'legacy_id', path: 'data' } }),
  ...call({ turnId: 'p2', tool: 'mcp__session__SubmitPlan', input: { planPath: 'plans/migration.md' }, takes: 200 }),
  [
    100,
    {
      type: 'plan_submitted',
      message: {
        id: newId(),
        role: 'plan',
        content:
          '## 迁移旧数据\n\n1. 备份现在的数据库。\n2. 先迁移 100 条，核对金额。\n3. 其余分三批，每批之后对一次总数。\n',
        planPath: 'plans/migration.md',
        timestamp,
      },
    },
  ],
  done,
]

/**
 * Flattens one level only, which joins the scenarios but leaves each wait and event pair whole.
 * Each event is copied with session 's1', the id of the empty task the player starts from.
 */
const record = (name: string, ...parts: Step[][]): Recording => ({
  name,
  steps: parts.flat().map(([wait, event]) => ({ wait, event: { ...event, sessionId: 's1' } })),
})

/**
 * The joined recording can hold six scenarios in one session because their turn ids have different
 * prefixes and none appears twice. The imported conversations bring complete events, so they skip
 * record and get 250 ms before each.
 */
export const recordings: Recording[] = [
  record('调研：工具、清单和长回答', RESEARCH),
  record('简短问答', SHORT),
  record('子任务', SUBAGENT),
  record('计划', PLAN),
  record('停止', STOPPED),
  record('失败', FAILED),
  record('连续多轮', SHORT, RESEARCH, SUBAGENT, STOPPED, FAILED, PLAN),
  ...conversations.map(({ name, events }) => ({ name, steps: events.map(event => ({ wait: 250, event })) })),
]
