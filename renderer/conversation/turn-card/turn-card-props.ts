import type { ReactNode } from 'react'
import type { AnnotationOwner } from '../../rich-content/annotations/annotation-inputs'
import type { TodoEntry } from '../model/timeline-types'
import type { BranchOptions } from './branch-menu'
import type { TurnActivity, TurnResponse } from './types'

export interface TurnCardProps extends AnnotationOwner {
  turnId: string
  activities: readonly TurnActivity[]
  response?: TurnResponse
  /** What the agent does, or did, in a few words and without a time. */
  intent?: string
  /** The time that belongs to `intent`, where one is counted. */
  seconds?: number
  isStreaming: boolean
  isComplete: boolean
  /** The user stopped the turn. */
  isInterrupted?: boolean
  /** Why the turn could not go on. */
  errors?: readonly string[]
  todos?: readonly TodoEntry[]
  /** Delivered files and agent runs. A turn that has some is never hidden. */
  trailingContent?: ReactNode
  /** Whether this is the last turn of the conversation. */
  isLastResponse?: boolean
  /** Both or none: without them a plan cannot be accepted. */
  onAcceptPlan?: () => void
  onAcceptPlanWithCompact?: () => void
  onOpenFile?: (path: string) => void
  onOpenUrl?: (url: string) => void

  defaultExpanded?: boolean
  /** Whether the steps are open, where the caller keeps that. */
  isExpanded?: boolean
  onExpandedChange?: (isExpanded: boolean) => void
  /** The ids of the open groups, where the caller keeps them. */
  expandedActivityGroups?: ReadonlySet<string>
  onExpandedActivityGroupsChange?: (groups: ReadonlySet<string>) => void
  /** "detailed" shows with what a tool was called. */
  displayMode?: 'detailed' | 'plain'
  /** Paths inside it are shown from there on. */
  sessionFolderPath?: string
  /** No footers. */
  compactMode?: boolean
  /** The answer slides in as a whole, and nothing tells of waiting. */
  animateResponse?: boolean
  renderActionsMenu?: () => ReactNode
  onOpenDetails?: () => void
  onOpenMultiFileDiff?: () => void
  hasEditOrWriteActivities?: boolean
  onOpenActivityDetails?: (activity: TurnActivity) => void
  onPopOut?: (text: string) => void
  onBranch?: (messageId: string, options: BranchOptions) => void
  /** Notes on the answer are waiting; accepting a plan sends them along. */
  hasActiveFollowUpAnnotations?: boolean
}
