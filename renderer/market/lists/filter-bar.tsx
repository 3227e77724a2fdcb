/*
 * Draws the options as a row of round buttons, of which the one equal to `value` is pressed. The
 * choice itself lives with the caller, who gets the clicked value and passes it back in.
 */
import { Button, cn, EllipsisText } from '../../ui'

export interface FilterBarProps {
  label: string
  /**
   * Each `value` serves as the React key, so it has to be unique.
   */
  options: readonly { value: string; label: string }[]
  /**
   * Undefined, or a value that is not among the options, leaves all buttons unpressed.
   */
  value: string | undefined
  /**
   * Also called for the option that is already pressed.
   */
  onValueChange: (value: string) => void
  className?: string
}

/** One line of categories, which scrolls sideways, also by a plain mouse wheel. */
export const FilterBar = ({ label, options, value, onValueChange, className }: FilterBarProps) => (
  <nav
    aria-label={label}
    onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy(deltaY, 0)}
    className={cn(
      'mask-r-from-[calc(100%-2rem)] -m-1 flex min-h-9 min-w-0 gap-1 overflow-x-auto p-1 pr-8 [scrollbar-width:none]',
      className,
    )}
  >
    {options.map(option => (
      <Button
        key={option.value}
        variant="ghost"
        size="sm"
        aria-pressed={option.value === value}
        onClick={() => onValueChange(option.value)}
        className="rounded-full px-3 font-normal text-muted-foreground aria-pressed:bg-brand/9! aria-pressed:font-medium aria-pressed:text-brand-text"
      >
        <EllipsisText className="max-w-40">{option.label}</EllipsisText>
      </Button>
    ))}
  </nav>
)
