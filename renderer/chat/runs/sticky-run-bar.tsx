import { LoaderCircle, Square } from 'lucide-react'
import { Button, cn } from '../../ui'

export interface StickyRunBarProps {
  visible: boolean
  /** What the agent is doing now. */
  label: string
  onStop: () => void
}

/** Says above the composer what goes on, and stops it. It lies beside other words, so nothing moves when it comes. */
export const StickyRunBar = ({ visible, label, onStop }: StickyRunBarProps) => (
  <div
    inert={!visible}
    className={cn(
      'flex h-7 max-w-3/5 shrink-0 items-center gap-2 rounded-full bg-foreground-3 pl-2.5 text-muted-foreground text-xs transition-opacity',
      !visible && 'opacity-0',
    )}
  >
    <LoaderCircle aria-hidden className="size-3.5 shrink-0 animate-spin text-brand" />
    <span key={label} className="fade-in-0 min-w-0 animate-in truncate duration-200">
      {label}
    </span>
    <Button
      variant="ghost"
      size="sm"
      icon={<Square className="size-2.5! fill-current" />}
      className="rounded-full text-xs"
      onClick={onStop}
    >
      停止
    </Button>
  </div>
)
