/*
 * Draws one step as an indent followed by the row that suits its type. The component is memoized
 * and compares its props by identity, so a changed step has to arrive as a new object for its row
 * to follow.
 */
import { CircleCheck } from 'lucide-react'
import { memo } from 'react'
import { ActivitySpinner } from './activity-status-icon'
import { NarrationRow } from './narration-row'
import type { ActivityRowProps } from './row-props'
import { ThinkingActivityRow } from './thinking-activity-row'
import { ToolRow } from './tool-row'

/** One step of the agent. */
export const ActivityRow = memo(function ActivityRow(props: ActivityRowProps) {
  // The connector takes 16 pixels for each level, so a step at depth 2 starts 32 pixels further
  // right; at depth 0 nothing is drawn.
  return (
    <div className="flex min-h-6 items-center">
      <TreeViewConnector depth={props.activity.depth} />
      {getRow(props)}
    </div>
  )
})

/** Steps inside another one stand further to the right. */
const TreeViewConnector = ({ depth }: { depth: number }) =>
  depth > 0 && <span className="shrink-0" style={{ width: depth * 16 }} />

/**
 * A type without a case of its own ends as a tool row. Thinking gets no details callback, as it
 * unfolds in place.
 */
function getRow(props: ActivityRowProps) {
  switch (props.activity.type) {
    case 'thinking':
      return <ThinkingActivityRow activity={props.activity} />
    case 'intermediate':
      return <NarrationRow activity={props.activity} onOpenDetails={props.onOpenDetails} />
    case 'status':
      return <StatusRow {...props} />
    default:
      return <ToolRow {...props} />
  }
}

const StatusRow = ({ activity: { status, content } }: ActivityRowProps) => (
  <div className="flex min-w-0 flex-1 items-center gap-2">
    <span className="inline-flex size-3 shrink-0 items-center justify-center">
      {status === 'running' ? <ActivitySpinner /> : <CircleCheck className="size-3 text-success" />}
    </span>
    <span className="truncate">{content}</span>
  </div>
)
