import { LayoutGrid, List } from 'lucide-react'
import { ToggleGroup } from 'radix-ui'
import { Tooltip } from '../layers/tooltip'

export type ViewMode = 'card' | 'table'

const MODES = [
  { value: 'card', label: '卡片视图', icon: LayoutGrid },
  { value: 'table', label: '表格视图', icon: List },
] as const

export interface ViewModeToggleProps {
  /** Whose view it is; read aloud. */
  label?: string
  value: ViewMode
  onValueChange: (value: ViewMode) => void
}

export const ViewModeToggle = ({ label: groupLabel = '视图', value, onValueChange }: ViewModeToggleProps) => (
  <ToggleGroup.Root
    type="single"
    value={value}
    aria-label={groupLabel}
    onValueChange={next => {
      // A click on the chosen one would leave none.
      if (next === 'card' || next === 'table') onValueChange(next)
    }}
    className="inline-flex h-8 gap-0.5 rounded-lg bg-foreground-5 p-0.5"
  >
    {MODES.map(({ value: mode, label, icon: Picture }) => (
      <Tooltip key={mode} content={label}>
        {/* The tooltip marks its own state on its child, so the toggle's state is read from `aria-checked`. */}
        <ToggleGroup.Item
          value={mode}
          aria-label={label}
          className="flex w-8 items-center justify-center rounded-md text-muted-foreground transition-colors hover:text-foreground aria-checked:bg-background aria-checked:text-foreground aria-checked:shadow-card"
        >
          <Picture className="size-4" />
        </ToggleGroup.Item>
      </Tooltip>
    ))}
  </ToggleGroup.Root>
)
