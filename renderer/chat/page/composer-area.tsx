/*
 * Connects the message input to the chat's stores and to the open task. Values flow from the
 * stores into the sender, and its callbacks go back to the draft, sending, partner and connector
 * objects. Once a conversation is under way, a row above the input names what the next message
 * continues and shows the running state with a stop button. A message in preparation counts as
 * running throughout, so it can be stopped before the task itself reports a status.
 */
import { CornerUpLeft } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import { isArtifactAvailable } from '../../conversation/artifacts/artifact-view'
import { WAITS_FOR_USER } from '../../conversation/model/process-label'
import { useAITaskStore } from '../../conversation/store/task-store'
import { usePageState } from '../../shell/stores/page-store'
import { Button, cn } from '../../ui'
import { ChatSender } from '../composer/chat-sender'
import { focusComposer } from '../composer/focus-composer'
import { getRunBarLabel } from '../runs/run-bar-label'
import { StickyRunBar } from '../runs/sticky-run-bar'
import { splitTaskTitle } from '../runs/task-entries'
import { getLastUserQuestionText, toShortLine } from './model/conversation-labels'
import { timelineOf } from './model/timeline'
import type { PartnerChat } from './state/partner-chat'

/** Promises only what there is. A conversation that has not begun has no files of its own yet. */
const welcomePlaceholder = (hasSkills: boolean, hasMaterials: boolean) =>
  `${['输入任务', hasSkills && '/ 调用技能', hasMaterials && '@ 引用素材'].filter(Boolean).join('，')}...`

/** The one composer of the page, with what stands above it. A draft survives the way from greeting to conversation. */
export function ComposerArea({ chat, isNew }: { chat: PartnerChat; isNew: boolean }) {
  // Undefined while no task is open. The focus effect below depends on this id alone, so it runs
  // on mount and when another task opens, but not when the status or messages of the same task
  // change.
  const openId = useAITaskStore(({ currentTask }) => currentTask?.id)
  const hasSidebar = usePageState(chat.previews, state => state.isSidebarOpen)
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever opens a conversation wants to write in it.
  useEffect(focusComposer, [openId])
  return (
    <div
      className={cn(
        'mx-auto w-full max-w-202 shrink-0 px-6 pb-4 transition-[padding]',
        isNew && 'pt-6',
        // The bar of running apps lies over the sidebar. Without one, it would cover the send button of a narrow window,
        // and goes above this.
        !hasSidebar && '@max-[82rem]:[anchor-name:--composer]',
      )}
    >
      {!isNew && (
        <div className="mb-1.5 flex h-7 items-center justify-between gap-6 pl-1">
          <ContextLine chat={chat} />
          <RunBar chat={chat} />
        </div>
      )}
      <Composer chat={chat} isNew={isNew} />
    </div>
  )
}

/**
 * Visible while a message is prepared or the task runs. The label is chosen in that order of
 * weight: preparation first, then a question to the user, then what the timeline says. A running
 * task that asks for a permission therefore shows the waiting text, not its current step.
 */
function RunBar({ chat }: { chat: PartnerChat }) {
  const { runs, agents, sending } = chat
  const isPreparing = useAITaskStore(({ preparing }) => preparing !== null)
  const isRunning = useAITaskStore(({ currentTask }) => currentTask?.status === 'running')
  // The timeline is built and used up inside the selector, and just the label leaves it. Returning
  // the timeline would draw the bar again for message changes that don't alter its text.
  const label = useAITaskStore(({ currentTask }) =>
    getRunBarLabel(timelineOf(currentTask?.messages, runs.state.agentRuns, agents.state.agents)),
  )
  // Either kind of request blocks the run until the user answers, so both lead to the same label.
  const isAsked = useAITaskStore(state => Boolean(state.permissionRequest || state.userInputRequest))
  return (
    <StickyRunBar
      visible={isPreparing || isRunning}
      label={isPreparing ? '正在准备…' : isAsked ? WAITS_FOR_USER : label}
      onStop={() => {
        // Not awaited, so the focus returns to the composer at once and not after the interruption
        // has finished.
        void sending.interrupt()
        focusComposer()
      }}
    />
  )
}

