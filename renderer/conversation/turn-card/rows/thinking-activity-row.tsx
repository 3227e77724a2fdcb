/*
 * Shows a thinking step as a labelled button above a fold. While the step runs, the fold is open
 * by itself with the end of the text and the button is disabled. Afterwards the fold follows the
 * reader's click and holds the whole text.
 */
import { Brain, ChevronRight, Lock } from 'lucide-react'
import { useState } from 'react'
import { Badge, cn } from '../../../ui'
import { Fold } from '../fold'
import type { TurnActivity } from '../types'
import { useRunningSeconds } from '../use-running-seconds'
import { ActivitySpinner } from './activity-status-icon'

/** As much as fits while the thinking goes on. */
const SHOWN_WHILE_RUNNING = 600

/** What the model thinks: its last lines while it thinks, afterwards all of it on demand. */
export function ThinkingActivityRow({ activity }: { activity: TurnActivity }) {
  // Cannot be set while the step runs, as the button is disabled then, so the fold closes when the
  // thinking ends.
  const [isOpen, setIsOpen] = useState(false)
  const isRunning = activity.status === 'running'
  const seconds = useRunningSeconds(isRunning, activity.timestamp)
  // Missing content and mere blanks both become an empty string, which keeps the fold shut and the
  // button disabled.
  const text = activity.content?.trim() ?? ''
  const canOpen = !isRunning && text !== ''
  // Of 1000 characters a running step draws the last 600, and a text of 200 stays whole. The box
  // is limited in height and aligned to its end, so what does not fit is cut off at the top and
  // the newest lines stay in view.
  return (
    <div className="min-w-0 flex-1">
      <button
        type="button"
        disabled={!canOpen}
        aria-expanded={canOpen ? isOpen : undefined}
        onClick={() => setIsOpen(!isOpen)}
        className="group flex h-6 max-w-full items-center gap-2 rounded-sm text-left enabled:hover:text-foreground"
      >
        <span className="inline-flex size-3 shrink-0 items-center justify-center">
          {isRunning ? <ActivitySpinner /> : <Brain className="size-3" />}
        </span>
        <span>
          {isRunning ? '深度思考中…' : '已深度思考'}
          {seconds > 0 && (
            <span aria-hidden="true" className="tabular-nums">
              {` ${seconds}s`}
            </span>
          )}
        </span>
        {activity.redacted && <Badge icon={<Lock />}>部分内容已加密</Badge>}
        {canOpen && (
          <ChevronRight
            className={cn(
              'size-3 shrink-0 opacity-0 transition duration-150 ease-out group-hover:opacity-100 group-focus-visible:opacity-100',
              isOpen && 'rotate-90',
            )}
          />
        )}
      </button>
      <Fold isOpen={text !== '' && (isRunning || isOpen)} duration={0.25}>
        <div
          className={cn(
            'my-1 ml-1.5 whitespace-pre-wrap border-foreground-20 border-l border-dashed pl-3.5 italic',
            // The end is what is being thought now.
            isRunning && 'flex max-h-40 flex-col justify-end overflow-hidden',
          )}
        >
          <p>{isRunning ? text.slice(-SHOWN_WHILE_RUNNING) : text}</p>
        </div>
      </Fold>
    </div>
  )
}
