import { FileText } from 'lucide-react'
import { CopyButton } from '../../rich-content/overlays/header/copy-button'
import { t } from '../../shell/i18n'
import { Button, cn, Spinner } from '../../ui'
import { BranchDropdown, type BranchOptions } from './branch-menu'
import { AcceptPlanDropdown } from './plan-menu'
import { TEXTS } from './texts'

export interface ResponseActionsProps {
  /** The whole text. */
  text: string
  isStreaming: boolean
  isPlan: boolean
  /** When it was written; shown while the pointer is over the turn. */
  time?: string
  /** Shows the text on its own. */
  onPopOut?: () => void
  /** Both or none. */
  onAccept?: () => void
  onAcceptWithCompact?: () => void
  /** Only the last plan can be accepted. */
  isLastResponse?: boolean
  onBranch?: (options: BranchOptions) => void
  hasActiveFollowUpAnnotations?: boolean
}

/** What can be done with a text of the agent, in one line below it. */
export function ResponseActions({
  text,
  isStreaming,
  isPlan,
  time,
  onPopOut,
  onAccept,
  onAcceptWithCompact,
  isLastResponse = true,
  onBranch,
  hasActiveFollowUpAnnotations = false,
}: ResponseActionsProps) {
  if (isStreaming) {
    return (
      <div className="flex h-7 items-center gap-2 text-muted-foreground text-xs">
        <Spinner look="cubes" decorative className="text-[10px] text-accent" />
        {TEXTS.streaming}
      </div>
    )
  }
  const labels = hasActiveFollowUpAnnotations
    ? { acceptLabel: t('plan.acceptAndSendFollowups'), acceptOptionLabel: t('plan.acceptAndSendFollowups') }
    : {}
  return (
    <div className="flex h-7 select-none items-center gap-1">
      {/* Its picture stands in line with the text. */}
      <CopyButton content={text} className="-ml-1.75" />
      {time && (
        <span className="px-1 text-muted-foreground text-xs tabular-nums opacity-0 transition-opacity duration-150 group-hover/turn:opacity-100">
          {time}
        </span>
      )}
      {onPopOut && (
        <Button variant="ghost" size="sm" icon={<FileText />} onClick={onPopOut} className="text-muted-foreground">
          {TEXTS.markdown}
        </Button>
      )}
      <span className="flex-1" />
      {isPlan && onAccept && onAcceptWithCompact && (
        <span
          inert={!isLastResponse}
          className={cn('transition duration-200', !isLastResponse && 'translate-x-2 opacity-0')}
        >
          <AcceptPlanDropdown {...labels} onAccept={onAccept} onAcceptWithCompact={onAcceptWithCompact} />
        </span>
      )}
      {onBranch && <BranchDropdown onBranch={onBranch} />}
    </div>
  )
}
