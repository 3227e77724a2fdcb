/*
 * Shows narration as one line of plain text, with the same content as a full card in a fold below
 * it. A click has one of two meanings: where a completed step has a details callback, the row
 * opens the details, otherwise the text is a button for the fold.
 */
import { MessageCircleDashed } from 'lucide-react'
import { useCallback, useState } from 'react'
import { usePlatform } from '../../../rich-content/platform'
import { Fold } from '../fold'
import { stripMarkdown } from '../plain-text'
import { ResponseCard } from '../response-card'
import { TEXTS } from '../texts'
import type { TurnActivity } from '../types'
import { ActivitySpinner } from './activity-status-icon'
import { DetailsRow } from './open-details'

interface NarrationRowProps {
  activity: TurnActivity
  onOpenDetails?: (activity: TurnActivity) => void
}

/** What the agent said between two steps, in one line. What that line cuts off unfolds on a click. */
export function NarrationRow({ activity, onOpenDetails }: NarrationRowProps) {
  const { status, content = '' } = activity
  const { onOpenFile, onOpenUrl } = usePlatform()
  const [isOpen, setIsOpen] = useState(false)
  const [overflows, setOverflows] = useState(false)
  // The empty dependency list keeps this ref callback the same between renders, so the observer is
  // not torn down and rebuilt each time.
  const watchWidth = useCallback((line: HTMLButtonElement | null) => {
    if (!line) return
    // scrollWidth is the width of the whole text and clientWidth the part in view: 420 in 300
    // overflows, 300 in 300 does not. The observer also reports once at its start, which gives the
    // first measurement.
    const observer = new ResizeObserver(() => setOverflows(line.scrollWidth > line.clientWidth))
    observer.observe(line)
    return () => observer.disconnect()
  }, [])
  const isRunning = status === 'running'
  // With this set the inner button is disabled and lets the pointer through, so the click lands on
  // the row.
  const open = onOpenDetails && status === 'completed' ? () => onOpenDetails(activity) : undefined
  // An open line stays foldable even if it no longer overflows, for instance after the window
  // grew; otherwise it could not be closed.
  const canUnfold = !open && (isOpen || overflows || content.trim().includes('\n'))
  return (
    <div className="min-w-0 flex-1">
      <DetailsRow onOpenDetails={open} className="h-6">
        <span className="inline-flex size-3 shrink-0 items-center justify-center">
          {isRunning ? <ActivitySpinner /> : <MessageCircleDashed className="size-3" />}
        </span>
        <button
          ref={watchWidth}
          type="button"
          disabled={!canUnfold}
          aria-expanded={canUnfold ? isOpen : undefined}
          onClick={() => setIsOpen(!isOpen)}
          className="truncate rounded-sm text-left enabled:hover:text-foreground disabled:pointer-events-none"
        >
          {stripMarkdown(content) || (isRunning && TEXTS.thinking)}
        </button>
      </DetailsRow>
      <Fold isOpen={isOpen}>
        <div className="select-text py-1 pl-5 text-foreground">
          <ResponseCard text={content} isStreaming={isRunning} onOpenFile={onOpenFile} onOpenUrl={onOpenUrl} />
        </div>
      </Fold>
    </div>
  )
}
