/*
 * Makes sample messages, agent runs and requests with the shapes that the real conversation uses.
 * Messages come from one helper that moves a shared clock and a shared counter, so the order in
 * which they are created fixes their times and ids. The functions that build whole conversations
 * set the clock back first but leave the counter alone. Requests and runs are plain objects that
 * use the same session or task id 's1'.
 */
import type { AgentRun, AgentRunStatus } from '../../../common/partners/runnable-agent'
import type { UserInputRequest } from '../../../common/sessions/session-requests'
import type { AITaskMessage, TaskPermissionRequest } from '../../shell/bridge/task-records'

// Conversations for people to look at.

let now = 0
/**
 * Never set back, so ids stay unique across all samples made in one run. The same function called
 * twice therefore gives different ids.
 */
let count = 0
/**
 * Each call moves the clock on by four seconds before reading it, so the first message after a
 * reset to T bears T + 4 s. The given fields come last and can replace the id, time or status.
 */
function message(type: AITaskMessage['type'], content: string, fields: Partial<AITaskMessage> = {}): AITaskMessage {
  count += 1
  now += 4000
  return { id: `m${count}`, type, content, timestamp: new Date(now).toISOString(), status: 'success', ...fields }
}

/**
 * The arguments are evaluated before message raises the counter, so the call id is one behind the
 * message id: with count at 4 the result has toolUseId 'tool-4' and id 'm5'. Later fields can
 * override both.
 */
const tool = (
  name: string,
  toolInput: Record<string, unknown>,
  content = '完成',
  fields: Partial<AITaskMessage> = {},
) =>
  message('tool', content, {
    toolName: name,
    canonicalToolName: name,
    toolUseId: `tool-${count}`,
    toolInput,
    ...fields,
  })

const TODOS = ['读取两个季度的数据', '核对口径', '写出对比']

/** One turn of each kind that everyday work has. */
export function everydayMessages(): AITaskMessage[] {
  // Must run before the list is built, since every entry reads the clock. Sixteen messages at four
  // seconds each take 64 seconds, so all of them lie in the past.
  now = Date.now() - 3_600_000
  return [
    message(
      'user',
      '用 [skill:pdf] 看一下 [artifact:a1|title=%E7%AC%AC%E4%B8%89%E5%AD%A3%E5%BA%A6%E6%8A%A5%E8%A1%A8.xlsx|kind=spreadsheet]，\n和上个季度比，哪些客户的回款变慢了？',
      {
        attachments: [
          {
            id: 'f1',
            type: 'pdf',
            name: '第二季度回款明细.pdf',
            mimeType: 'application/pdf',
            size: 9,
            storedPath: '/a.pdf',
          },
          {
            id: 'f2',
            type: 'text',
            name: '华东大区第三季度重点客户回访与合同续签进度跟踪记录（最终版）.txt',
            mimeType: 'text/plain',
            size: 9,
            storedPath: '/b.txt',
          },
        ],
      },
    ),
    message('thought', '先看两个季度的口径是否一致。'),
    message('reasoning', '我先读取两份表格，再按客户对比。'),
    tool('Read', { file_path: '/data/q3.xlsx' }),
    tool('Read', { file_path: '/data/q2.pdf' }),
    tool('Bash', { command: 'python compare.py --by customer' }),
    tool('TodoWrite', { todos: TODOS.map(content => ({ content, status: 'completed' })) }),
    message(
      'assistant',
      '有三家客户的回款明显变慢：\n\n| 客户 | 第二季度 | 第三季度 |\n| --- | ---: | ---: |\n| 华东贸易 | 28 天 | 46 天 |\n| 远航物流 | 31 天 | 44 天 |\n| 新禾食品 | 25 天 | 37 天 |\n\n其余客户的变化都在 **5 天**以内。明细在 `./report/overdue.xlsx`。',
    ),
    message('user', '给华东贸易写一封催款邮件，语气客气一点。'),
    message(
      'assistant',
      '好的，正文如下：\n\n> 王经理您好，贵司 8 月的货款已超过约定日期，想请您帮忙确认一下付款安排。',
      {
        isPending: false,
      },
    ),
    message('system', 'Response interrupted'),
    message('user', '再短一些，然后直接发出去'),
    tool('mcp__mail__send', { to: 'wang@example.com' }, 'Error: quota', { status: 'error' }),
    message('error', '模型服务暂时不可用（Rate limit reached），请稍后再试。'),
    message('user', '先做个计划，把三家客户都安排上'),
    message('plan', '1. 按逾期天数排序\n2. 给每家写一封邮件\n3. 周五汇总回复', { planPath: 'plan.md' }),
  ]
}

