/*
 * Derives from the activities whether there are steps to open, what the line says and whether the
 * turn is waiting. Without steps the result is at most a waiting row; otherwise it is a header
 * with a foldable list. What is open is kept here unless the caller passes it in, separately for
 * the turn and for its groups.
 */
import { useState } from 'react'
import { TurnCardActionsMenu } from '../../rich-content/blocks/turn-card-actions-menu'
import { deriveTurnPhase, getPreviewText } from './activities'
import { ActivityList } from './activity-list'
import { Fold } from './fold'
import { ProcessHeader, WaitingRow } from './process-header'
import { useSteadyLabel } from './process-label'
import { TEXTS } from './texts'
import type { TurnCardProps } from './turn-card-props'
import type { TurnActivity } from './types'

/** What the agent does and did: one line, and the list that it opens to. Only the user opens and closes it. */
export function TurnProcess(props: TurnCardProps) {
  const { turnId, activities, response, intent, seconds, isStreaming, isComplete, isInterrupted = false } = props
  // Holds the id of the open turn instead of a boolean. If the component is given another turn,
  // the ids no longer match and that turn starts closed.
  const [openTurn, setOpenTurn] = useState(props.defaultExpanded ? turnId : undefined)
  const [openGroups, setOpenGroups] = useState<ReadonlySet<string>>(new Set())
  // A false from the caller counts as well; the state here is asked only if the prop is undefined.
  const isExpanded = props.isExpanded ?? openTurn === turnId

  const steps = activities.filter(({ type }) => type !== 'plan')
  // The first words are no step yet: there is nothing to open that the line doesn't say.
  const hasSteps = steps.length > 1 || steps.some(step => !isBeingSaid(step))
  // With no steps, or just one text still being spoken, the line shows the intent, or the thinking
  // text if that is missing or empty.
  const preview = hasSteps
    ? getPreviewText(activities, intent, isStreaming, response !== undefined, isComplete, isInterrupted)
    : intent || TEXTS.thinking
  const label = useSteadyLabel({ words: preview, seconds }, !isComplete)

  const phase = deriveTurnPhase({ activities, response, isComplete })
  // Running thoughts are a sign of work themselves, so they keep the header working and suppress
  // the waiting row.
  const isThinking = steps.some(({ type, status }) => type === 'thinking' && status === 'running')
  // After an answer the turn mostly ends at once; a sign of work in between would only flash.
  const isWaiting = !props.animateResponse && !response && !isThinking && (phase === 'pending' || phase === 'awaiting')
  // This return must stay below the hooks, as a turn gains its first step between two renders. If
  // nothing is awaited the result is false, which React draws as nothing.
  if (!hasSteps) return isWaiting && <WaitingRow {...label} />

  // If the caller keeps the state, a click only reports the wanted value, and nothing opens until
  // the prop changes.
  const toggle = () => {
    if (props.isExpanded === undefined) setOpenTurn(isExpanded ? undefined : turnId)
    else props.onExpandedChange?.(!isExpanded)
  }
  // A `renderActionsMenu` that returns null gets the built-in menu, just as if it weren't given.
  return (
    <div>
      <ProcessHeader
        {...label}
        count={activities.length}
        isExpanded={isExpanded}
        isWorking={phase === 'tool_active' || isThinking || isWaiting}
        onToggle={toggle}
        menu={
          props.renderActionsMenu?.() ?? (
            <TurnCardActionsMenu
              onOpenDetails={props.onOpenDetails}
              onOpenMultiFileDiff={props.onOpenMultiFileDiff}
              hasEditOrWriteActivities={props.hasEditOrWriteActivities}
            />
          )
        }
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
          {isWaiting && <WaitingRow words={label.words} />}
        </ActivityList>
      </Fold>
    </div>
  )
}

/**
 * Holds only while the text is running. Once it ends the same activity counts as a step, and the
 * line becomes a header that opens.
 */
const isBeingSaid = ({ type, status }: TurnActivity) => type === 'intermediate' && status === 'running'
