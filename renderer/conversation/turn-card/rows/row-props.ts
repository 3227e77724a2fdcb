import type { TurnActivity } from '../types'

export interface ActivityRowProps {
  activity: TurnActivity
  onOpenDetails?: (activity: TurnActivity) => void
  sessionFolderPath?: string
  /** "detailed" also shows with what a tool was called. */
  displayMode?: 'detailed' | 'plain'
}
