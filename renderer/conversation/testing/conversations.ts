/*
 * Builds event streams of whole conversations, each paired with the outline that its reader ends
 * up with. Small helpers make the events of one step, such as a thought, a tool call or an answer,
 * and `record` joins them into one flat list. The helpers share a clock that moves on with each
 * stamped event, so they have to be called in the order in which things happen. Everything is
 * built once, when the module loads.
 */
import { NOTICES } from '../../../common/sessions/notices'
import type { SessionEvent, SessionEventBody } from '../../../common/sessions/session-events'

/**
 * Events and outline belong together: whoever changes one has to change the other. In the outline,
 * a user's message stands at the margin, what follows it is indented, and steps on the way to the
 * answer begin with a dash.
 */
export interface RecordedConversation {
  name: string
  events: SessionEvent[]
  /** What its reader sees in the end. */
  outline: string[]
}

/**
 * All the conversations share this id, and some message ids recur too: `user-Hello` stands in two
 * of them. Each has to be replayed from an empty state, or they would run into one another.
 */
const SESSION_ID = 's1'
/** The times at which things happen don't matter, only their order. */
let now = Date.parse('2026-03-05T08:00:00Z')
/**
 * In the first conversation the message gets 10 ms after the start, the finished thought 20 and
 * the finished answer 30. The thought of the subagent is stamped 1 and still stands after its call
 * in the outline, so there the place in the list counts, not the time.
 */
const timestamp = () => {
  now += 10
  return now
}

/**
 * The id comes from the text, so the same words twice in one conversation would give two messages
 * with one id.
 */
const say = (content: string): SessionEventBody => {
  const message = { id: `user-${content}`, role: 'user' as const, content, timestamp: timestamp() }
  return { type: 'user_message', status: 'accepted', message }
}

const stop = (): SessionEventBody => {
  // The id is evaluated first and moves the clock; `now` then repeats that same time. With the two
  // fields swapped, the notice would carry the time of the event before it.
  const notice = { id: `notice-${timestamp()}`, role: 'info' as const, content: 'Response interrupted', timestamp: now }
  return { type: 'interrupted', message: notice }
}

/**
 * The text comes twice, in pieces and then whole: "A gre", "eting." and "A greeting." make one
 * line of the outline, not two.
 */
const think = (turnId: string, text: string): SessionEventBody[] => [
  { type: 'thinking_delta', delta: text.slice(0, 5), turnId },
  { type: 'thinking_delta', delta: text.slice(5), turnId },
  { type: 'thinking_complete', text, turnId, timestamp: timestamp(), messageId: `thinking-${text}` },
]

/**
 * Leaves the text open, so that a tool call, a message or a stop can come before `complete`, or
 * instead of it. A text of five characters, such as "Done.", gives an empty second delta.
 */
const write = (turnId: string, text: string): SessionEventBody[] => [
  { type: 'text_delta', delta: text.slice(0, 5), turnId },
  { type: 'text_delta', delta: text.slice(5), turnId },
]

const complete = (turnId: string, text: string, lane: 'narration' | 'response' = 'response'): SessionEventBody => ({
  type: 'text_complete',
  text,
  lane,
  isIntermediate: lane === 'narration',
  turnId,
  timestamp: timestamp(),
  messageId: `text-${text}`,
})

const answer = (turnId: string, text: string): SessionEventBody[] => [...write(turnId, text), complete(turnId, text)]

/**
 * With a parent, the call belongs inside that other call, and the outline marks it "(in task)". A
 * call that gets no result before a stop ends there as "(abort)".
 */
const call = (
  turnId: string,
  toolUseId: string,
  toolName: string,
  toolInput: Record<string, unknown> = { path: 'a.txt' },
  parentToolUseId?: string,
): SessionEventBody => ({
  type: 'tool_start',
  toolName,
  toolUseId,
  toolInput,
  turnId,
  parentToolUseId,
  timestamp: timestamp(),
})

/**
 * Finds its call by `toolUseId`, not by order: in the second conversation `t2` is answered before
 * `t1`, and the error still stands with `t1`.
 */
const result = (toolUseId: string, toolName: string, fields: { isError?: boolean; parentToolUseId?: string } = {}) =>
  ({
    type: 'tool_result',
    toolUseId,
    toolName,
    ...fields,
    result: fields.isError ? 'Error: no such file' : 'fine',
    timestamp: timestamp(),
  }) satisfies SessionEventBody

/**
 * Carries neither time nor id, so one object can serve every turn; `record` copies it for each
 * use.
 */
const done: SessionEventBody = { type: 'complete' }

/**
 * Helpers give one event or a list of them, and `flat` opens just that one level. The first
 * conversation becomes eight events: one message, three for the thought, three for the answer and
 * the end.
 */
const record = (name: string, events: (SessionEventBody | SessionEventBody[])[], outline: string[]) => ({
  name,
  events: events.flat().map((event): SessionEvent => ({ ...event, sessionId: SESSION_ID })),
  outline,
})