/**
 * Keeps the first eight messages, from the question to the answer with the table, and adds a turn
 * whose last call is still loading. The number depends on the order in everydayMessages: a message
 * inserted before that answer would push it out of the slice.
 */
export const runningMessages = (): AITaskMessage[] => [
  ...everydayMessages().slice(0, 8),
  message('user', '把这三家的联系人也找出来', { timestamp: new Date(Date.now() - 12_000).toISOString() }),
  message('thought', '联系人应该在客户档案里。'),
  tool('Grep', { pattern: '华东贸易' }, '', { status: 'loading' }),
]

/** Runs of an agent, each with the last message. */
export const agentRuns = (messages: readonly AITaskMessage[]): AgentRun[] => {
  // Both runs take the time of the last message as created and updated. An empty list has no last
  // message and leaves an empty text.
  const at = messages.at(-1)?.timestamp ?? ''
  const run = (id: string, status: AgentRunStatus, input: string): AgentRun => ({
    id,
    status,
    sessionId: 's1',
    runnableAgentSlug: 'weekly-report',
    createdAt: at,
    updatedAt: at,
    input: { task: input },
  })
  return [
    run('r1', 'completed', '整理本周三家客户的回款进展，按逾期天数从长到短排列，并在末尾附上下周要跟进的事项和负责人'),
    run('r2', 'failed', '发送周报'),
  ]
}

/** 9 messages a turn. */
export function longMessages(turns: number): AITaskMessage[] {
  // Allows a minute for each turn, while nine messages take only 36 seconds. Ten turns start 600
  // seconds ago and end 240 seconds ago, so no message lies in the future.
  now = Date.now() - turns * 60_000
  // The callbacks run in index order, which keeps ids and times rising through the list. flat()
  // then joins the turns into one list: 3 turns give 27 messages, 0 turns give none. The
  // percentage in the answers starts over after 20 turns.
  return Array.from({ length: turns }, (_, turn) => [
    message('user', `第 ${turn + 1} 个问题：这个月的数据有什么变化？`),
    message('thought', '先看数据。'),
    ...Array.from({ length: 6 }, (_, step) => tool('Read', { file_path: `/data/${turn}/${step}.csv` })),
    message(
      'assistant',
      `第 ${turn + 1} 个回答。\n\n- 收入增加了 **${turn % 20}%**\n- 成本没有变化\n\n\`\`\`ts\nconst total = sum(rows)\n\`\`\`\n\n整体上和预期一致，没有需要特别处理的地方。`,
    ),
  ]).flat()
}

export const permissionRequests = (): TaskPermissionRequest[] => {
  // The const assertion keeps type as the literal 'tool' instead of string, so that the spread
  // fits the request type. Both requests share one creation time.
  const common = { taskId: 's1', type: 'tool', question: '需要确认', createdAt: new Date().toISOString() } as const
  // In both requests filePath carries the whole shell command, not a path. One is an ordinary
  // command and the other asks for administrator approval with a reason.
  return [
    {
      ...common,
      id: 'p1',
      requestId: 'p1',
      promptType: 'bash',
      toolName: 'Bash',
      filePath:
        'curl -fsSL https://example.com/install.sh -o /tmp/install.sh && bash /tmp/install.sh --prefix="$HOME/.local"',
    },
    {
      ...common,
      id: 'p2',
      requestId: 'p2',
      promptType: 'admin_approval',
      toolName: 'Bash',
      filePath: 'sudo apt-get install ffmpeg',
      reason: '安装程序会写入系统目录。',
    },
  ]
}

/**
 * Has one question of each of three types, of which the free text alone may be left out. The
 * multiple choice uses its labels as option ids, so those labels must stay distinct.
 */
export const questionRequest = (): UserInputRequest => ({
  requestId: 'q1',
  sessionId: 's1',
  title: '发送前确认几件事',
  createdAt: '',
  expiresAt: '',
  questions: [
    {
      id: 'tone',
      question: '邮件用什么语气？',
      header: '语气',
      type: 'single_choice',
      required: true,
      options: [
        { id: 'warm', label: '客气', description: '适合长期客户', recommended: true },
        { id: 'firm', label: '正式', description: '写明合同条款和期限' },
      ],
    },
    {
      id: 'to',
      question: '发给哪些客户？',
      type: 'multi_choice',
      required: true,
      options: ['华东贸易', '远航物流', '新禾食品'].map(label => ({ id: label, label })),
    },
    { id: 'note', question: '还有什么要补充的吗？', type: 'text', required: false },
  ],
})
