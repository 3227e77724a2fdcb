/*
 * Feeds one `TurnCard` a hand-written turn that mixes many states at once, below a separate
 * playback. `step` fills in the common fields of each activity, and `ACTIVITIES` lists them in the
 * order of their timestamps. The turn is still streaming and incomplete although its response has
 * ended and is a plan, so running steps and the plan's actions are supplied together. Handlers
 * only show a toast, which tells which of them was called.
 */
import { TurnCard } from '../../conversation/turn-card/turn-card'
import type { TurnActivity } from '../../conversation/turn-card/types'
import { appToast } from '../../shell/feedback/toast'
import { Playback } from './playback'
import { Group, Line } from './specimen'

/**
 * `fields` is spread last and so wins over the defaults. The id must be a numeric text, because it
 * also becomes the timestamp: `step('5', …)` gets 5, which keeps the steps in order.
 */
const step = (id: string, fields: Partial<TurnActivity>): TurnActivity => ({
  id,
  type: 'tool',
  status: 'completed',
  depth: 0,
  timestamp: Number(id),
  ...fields,
})

/**
 * The steps vary in type, status and tool. Step 3 has a Windows path with a line offset and step 4
 * a POSIX path below the `sessionFolderPath` given to the card. Step 4's edit keeps `a` and `c`
 * and puts two lines, `x` and `y`, in place of `b`. Step 7 has run for 75 seconds, which is more
 * than a minute.
 */
const ACTIVITIES: TurnActivity[] = [
  step('1', { type: 'thinking', content: '先看订单表，再决定改哪里。', redacted: true }),
  step('2', { type: 'intermediate', content: '我先**看一下**订单表。' }),
  step('3', { toolName: 'Read', toolInput: { file_path: 'C:\\work\\sessions\\s1\\orders.ts', offset: 10 } }),
  step('4', {
    toolName: 'Edit',
    toolInput: { file_path: '/work/sessions/s1/src/orders.ts', old_string: 'a\nb\nc', new_string: 'a\nx\ny\nc' },
  }),
  step('5', { toolName: 'Bash', status: 'error', error: '命令以 1 结束', toolInput: { command: 'npm test' } }),
  step('6', {
    toolName: 'mcp__session__call_llm',
    toolInput: { model: 'small' },
    toolDisplayMeta: { displayName: '会话', category: 'source' },
  }),
  step('7', { toolName: 'Bash', status: 'backgrounded', shellId: 's1', elapsedSeconds: 75 }),
  step('8', { type: 'status', content: '对话已压缩' }),
  step('9', { toolName: 'Grep', status: 'running', toolInput: { pattern: 'total', path: 'src' } }),
]

/**
 * Returns the handler instead of showing the toast, so calling `say` while rendering has no effect
 * until the card calls the result. Handlers that need the card's argument are written inline.
 */
const say = (text: string) => () => appToast.info(text)

/** Turns of an agent, also with what the chat page gives no handler for. */
export const TurnCards = () => (
  <Group id="turn-card" title="回合">
    <Line title="回放">
      <Playback />
    </Line>
    <Line title="TurnCard">
      <div className="w-full max-w-190">
        <TurnCard
          turnId="all"
          activities={ACTIVITIES}
          intent="修正订单合计"
          isStreaming
          isComplete={false}
          defaultExpanded
          expandedActivityGroups={new Set(['collection-3'])}
          sessionFolderPath="/work/sessions/s1"
          response={{
            text: '合计已经改好，**测试还没有通过**。',
            isStreaming: false,
            isPlan: true,
            messageId: 'answer',
            timestamp: Date.now(),
          }}
          todos={[
            { content: '读取订单表', status: 'completed' },
            { content: '修正合计', activeForm: '正在修正合计', status: 'in_progress' },
            { content: '运行测试', status: 'pending' },
            { content: '更新说明', status: 'interrupted' },
          ]}
          isLastResponse
          onAcceptPlan={say('接受')}
          onAcceptPlanWithCompact={say('接受并压缩')}
          onOpenActivityDetails={({ id }) => appToast.info(`步骤 ${id}`)}
          onOpenDetails={say('回合详情')}
          onOpenMultiFileDiff={say('文件变更')}
          hasEditOrWriteActivities
          onPopOut={say('Markdown')}
          onBranch={id => appToast.info(`从 ${id} 分支`)}
        />
      </div>
    </Line>
  </Group>
)
