/*
 * Shows the message panel with a choice of sample conversations, and below it the header, waiting
 * indicator, avatars and model icons. The chosen task is put into a task store, and the panel
 * renders whatever task that store holds. A long answer can be played into the same store as a
 * series of session events, so it takes the path from event to update to state. Permission
 * requests and questions are kept apart from the store, in the panel's own state.
 */
import { useMemo, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { AgentAvatar } from '../../conversation/cards/agent-avatar'
import { MODEL_ICON_DEFINITIONS } from '../../conversation/cards/model-icon'
import { isInterruptedTaskStatus, isTerminalTaskStatus } from '../../conversation/model/task-status'
import { buildConversationTimelineViews } from '../../conversation/model/timeline'
import { ConversationHeader } from '../../conversation/panel/conversation-header'
import { ConversationMessagePanel } from '../../conversation/panel/message-panel'
import { LoadingThinkingIndicator } from '../../conversation/panel/waiting-indicator'
import { emptyTask, openTaskStore } from '../../conversation/testing/replay'
import {
  agentRuns,
  everydayMessages,
  longMessages,
  permissionRequests,
  questionRequest,
  runningMessages,
} from '../../conversation/testing/samples'
import { mapDrellisEvent } from '../../shell/bridge/map-session-event'
import type { AITask } from '../../shell/bridge/task-records'
import { appToast } from '../../shell/feedback/toast'
import { Button, Tabs } from '../../ui'
import chinese from './answers/chinese.md'
import { SAMPLE_ARTIFACTS } from './artifact-samples'
import { Group, Line, LONG_NAME } from './specimen'

/**
 * Each task is a function, so that choosing a tab builds a new one and the 1,000 rounds are not
 * made until asked for. Running and asking build the same task; the panel tells them apart by
 * name.
 */
const CONVERSATIONS = {
  everyday: { label: '日常', task: () => emptyTask('s1', { messages: everydayMessages() }) },
  running: { label: '进行中', task: () => emptyTask('s1', { messages: runningMessages(), status: 'running' }) },
  asking: { label: '请求', task: () => emptyTask('s1', { messages: runningMessages(), status: 'running' }) },
  waiting: { label: '等待', task: () => emptyTask('s1', { status: 'running' }) },
  empty: { label: '空', task: () => emptyTask() },
  long: { label: '1,000 轮', task: () => emptyTask('s1', { messages: longMessages(1000) }) },
}
type ConversationName = keyof typeof CONVERSATIONS
/**
 * Object.keys is typed as string[], hence the cast back to the known names.
 */
const TABS = (Object.keys(CONVERSATIONS) as ConversationName[]).map(value => ({
  value,
  label: CONVERSATIONS[value].label,
}))

/**
 * Repeats the text until it is long enough, then cuts it to exactly 60,000 characters. A text of
 * 25,000 would give ceil(2.4) = 3 copies, or 75,000, before the cut. The file must not be empty,
 * since the division would then give an infinite count and repeat would throw.
 */
const ANSWER = chinese.repeat(Math.ceil(60_000 / chinese.length)).slice(0, 60_000)
/**
 * 60,000 characters in 6,000 ms is 10 per millisecond, or about 100 for each 10 ms tick.
 */
const ANSWER_MS = 6_000

/** Writes the answer at the speed of a fast model, through the store of the chat page. */
function writeAnswer(store: ReturnType<typeof openTaskStore>) {
  const { handleTaskUpdate } = store.getState()
  const sessionId = 's1'
  // An event for which the mapper returns nothing is dropped rather than passed to the store.
  const tell = (event: Parameters<typeof mapDrellisEvent>[0]) => {
    const update = mapDrellisEvent(event)
    if (update) handleTaskUpdate(update)
  }
  // The time makes the id differ between runs. The deltas and the completed text share it, while
  // the question gets a prefixed one.
  const turnId = `answer-${Date.now()}`
  const message = { id: `question-${turnId}`, role: 'user' as const, content: '写一篇长文', timestamp: Date.now() }
  tell({ type: 'user_message', sessionId, status: 'accepted', message })
  const start = performance.now()
  let written = 0
  const timer = setInterval(() => {
    // The end follows the elapsed time, not the number of ticks, so a delayed timer catches up
    // with a larger delta. At 1,500 ms it is 15,000; at 7,000 ms it would be 70,000 and is held to
    // 60,000.
    const end = Math.min(ANSWER.length, Math.ceil((ANSWER.length * (performance.now() - start)) / ANSWER_MS))
    tell({ type: 'text_delta', sessionId, turnId, delta: ANSWER.slice(written, end) })
    // The next delta starts here, so the pieces join without gap or overlap.
    written = end
    if (end < ANSWER.length) return
    // Reached once the whole answer is out. The timer stops first, then the full text is sent, and
    // the turn is completed last.
    clearInterval(timer)
    const fields = { text: ANSWER, lane: 'response' as const, messageId: turnId, timestamp: Date.now() }
    tell({ type: 'text_complete', sessionId, turnId, ...fields })
    tell({ type: 'complete', sessionId })
  }, 10)
}

export function Conversation() {
  const [name, setName] = useState<ConversationName>('everyday')
  // The store is created once for this component and filled before the first read, so the first
  // render already has a task.
  const [store] = useState(() => {
    const opened = openTaskStore()
    opened.setState({ currentTask: CONVERSATIONS.everyday.task() })
    return opened
  })
  const task = useStore(store, ({ currentTask }) => currentTask)
  // Sets the name and the task together, because the panel decides from the name which extras go
  // with the messages.
  const open = (next: ConversationName, opened: AITask) => {
    setName(next)
    store.setState({ currentTask: opened })
  }
  return (
    <Group id="conversation" title="对话">
      <Line title="ConversationMessagePanel">
        <Tabs
          label="对话"
          look="segments"
          items={TABS}
          value={name}
          onValueChange={next => open(next, CONVERSATIONS[next].task())}
        />
        <Button disabled={!task || task.status === 'running'} onClick={() => writeAnswer(store)}>
          写出长回答
        </Button>
        <div className="h-180 w-full overflow-hidden rounded-lg border">
          {task && <Panel task={task} name={name} />}
        </div>
      </Line>
      <Line title="ConversationHeader">
        <div className="w-full max-w-120">
          <ConversationHeader
            header={{
              agentName: LONG_NAME,
              tokenUsage: { inputTokens: 1000, outputTokens: 0, totalTokens: 1000, contextWindow: 8000 },
            }}
          />
        </div>
      </Line>
      <Line title="LoadingThinkingIndicator">
        <LoadingThinkingIndicator label="连接模型" seconds={3} />
      </Line>
      <Line title="AgentAvatar">
        {['周报助手', 'Research', '合同审查', 'translate', '', 'écrire'].map(agent => (
          <AgentAvatar key={agent} name={agent} size={32} />
        ))}
      </Line>
      <Line title="getModelIcon">
        {MODEL_ICON_DEFINITIONS.map(({ key, src, name: family }) => (
          <span key={key} className="flex items-center gap-1.5 text-xs">
            <img src={src} alt="" className="size-4" />
            {family}
          </span>
        ))}
      </Line>
    </Group>
  )
}

function Panel({ task, name }: { task: AITask; name: ConversationName }) {
  const isAsking = name === 'asking'
  // Memoized for the empty case too: a new [] on each render would count as changed runs and
  // rebuild the timeline below, which is costly for the long conversation.
  const runs = useMemo(() => (name === 'everyday' ? agentRuns(task.messages) : []), [name, task.messages])
  const items = useMemo(() => buildConversationTimelineViews(task.messages, runs), [task.messages, runs])
  // The artifacts are placed at the last tool message. Without one this is undefined and nothing
  // is placed.
  const delivered = name === 'everyday' ? task.messages.findLast(({ type }) => type === 'tool')?.id : undefined
  const placements = useMemo(
    () => (delivered ? SAMPLE_ARTIFACTS.slice(0, 3).map(artifact => ({ artifact, turnId: delivered })) : []),
    [delivered],
  )
  // Used as a queue: the panel shows the first request, and an answer removes it. When the queue
  // is empty, the panel gets undefined.
  const [permissions, setPermissions] = useState(permissionRequests)
  const [question, setQuestion] = useState(questionRequest)
  const [acceptedPlanId, setAcceptedPlanId] = useState<string>()
  // Counts attempts at answering, for permissions and questions together. A ref keeps the count
  // across renders without causing one.
  const refusals = useRef(0)
  // The first attempt rejects before apply runs, so the request stays and can be answered again.
  // From the second attempt on, the change is applied.
  const answer = async (apply: () => void) => {
    refusals.current += 1
    if (refusals.current === 1) throw new Error('第一次回答会失败')
    apply()
  }
  const answerPermission = () => answer(() => setPermissions(permissions.slice(1)))
  return (
    <ConversationMessagePanel
      items={items}
      isLoading={task.status === 'running'}
      isTerminal={isTerminalTaskStatus(task.status)}
      isInterrupted={isInterruptedTaskStatus(task.status)}
      permissionRequest={isAsking ? permissions[0] : undefined}
      userInputRequest={isAsking ? question : undefined}
      onPermissionApprove={answerPermission}
      onPermissionReject={answerPermission}
      onUserInputRespond={(_, response) =>
        answer(() => {
          appToast.info(JSON.stringify(response))
          // A new requestId makes this a different request from the one just answered, so a
          // question is there to be tried again.
          setQuestion({ ...questionRequest(), requestId: `q${Date.now()}` })
        })
      }
      conversationArtifactPlacements={placements}
      onArtifactAddToDialog={({ title }) => appToast.info(`引用 ${title}`)}
      onAgentRunClick={runId => appToast.info(`运行 ${runId}`)}
      acceptedPlanId={acceptedPlanId}
      onAcceptPlan={({ id }) => setAcceptedPlanId(id)}
    />
  )
}
