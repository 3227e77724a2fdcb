import { memo, useMemo, useRef } from 'react'
import { usePlatform } from '../../rich-content/platform'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { SessionArtifactStrip } from '../artifacts/artifact-strip'
import type { ArtifactView } from '../artifacts/artifact-view'
import { getRuntimePreviewState } from '../model/process-label'
import type { ConversationTimelineView, ConversationTurnView } from '../model/timeline-types'
import { usePlacedAnswer } from '../turn-card/stream-display'
import { TurnCard } from '../turn-card/turn-card'
import { AgentRunTracker } from './agent-run-tracker'
import type { ArtifactActions } from './artifact-actions'
import { buildTurnCardActivities, getPrimaryResponseItem, toTurnCardResponse } from './turn-inputs'
import { UserMessage } from './user-message'

/**
 * The component is memoised and compares these props by identity, so an array, map or callback
 * that is made anew on each draw of the parent makes the turn draw again too.
 */
export interface ConversationTurnProps {
  turn: ConversationTurnView
  /** Whether it is the last one. */
  isActiveTurn: boolean
  /** Whether this turn goes on. */
  isLoading: boolean
  /** It waits for the user's answer. */
  isAsked: boolean
  /** What its message still waits for. */
  preparation?: string
  elapsedSeconds: number
  /** The plan of this turn that can be accepted now. */
  actionablePlanId?: string
  /** A promise that rejects tells why the plan could not be accepted. */
  onAcceptPlan?: (plan: ConversationTimelineView) => unknown
  /** The files that the turn has delivered. */
  artifacts: readonly ArtifactView[]
  onArtifactClick: (artifact: ArtifactView) => void
  artifactActions?: ArtifactActions
  onAgentRunClick?: (runId: string) => void
  skillNameBySlug?: ReadonlyMap<string, string>
}

/** What the user said, and below it what the partner made of it. */
export const ConversationTurn = memo(function ConversationTurn({
  turn,
  isActiveTurn,
  isLoading,
  isAsked,
  preparation,
  elapsedSeconds,
  actionablePlanId,
  onAcceptPlan,
  artifacts,
  onArtifactClick,
  artifactActions,
  onAgentRunClick,
  skillNameBySlug,
}: ConversationTurnProps) {
  const placed = usePlacedAnswer(turn)
  // Derived again only when the placed turn is another object; a change of elapsedSeconds alone
  // leaves these lists the same.
  const { activities, response, errors, runs } = useMemo(() => toCardInputs(placed), [placed])
  const { onOpenFile, onOpenUrl } = usePlatform()
  const plan = getPrimaryResponseItem(placed)
  // Only the turn's primary response item can be accepted, and only while its id is the actionable
  // one. With neither a plan nor an id the comparison is true, but the plan handed on is still
  // undefined.
  const acceptPlan = useAcceptPlan(onAcceptPlan, plan?.id === actionablePlanId ? plan : undefined)
  const { words, seconds } = getRuntimePreviewState({
    items: placed.activities,
    hasAssistantContent: placed.liveAnswer !== undefined,
    elapsedSeconds,
    isLoading,
    isAsked,
    preparation,
  })
  // With no files and no runs this is false, which React draws as nothing.
  const trailingContent = useMemo(
    () =>
      artifacts.length + runs.length > 0 && (
        <div className="flex flex-col gap-1.5">
          {artifacts.length > 0 && (
            <SessionArtifactStrip
              artifacts={artifacts}
              onArtifactClick={onArtifactClick}
              onArtifactAddToDialog={artifactActions?.onArtifactAddToDialog}
              onArtifactAddToKnowledgeBase={artifactActions?.onArtifactAddToKnowledgeBase}
            />
          )}
          {runs.map(
            ({ id, agentRun, description }) =>
              agentRun && <AgentRunTracker key={id} run={agentRun} input={description} onClick={onAgentRunClick} />,
          )}
        </div>
      ),
    [artifacts, onArtifactClick, artifactActions, runs, onAgentRunClick],
  )
  // A message that has brought nothing yet and isn't being worked on stands alone, without an
  // empty card below it.
  const hasAgentPart =
    isLoading ||
    response !== undefined ||
    turn.isInterrupted ||
    [activities, errors, turn.todos, artifacts].some(list => list.length > 0)

  return (
    <article className="flex flex-col gap-5" data-review={turn.isReview || undefined}>
      {turn.user && (
        <UserMessage item={turn.user} artifactActions={artifactActions} skillNameBySlug={skillNameBySlug} />
      )}
      {hasAgentPart && (
        <TurnCard
          turnId={turn.id}
          activities={activities}
          response={response}
          intent={words}
          seconds={seconds}
          isStreaming={isLoading}
          isComplete={!isLoading}
          isInterrupted={turn.isInterrupted}
          errors={errors}
          todos={turn.todos}
          trailingContent={trailingContent}
          isLastResponse={isActiveTurn}
          onAcceptPlan={acceptPlan}
          onAcceptPlanWithCompact={acceptPlan}
          onOpenFile={onOpenFile}
          onOpenUrl={onOpenUrl}
          displayMode="detailed"
        />
      )}
    </article>
  )
})

/**
 * Here flatMap also filters: an error without text becomes an empty array and drops out, and so
 * does each activity that is not an agent run.
 */
const toCardInputs = (turn: ConversationTurnView) => ({
  activities: buildTurnCardActivities(turn),
  response: toTurnCardResponse(turn),
  errors: turn.errors.flatMap(({ content }) => content || []),
  runs: turn.activities.flatMap(activity => (activity.kind === 'agent-run' ? activity : [])),
})

/** Nothing where no plan can be accepted. A second click is not a second consent. */
function useAcceptPlan(onAcceptPlan: ConversationTurnProps['onAcceptPlan'], plan?: ConversationTimelineView) {
  // A ref changes at once, where state would only change with the next draw, so a second click in
  // between already sees it. It also outlives a callback that is made anew.
  const isAccepting = useRef(false)
  return useMemo(() => {
    // The card gets undefined and not a function that does nothing, so it can tell that there is
    // no plan to accept.
    if (!onAcceptPlan || !plan) return undefined
    return async () => {
      if (isAccepting.current) return
      isAccepting.current = true
      try {
        // The await also takes a plain value, and an error thrown before any promise exists ends
        // in the same catch. The success message is reached only after the promise has resolved.
        await onAcceptPlan(plan)
        appToast.success('已接受计划，开始执行')
      } catch (error) {
        appToast.error(failureText(error, '接受计划失败'))
      } finally {
        // Cleared after a failure as well, otherwise the user could not try again.
        isAccepting.current = false
      }
    }
  }, [onAcceptPlan, plan])
}
