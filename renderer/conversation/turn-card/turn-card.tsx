import { motion, useReducedMotion } from 'motion/react'
import { memo, useMemo, useState } from 'react'
import { t } from '../../shell/i18n'
import { ErrorNote } from '../../ui'
import { deriveTurnPhase, getPreviewText, shouldHideNoMeaningfulWorkTurn } from './activities'
import { ActivityList } from './activity-list'
import { Fold } from './fold'
import { ProcessHeader, WaitingRow } from './process-header'
import { ResponseCard } from './response-card'
import { TEXTS } from './texts'
import { TodoList } from './todo-list'
import type { TurnCardProps } from './turn-card-props'
import { TurnResponseFooter } from './turn-footer'
import type { TurnActivity } from './types'

/** One turn of the agent: what it did, folded into one line, and what it answered. */
export const TurnCard = memo(function TurnCard(props: TurnCardProps) {
  const { response, isStreaming, isComplete, isInterrupted = false, errors = [], todos = [], trailingContent } = props
  const activities = useMemo(() => inOrder(props.activities, isComplete), [props.activities, isComplete])

  const hasMore = Boolean(trailingContent) || errors.length > 0 || isInterrupted
  const isEmpty = isComplete && activities.length === 0 && !response
  if (!hasMore && (isEmpty || shouldHideNoMeaningfulWorkTurn({ activities, response, isStreaming, isComplete }))) {
    return null
  }
  return (
    <div className="group/turn flex min-w-0 flex-col gap-2">
      <Process {...props} activities={activities} />
      <Plans {...props} activities={activities} />
      {response && <Answer {...props} response={response} />}
      {errors.map(error => (
        <ErrorNote key={error}>{error}</ErrorNote>
      ))}
      <TodoList todos={todos} />
      {trailingContent}
      {isInterrupted && isComplete && <p className="text-muted-foreground text-xs">{t('turnCard.interrupted')}</p>}
      {response && !props.compactMode && <TurnResponseFooter {...props} response={response} />}
    </div>
  )
})

/** By time; and what never ended doesn't go on in a turn that has. */
const inOrder = (activities: readonly TurnActivity[], isComplete: boolean): TurnActivity[] =>
  activities
    .map(activity =>
      isComplete && activity.status === 'running' ? { ...activity, status: 'pending' as const } : activity,
    )
    .sort((a, b) => a.timestamp - b.timestamp)

const isPlan = ({ type }: TurnActivity) => type === 'plan'

/** What the agent does and did: one line, and the list that it opens to. */
function Process(props: TurnCardProps) {
  const { turnId, activities, response, intent, seconds, isStreaming, isComplete } = props
  const [openTurn, setOpenTurn] = useState(props.defaultExpanded ? turnId : undefined)
  const [openGroups, setOpenGroups] = useState<ReadonlySet<string>>(new Set())
  const isExpanded = props.isExpanded ?? openTurn === turnId

  const steps = activities.filter(activity => !isPlan(activity))
  const phase = deriveTurnPhase({ activities, response, isComplete })
  const isWaiting =
    !props.animateResponse &&
    (phase === 'pending' || phase === 'awaiting') &&
    !steps.some(({ type, status }) => type === 'thinking' && status === 'running')
  // The first words are no step yet: there is nothing to open that the line doesn't say.
  if (steps.length === 0 || (steps.length === 1 && steps.every(isBeingSaid))) {
    return isWaiting && <WaitingRow words={intent || TEXTS.thinking} seconds={seconds} />
  }
  const toggle = () => {
    if (props.isExpanded === undefined) setOpenTurn(isExpanded ? undefined : turnId)
    else props.onExpandedChange?.(!isExpanded)
  }
  return (
    <div>
      <ProcessHeader
        words={getPreviewText(
          activities,
          intent,
          isStreaming,
          response !== undefined,
          isComplete,
          props.isInterrupted ?? false,
        )}
        seconds={seconds}
        count={activities.length}
        isExpanded={isExpanded}
        isWorking={phase !== 'complete' && phase !== 'streaming'}
        onToggle={toggle}
        menu={props.renderActionsMenu?.()}
      />
      <Fold isOpen={isExpanded} duration={0.25}>
        <ActivityList
          activities={steps}
          isRunning={!isComplete}
          expandedGroups={props.expandedActivityGroups ?? openGroups}
          onExpandedGroupsChange={props.onExpandedActivityGroupsChange ?? setOpenGroups}
          onOpenActivityDetails={props.onOpenActivityDetails}
          sessionFolderPath={props.sessionFolderPath}
          displayMode={props.displayMode}
        >
          {isWaiting && <WaitingRow words={intent || TEXTS.thinking} />}
        </ActivityList>
      </Fold>
    </div>
  )
}

const isBeingSaid = ({ type, status }: TurnActivity) => type === 'intermediate' && status === 'running'

/** Plans that the turn went past, each with a footer of its own. */
function Plans({ activities, isLastResponse = false, onBranch, onPopOut, ...props }: TurnCardProps) {
  const plans = activities.filter(isPlan)
  return plans.map(plan => {
    const { id, messageId = id, content = '' } = plan
    return (
      <ResponseCard
        key={id}
        variant="plan"
        text={content}
        isStreaming={false}
        onOpenFile={props.onOpenFile}
        onOpenUrl={props.onOpenUrl}
        onPopOut={onPopOut && (() => onPopOut(content))}
        onAccept={props.onAcceptPlan}
        onAcceptWithCompact={props.onAcceptPlanWithCompact}
        isLastResponse={isLastResponse && plan === plans.at(-1)}
        onBranch={onBranch && (options => onBranch(messageId, options))}
        hasActiveFollowUpAnnotations={props.hasActiveFollowUpAnnotations}
        showFooter={!props.compactMode}
      />
    )
  })
}

function Answer({
  response,
  animateResponse = false,
  onOpenFile,
  onOpenUrl,
}: TurnCardProps & { response: NonNullable<TurnCardProps['response']> }) {
  const isStill = useReducedMotion()
  const card = (
    <ResponseCard
      variant={response.isPlan ? 'plan' : 'response'}
      text={response.text}
      isStreaming={response.isStreaming}
      onOpenFile={onOpenFile}
      onOpenUrl={onOpenUrl}
      showFooter={false}
    />
  )
  if (!animateResponse || isStill) return card
  return (
    <motion.div
      initial={{ opacity: 0, y: 8 }}
      animate={{ opacity: 1, y: 0 }}
      transition={{ duration: 0.3, ease: 'easeOut' }}
    >
      {card}
    </motion.div>
  )
}