/** Conversations as the main process tells them to the pages. */
export const conversations: RecordedConversation[] = [
  record(
    'a thought and an answer',
    [say('Hello'), think('m1', 'A greeting.'), answer('m1', 'Good morning.'), done],
    ['user: Hello', '  - thought: A greeting.', '  answer: Good morning.'],
  ),
  record(
    'two tools at once, announced by a sentence that is complete only after they began',
    [
      say('Compare them'),
      think('m1', 'Both files.'),
      write('m1', 'I read both.'),
      call('m1', 't1', 'Read'),
      call('m1', 't2', 'Grep'),
      complete('m1', 'I read both.', 'narration'),
      result('t2', 'Grep'),
      result('t1', 'Read', { isError: true }),
      answer('m2', 'They differ.'),
      done,
    ],
    [
      'user: Compare them',
      '  - thought: Both files.',
      '  - reasoning: I read both.',
      '  - 读取文件 (error)',
      '  - 搜索文件',
      '  answer: They differ.',
    ],
  ),
  record(
    'a subagent that thinks and works inside its call',
    [
      say('Research it'),
      call('m1', 'task', 'Task', { prompt: 'Look' }),
      {
        type: 'thinking_complete',
        text: 'Where?',
        turnId: 'm1',
        parentToolUseId: 'task',
        timestamp: 1,
        messageId: 'x',
      },
      call('m1', 'inner', 'WebSearch', { query: 'a' }, 'task'),
      result('inner', 'WebSearch', { parentToolUseId: 'task' }),
      result('task', 'Task'),
      answer('m2', 'Found.'),
      done,
    ],
    [
      'user: Research it',
      '  - 启动子任务',
      '  - thought: Where? (in task)',
      '  - 网络搜索 (in task)',
      '  answer: Found.',
    ],
  ),
  record(
    'a list of steps, the last of which was never ticked off',
    [
      say('Do it'),
      call('m1', 'l1', 'TodoWrite', {
        todos: [
          { content: 'Read', status: 'completed' },
          { content: 'Write', status: 'in_progress' },
        ],
      }),
      result('l1', 'TodoWrite'),
      answer('m2', 'Done.'),
      done,
    ],
    ['user: Do it', '  - 更新任务清单', '  answer: Done.', '  completed: Read', '  interrupted: Write'],
  ),
  record(
    'a stop in the middle of an answer, and the next message',
    [
      say('Tell me a story'),
      call('m1', 't1', 'Read'),
      result('t1', 'Read'),
      write('m2', 'Once upon a time'),
      stop(),
      done,
      say('Shorter'),
      answer('m3', 'The end.'),
      done,
    ],
    [
      'user: Tell me a story',
      '  - 读取文件',
      '  answer: Once upon a time',
      '  interrupted',
      'user: Shorter',
      '  answer: The end.',
    ],
  ),
  record(
    'a stop while a tool runs',
    [say('Wait'), call('m1', 't1', 'Bash', { command: 'sleep 9' }), stop(), done],
    ['user: Wait', '  - 执行命令 (abort)', '  interrupted'],
  ),
  record(
    'a failure after half an answer',
    [say('Go on'), answer('m1', 'First part.'), { type: 'error', error: 'Rate limit reached' }, done],
    ['user: Go on', '  answer: First part.', '  error: Rate limit reached'],
  ),
  record(
    'a message that reaches the running turn',
    [
      say('Count the files'),
      call('m1', 't1', 'Glob'),
      say('Only the new ones'),
      result('t1', 'Glob'),
      call('m2', 't2', 'Grep'),
      result('t2', 'Grep'),
      answer('m3', 'Three are new.'),
      done,
    ],
    ['user: Count the files', '  - 查找文件', 'user: Only the new ones', '  - 搜索文件', '  answer: Three are new.'],
  ),
  record(
    'a message that was written while a text grew',
    [
      say('Count the files'),
      write('m1', 'Let me look.'),
      say('Only the new ones'),
      call('m1', 't1', 'Glob'),
      complete('m1', 'Let me look.', 'narration'),
      result('t1', 'Glob'),
      answer('m2', 'Three are new.'),
      done,
    ],
    [
      'user: Count the files',
      '  - reasoning: Let me look.',
      'user: Only the new ones',
      '  - 查找文件',
      '  answer: Three are new.',
    ],
  ),
  record(
    'two compactions, each with its own line',
    [
      say('One'),
      { type: 'status', message: NOTICES.compacting, statusType: 'compacting' },
      { type: 'info', message: NOTICES.compacted, statusType: 'compaction_complete', timestamp: timestamp() },
      answer('m1', 'First.'),
      done,
      say('Two'),
      { type: 'status', message: NOTICES.compacting, statusType: 'compacting' },
      { type: 'info', message: NOTICES.compacted, statusType: 'compaction_complete', timestamp: timestamp() },
      answer('m2', 'Second.'),
      done,
    ],
    [
      'user: One',
      '  - system: 已整理前面的对话',
      '  answer: First.',
      'user: Two',
      '  - system: 已整理前面的对话',
      '  answer: Second.',
    ],
  ),
  record(
    'a plan',
    [
      say('Make a plan'),
      call('m1', 't1', 'mcp__session__SubmitPlan', { planPath: 'plan.md' }),
      {
        type: 'plan_submitted',
        message: { id: 'p1', role: 'plan', content: '1. Read\n2. Write', planPath: 'plan.md', timestamp: timestamp() },
      },
      done,
    ],
    ['user: Make a plan', '  - 提交计划', '  plan: 1. Read\n2. Write'],
  ),
  record(
    'two answers of a model that names none of its responses',
    [
      say('Hello'),
      { type: 'text_delta', delta: 'One.' },
      { type: 'text_complete', text: 'One.', lane: 'response', timestamp: timestamp(), messageId: 'one' },
      { type: 'text_delta', delta: 'Two.' },
      { type: 'text_complete', text: 'Two.', lane: 'response', timestamp: timestamp(), messageId: 'two' },
      done,
    ],
    ['user: Hello', '  answer: One.', '  answer: Two.'],
  ),
]
