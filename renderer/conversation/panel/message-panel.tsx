/*
 * Shows a conversation as a scrolling column of turns, with cards for open requests below them, or
 * an empty state when there is nothing to show. Timeline items are grouped into turns, of which
 * only those from `first` on are mounted. Scrolling and growth go through `useFollowScroll`, which
 * calls `showEarlier` to mount older turns. Both scroll hooks share one ref and so act on the same
 * element.
 */
import { ChevronDown } from 'lucide-react'
import { useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { UserInputRequest, UserInputResponse } from '../../../common/sessions/session-requests'
import { PlatformProvider } from '../../rich-content/platform'
import type { TaskPermissionRequest } from '../../shell/bridge/task-records'
import { cn, EmptyState, IconButton, ScrollArea } from '../../ui'
import type { ArtifactHandler } from '../artifacts/artifact-menu'
import type { ArtifactPlacement, ArtifactView } from '../artifacts/artifact-view'
import { SessionArtifactPreviewOverlay } from '../artifacts/preview-overlay'
import { PermissionCard } from '../cards/permission-card'
import { UserInputRequestCard } from '../cards/question-card'
import { getRuntimePreviewState } from '../model/process-label'
import type { ConversationTimelineView } from '../model/timeline-types'
import { buildConversationTurns } from '../model/turns'
import type { ArtifactActions } from './artifact-actions'
import { ConversationTurn } from './conversation-turn'
import { useFollowScroll } from './follow-scroll'
import { useLoadingSeconds } from './loading-seconds'
import { useMountedTurns } from './mounted-turns'
import { createConversationPlatformActions } from './platform-actions'
import { useSteadyHandler } from './steady-handler'
import { getArtifactsForTurn, groupArtifacts, keepArtifactLists } from './turn-artifacts'
import { getLatestActionablePlanId } from './turn-inputs'
import { LoadingThinkingIndicator } from './waiting-indicator'

/**
 * A request alone shows nothing: the permission card needs both of its handlers, the question card
 * its one.
 */
export interface ConversationMessagePanelProps {
  /**
   * The id of the first item stands for the conversation. When it changes, the scroll place, the
   * mounted range and an open preview are dropped.
   */
  items: readonly ConversationTimelineView[]
  /** A run is in progress. */
  isLoading: boolean
  /** What the last message waits for before it is sent. */
  preparation?: string
  /** The conversation rests. */
  isTerminal: boolean
  /** It rests because the user stopped it. */
  isInterrupted: boolean
  /** The partner's folder, in which relative paths of answers begin. */
  workspacePath?: string
  permissionRequest?: TaskPermissionRequest | null
  userInputRequest?: UserInputRequest | null
  // The answers to requests and plans may be promises; one that rejects lets the user try again.
  onPermissionApprove?: (request: TaskPermissionRequest, answer: { alwaysAllow: boolean }) => unknown
  onPermissionReject?: (request: TaskPermissionRequest) => unknown
  onUserInputRespond?: (request: UserInputRequest, response: UserInputResponse) => unknown
  onAcceptPlan?: (plan: ConversationTimelineView) => unknown
  /**
   * While this equals the id of the latest actionable plan, no turn offers to accept it.
   */
  acceptedPlanId?: string | null
  /** The delivered files, each with the step that presented it. */
  conversationArtifactPlacements?: readonly ArtifactPlacement[]
  /** Without it the panel shows a clicked file by itself. */
  onArtifactPreview?: (artifact: ArtifactView) => void
  onArtifactAddToDialog?: ArtifactHandler
  onArtifactAddToKnowledgeBase?: ArtifactHandler
  /** With it, files that messages refer to can be found in their folder. */
  sessionId?: string
  onAgentRunClick?: (runId: string) => void
  skillNameBySlug?: ReadonlyMap<string, string>
  className?: string
}

/** The open conversation, with what it asks of the user at its end. */
export function ConversationMessagePanel({ workspacePath, className, ...props }: ConversationMessagePanelProps) {
  const actions = useMemo(() => createConversationPlatformActions(workspacePath), [workspacePath])
  const { items, isLoading } = props
  // An empty list that is loading still mounts the conversation, so that the waiting line shows.
  // The first item then changes the key and mounts it afresh.
  return (
    <PlatformProvider actions={actions}>
      <div className={cn('relative flex h-full min-h-0 flex-col', className)}>
        {items.length === 0 && !isLoading ? (
          <EmptyState
            className="flex-1"
            title="还没有对话内容"
            description="请选择历史对话，或在下方输入开始新任务。"
          />
        ) : (
          // Another conversation begins at its end, whatever was read in this one.
          <Conversation key={items[0]?.id} {...props} />
        )}
      </div>
    </PlatformProvider>
  )
}

/**
 * An array written as the default in the parameter list would be new at each render, and the memo
 * around `groupArtifacts` would never hold.
 */
const NO_PLACEMENTS: readonly ArtifactPlacement[] = []

/**
 * Holds the state that belongs to one conversation. Its hooks read some arguments only at mount,
 * such as the turn count for the first mounted turn, so they rely on the key to start again for
 * another conversation.
 */
function Conversation({
  items,
  isLoading,
  preparation,
  isTerminal,
  isInterrupted,
  permissionRequest,
  userInputRequest,
  onPermissionApprove,
  onPermissionReject,
  onUserInputRespond,
  onAcceptPlan,
  acceptedPlanId,
  conversationArtifactPlacements = NO_PLACEMENTS,
  onArtifactPreview,
  onArtifactAddToDialog,
  onArtifactAddToKnowledgeBase,
  sessionId,
  onAgentRunClick,
  skillNameBySlug,
}: Omit<ConversationMessagePanelProps, 'workspacePath' | 'className'>) {
  // The seconds counter renders this component once a second while loading; the memo spares the
  // grouping on those renders.
  const turns = useMemo(
    () => buildConversationTurns(items, { isTerminal, isInterrupted }),
    [items, isTerminal, isInterrupted],
  )
  // Works on the items because what follows a plan decides whether it can still be accepted: a
  // later answer or user message rules it out.
  const planId = useMemo(() => getLatestActionablePlanId(items), [items])
  // Grouped once for the whole conversation; each turn then picks its own files out of the groups.
  const artifacts = useMemo(() => groupArtifacts(conversationArtifactPlacements), [conversationArtifactPlacements])
  // Passed as an initializer, so that one `keepList` serves the component as long as it is
  // mounted. Called in the body, `keepArtifactLists` would make a new one at each render.
  const [keepList] = useState(keepArtifactLists)
  const [previewed, setPreviewed] = useState<ArtifactView>()
  const acceptPlan = useSteadyHandler(onAcceptPlan)
  const openAgentRun = useSteadyHandler(onAgentRunClick)
  // Without a handler from outside the click sets `previewed`, which opens the overlay below. With
  // one, `previewed` stays undefined.
  const openArtifact = useSteadyHandler(onArtifactPreview ?? setPreviewed)
  const addToDialog = useSteadyHandler(onArtifactAddToDialog)
  const addToKnowledgeBase = useSteadyHandler(onArtifactAddToKnowledgeBase)
  const artifactActions = useMemo<ArtifactActions>(
    () => ({ sessionId, onArtifactAddToDialog: addToDialog, onArtifactAddToKnowledgeBase: addToKnowledgeBase }),
    [sessionId, addToDialog, addToKnowledgeBase],
  )
  // The time of the question counts only at mount: opened 12 seconds into an answer, the counter
  // starts at 12. When loading begins later, it starts at 0.
  const elapsedSeconds = useLoadingSeconds(isLoading, turns.at(-1)?.user?.time)

  const scroller = useRef<HTMLElement>(null)
  // With 35 turns `first` begins at 25. Each call of `showEarlier` lowers it by 10, if the reader
  // is within two screen heights of the top.
  const { first, showEarlier, showNewest } = useMountedTurns(turns.length, scroller)
  // A change of size calls `showEarlier` as well as scrolling does. So when the mounted turns are
  // short, more are added until over two screen heights lie above the reader or no turn is left.
  const { column, isAway, jumpToBottom, readerEvents } = useFollowScroll(scroller, showEarlier)
  // `showNewest` lets go of turns mounted while reading up: with 35 turns, `first` goes from 5 to
  // 25. The column shrinks after the next render, and the pin set by `jumpToBottom` is what brings
  // the end back into sight then.
  const showEnd = useSteadyHandler(() => {
    showNewest()
    jumpToBottom()
  })
  // Who has scrolled up and writes wants to see what becomes of it.
  const saidLast = turns.findLast(turn => turn.user)?.user?.id
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new message of the user is the occasion.
  useLayoutEffect(showEnd, [saidLast])
  // The chain ends in the request, so this is the request itself when both handlers exist, and
  // falsy otherwise.
  const permission = onPermissionApprove && onPermissionReject && permissionRequest
  const question = onUserInputRespond && userInputRequest
  // Marks the button to the bottom whenever a card waits, but the last turn only while it loads.
  const isAsked = Boolean(permission || question)

  // The cards lie inside the observed column, so a new one changes its size and a pinned reader is
  // taken down to it. The button lies outside the scroller and so doesn't move with the text.
  return (
    <>
      <ScrollArea ref={scroller} label="对话内容" className="relative flex-1" {...readerEvents}>
        <div ref={column} className="mx-auto flex w-full max-w-202 flex-col gap-6 px-6 py-6">
          {turns.slice(first).map((turn, index) => {
            // `index` counts from the first mounted turn. With 35 turns and `first` at 25, index 9
            // gives 34, the last one.
            const isActiveTurn = first + index === turns.length - 1
            // Seconds, preparation and requests concern the last turn alone. Older turns get
            // constants for them, so the ticking counter doesn't change those props.
            const isRunning = isActiveTurn && isLoading
            // A plan can be accepted only in the last turn and once nothing loads. Without a plan
            // `planId` is undefined, so the turn gets undefined whichever way this goes.
            const canAccept = isActiveTurn && !isLoading && planId !== acceptedPlanId
            // The id as key keeps a turn's state when earlier turns are mounted above it; the
            // index would shift by ten.
            return (
              <ConversationTurn
                key={turn.id}
                turn={turn}
                isActiveTurn={isActiveTurn}
                isLoading={isRunning}
                isAsked={isRunning && isAsked}
                preparation={isRunning ? preparation : undefined}
                elapsedSeconds={isRunning ? elapsedSeconds : 0}
                actionablePlanId={canAccept ? planId : undefined}
                onAcceptPlan={acceptPlan}
                artifacts={keepList(turn.id, getArtifactsForTurn(turn, artifacts))}
                onArtifactClick={openArtifact}
                artifactActions={artifactActions}
                onAgentRunClick={openAgentRun}
                skillNameBySlug={skillNameBySlug}
              />
            )
          })}
          {turns.length === 0 && <Waiting elapsedSeconds={elapsedSeconds} />}
          {permission && (
            <PermissionCard request={permission} onApprove={onPermissionApprove} onReject={onPermissionReject} />
          )}
          {question && <UserInputRequestCard request={question} onRespond={onUserInputRespond} />}
        </div>
      </ScrollArea>
      <SessionArtifactPreviewOverlay artifact={previewed} onClose={() => setPreviewed(undefined)} />
      {isAway && <ScrollToBottom isAsked={isAsked} onClick={showEnd} />}
    </>
  )
}

/**
 * Stands in while there is no turn to carry the indicator. Nothing has been answered then, so it
 * can state outright that there is no assistant content.
 */
function Waiting({ elapsedSeconds }: { elapsedSeconds: number }) {
  const { words, seconds } = getRuntimePreviewState({ hasAssistantContent: false, elapsedSeconds, isLoading: true })
  return <LoadingThinkingIndicator label={words} seconds={seconds} />
}

/** `isAsked` marks that something down there waits for an answer. */
const ScrollToBottom = ({ isAsked, onClick }: { isAsked: boolean; onClick: () => void }) => (
  <div className="pointer-events-none absolute inset-x-0 bottom-0 flex h-21 items-end justify-center bg-linear-to-t from-background to-transparent pb-3">
    <span className="pointer-events-auto relative">
      <IconButton
        variant="plain"
        size="md"
        label="滚动到底部"
        icon={<ChevronDown />}
        className="rounded-full shadow-layer"
        onClick={onClick}
      />
      {isAsked && (
        <span
          role="status"
          className="absolute -top-0.5 -right-0.5 size-2.5 rounded-full border-2 border-background bg-warning"
        >
          <span className="sr-only">有问题等待你的回答</span>
        </span>
      )}
    </span>
  </div>
)
