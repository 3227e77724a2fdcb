import { motion, useReducedMotion } from 'motion/react'
import { memo, useMemo, useState } from 'react'
import type { AnnotationOwner } from '../../rich-content/annotations/annotation-inputs'
import { t } from '../../shell/i18n'
import { ErrorNote } from '../../ui'
import { shouldHideNoMeaningfulWorkTurn } from './activities'
import { ResponseCard } from './response-card'
import { TodoList } from './todo-list'
import type { TurnCardProps } from './turn-card-props'
import { TurnResponseFooter } from './turn-footer'
import { TurnProcess } from './turn-process'
import type { TurnActivity } from './types'

/** One turn of the agent: what it did, folded into one line, and what it answered. */
export const TurnCard = memo(function TurnCard(props: TurnCardProps) {
  const { response, isStreaming, isComplete, isInterrupted = false, errors = [], todos = [], trailingContent } = props
  // `settle` builds a new array each time; the memo keeps the same one until the activities or the
  // completion change.
  const activities = useMemo(() => settle(props.activities, isComplete), [props.activities, isComplete])
  // Fixed at the first render: true if the card was there before its answer. It stays true when
  // the answer arrives, while a card first drawn with an answer, as in an old conversation, has
  // false for good.
  const [isAwaited] = useState(!response && !isComplete)

  // Any of these keeps the card, even if the activities alone would hide it: a turn whose calls
  // all failed still shows its error.
  const hasMore = Boolean(trailingContent) || errors.length > 0 || isInterrupted
  const isEmpty = isComplete && activities.length === 0 && !response
  if (!hasMore && (isEmpty || shouldHideNoMeaningfulWorkTurn({ activities, response, isStreaming, isComplete }))) {
    return null
  }
  return (
    <div className="group/turn flex min-w-0 flex-col gap-3">
      <TurnProcess {...props} activities={activities} />
      <Plans {...props} activities={activities} />
      {response && <Answer {...props} response={response} isNew={isAwaited} />}
      {[...new Set(errors)].map(error => (
        <ErrorNote key={error}>{error}</ErrorNote>
      ))}
      <TodoList todos={todos} />
      {trailingContent}
      {isInterrupted && isComplete && <p className="text-muted-foreground text-xs">{t('turnCard.interrupted')}</p>}
      {response && !props.compactMode && (
        <div className="-mt-1.5">
          <TurnResponseFooter {...props} response={response} />
        </div>
      )}
    </div>
  )
})

/** What never ended doesn't go on in a turn that has. */
const settle = (activities: readonly TurnActivity[], isComplete: boolean): TurnActivity[] =>
  activities.map(activity =>
    isComplete && activity.status === 'running' ? { ...activity, status: 'pending' as const } : activity,
  )

/**
 * `TurnProcess` leaves out the activities of this type, so a plan isn't shown twice.
 */
const isPlan = ({ type }: TurnActivity) => type === 'plan'

/**
 * Takes the fields for annotations out of the far larger props of the turn. Spreading those whole
 * would also hand `ResponseCard` fields that belong to the turn and not to the card.
 */
const annotationOwnerOf = (props: AnnotationOwner): AnnotationOwner => ({
  sessionId: props.sessionId,
  onAddAnnotation: props.onAddAnnotation,
  onUpdateAnnotation: props.onUpdateAnnotation,
  onRemoveAnnotation: props.onRemoveAnnotation,
  onSaveAndSendFollowUp: props.onSaveAndSendFollowUp,
  sendMessageKey: props.sendMessageKey,
  openAnnotationRequest: props.openAnnotationRequest,
  annotationInteractionMode: props.annotationInteractionMode,
})

/** Plans that the turn went past, each with a footer of its own. */
function Plans({ activities, isLastResponse = false, onBranch, onPopOut, ...props }: TurnCardProps) {
  const plans = activities.filter(isPlan)
  return plans.map(plan => {
    // A plan without a message id is branched from by its activity id. The card itself gets the
    // message id unchanged, so there it may be undefined.
    const { id, messageId = id, content = '' } = plan
    return (
      <ResponseCard
        key={id}
        {...annotationOwnerOf(props)}
        messageId={plan.messageId}
        annotations={plan.annotations}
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

/**
 * `showFooter` is false because `TurnCard` puts the footer under the whole turn; with a footer
 * here there would be two. `isNew` tells the card whether the answer came while the turn was on
 * the page.
 */
function Answer({
  response,
  isNew,
  animateResponse = false,
  onOpenFile,
  onOpenUrl,
  ...props
}: TurnCardProps & { response: NonNullable<TurnCardProps['response']>; isNew: boolean }) {
  // Stands before the early return because hooks must run in the same order at every render.
  const isStill = useReducedMotion()
  const card = (
    <ResponseCard
      {...annotationOwnerOf(props)}
      messageId={response.messageId}
      annotations={response.annotations}
      variant={response.isPlan ? 'plan' : 'response'}
      text={response.text}
      isStreaming={response.isStreaming}
      onOpenFile={onOpenFile}
      onOpenUrl={onOpenUrl}
      showFooter={false}
      isNew={isNew}
    />
  )
  // Without the animation, or if the user prefers reduced motion, the card is returned bare.
  if (!animateResponse || isStill) return card
  // The start values apply when the element mounts, so the answer fades in and rises by 8 pixels
  // once, and text that streams in later doesn't start it again.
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
