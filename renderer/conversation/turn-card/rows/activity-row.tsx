import { CircleCheck, MessageCircleDashed } from 'lucide-react'
import { memo } from 'react'
import { stripMarkdown } from '../plain-text'
import { TEXTS } from '../texts'
import type { TurnActivity } from '../types'
import { ActivitySpinner } from './activity-status-icon'
import { DetailsRow } from './open-details'
import { ThinkingActivityRow } from './thinking-activity-row'
import { ToolRow } from './tool-row'

export interface ActivityRowProps {
  activity: TurnActivity
  onOpenDetails?: (activity: TurnActivity) => void
  sessionFolderPath?: string
  /** "detailed" also shows with what a tool was called. */
  displayMode?: 'detailed' | 'plain'
}

/** One step of the agent. */
export const ActivityRow = memo(function ActivityRow(props: ActivityRowProps) {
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

function getRow(props: ActivityRowProps) {
  switch (props.activity.type) {
    case 'thinking':
      return <ThinkingActivityRow activity={props.activity} />
    case 'intermediate':
      return <NarrationRow {...props} />
    case 'status':
      return <StatusRow {...props} />
    default:
      return <ToolRow {...props} />
  }
}

function NarrationRow({ activity, onOpenDetails }: ActivityRowProps) {
  const { status, content = '' } = activity
  const isRunning = status === 'running'
  const text = stripMarkdown(content)
  const open = onOpenDetails && status === 'completed' ? () => onOpenDetails(activity) : undefined
  return (
    <DetailsRow onOpenDetails={open}>
      <span className="inline-flex size-3 shrink-0 items-center justify-center">
        {isRunning ? <ActivitySpinner /> : <MessageCircleDashed className="size-3" />}
      </span>
      <span className="truncate">{text || (isRunning && TEXTS.thinking)}</span>
    </DetailsRow>
  )
}

const StatusRow = ({ activity: { status, content } }: ActivityRowProps) => (
  <div className="flex min-w-0 flex-1 items-center gap-2">
    <span className="inline-flex size-3 shrink-0 items-center justify-center">
      {status === 'running' ? <ActivitySpinner /> : <CircleCheck className="size-3 text-success" />}
    </span>
    <span className="truncate">{content}</span>
  </div>
)