/** Says what the next message goes on with. */
function ContextLine({ chat }: { chat: PartnerChat }) {
  // The text falls back step by step: the last question with words in it, then the words of the
  // task title, then a fixed label. With a task open it is therefore never empty; it is empty only
  // without one.
  const { runs, agents, skills } = chat
  const skillNames = usePageState(skills, state => state.skillNameBySlug)
  // Returns a plain string, so the line is drawn again only when its wording changes, though the
  // selector goes through the messages each time.
  const text = useAITaskStore(({ currentTask }) => {
    if (!currentTask) return ''
    const items = timelineOf(currentTask.messages, runs.state.agentRuns, agents.state.agents)
    const question = getLastUserQuestionText(items, skillNames)
    return question || toShortLine(splitTaskTitle(currentTask, skillNames)[1], skillNames) || '新任务'
  })
  // Hidden but kept in the layout when there is no text. Taking the paragraph out would let the
  // run bar slide from the right end of the row to the left.
  return (
    <p className={cn('flex min-w-0 items-center gap-1.5 text-muted-foreground text-xs', !text && 'invisible')}>
      <CornerUpLeft className="size-3.5 shrink-0" />
      <span className="truncate">续写「{text}」</span>
      <span aria-hidden>·</span>
      <Button variant="link" className="text-xs" onClick={chat.newConversation}>
        开始新任务
      </Button>
    </p>
  )
}

/**
 * Holds no state of its own: text and cards live in the draft store, so they outlast this
 * component. Several props call hooks right inside the JSX, so no early return or condition may
 * come before or around them, or the order of hooks would change between renders.
 */
function Composer({ chat, isNew }: { chat: PartnerChat; isNew: boolean }) {
  const { draft, sending, partner, agents, skills, connectors, materials, deliveries } = chat
  const kept = usePageState(materials, state => state.artifacts)
  const delivered = usePageState(deliveries, state => state.artifacts)
  // What can be referred to: kept materials first, then those deliveries that are still available.
  // The kept ones aren't filtered here, and an artifact in both lists appears twice. The memo
  // keeps the same array until one of the lists changes.
  const references = useMemo(() => [...kept, ...delivered.filter(isArtifactAvailable)], [kept, delivered])
  // Also decides the greeting's placeholder. With skills but no kept materials it reads "输入任务，/
  // 调用技能..."; delivered artifacts don't count for the "@" part.
  const offeredSkills = usePageState(skills, state => state.skills)
  // Status and session id are selected one by one, since a selector that built an object of both
  // would return a new one on each call and never compare as equal.
  const status = useAITaskStore(({ currentTask }) => currentTask?.status)
  const sessionId = useAITaskStore(({ currentTask }) => currentTask?.sessionId)
  // Overrules the task's own status further down. If a completed task gets a follow-up that is
  // still being prepared, the sender is told "running" together with the existing session id. With
  // neither a status nor a preparation it is told of no task.
  const isPreparing = useAITaskStore(({ preparing }) => preparing !== null)
  const isAsked = useAITaskStore(state => Boolean(state.permissionRequest || state.userInputRequest))
  return (
    <ChatSender
      value={usePageState(draft, state => state.text)}
      onChange={text => draft.write(text)}
      cards={usePageState(draft, state => state.cards)}
      onAddCards={cards => draft.addCards(cards)}
      onRemoveCard={card => draft.removeCard(card)}
      onSubmit={(...message) => sending.handleSubmit(...message)}
      onCancel={() => void sending.interrupt()}
      isAsked={isAsked}
      // A message can be stopped from its first moment on.
      currentTask={isPreparing ? { status: 'running', sessionId } : status && { status, sessionId }}
      placeholder={isNew ? welcomePlaceholder(offeredSkills.length > 0, kept.length > 0) : undefined}
      selectedModelLabel={usePageState(partner, state => state.selectedModel)}
      availableModels={usePageState(partner, state => state.availableModels)}
      onModelChange={model => partner.selectModel(model)}
      filePermissionMode={usePageState(partner, state => state.filePermissionMode)}
      onFilePermissionModeChange={mode => void partner.handleFilePermissionModeChange(mode)}
      localKnowledgeFirst={usePageState(partner, state => state.localKnowledgeFirst)}
      onLocalKnowledgeFirstChange={enabled => partner.setLocalKnowledgeFirst(enabled)}
      sessionArtifacts={references}
      digitalHumanSkills={offeredSkills}
      workspaceApps={usePageState(partner, state => state.context?.apps)}
      runnableAgents={usePageState(agents, state => state.agents)}
      connectors={usePageState(connectors, state => state.sources)}
      cliConnectors={usePageState(connectors, state => state.cliConnectors)}
      enabledConnectorSlugs={usePageState(connectors, state => state.enabledSourceSlugs)}
      busyCliConnectorIds={usePageState(connectors, state => state.busyConnectorIds)}
      onAuthorizeConnector={source => connectors.openAuthorization(source)}
      onManageConnectors={() => connectors.setCatalogOpen(true)}
      onAuthorizeCliConnector={id => void connectors.authorizeCliConnector(id)}
      onToggleCliConnector={(id, enabled) => void connectors.setCliConnectorEnabled(id, enabled)}
    />
  )
}
