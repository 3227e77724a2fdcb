/*
 * Shows the answering model as an icon with a short label, and lets the user choose another where
 * that is possible. The same picture and text go into a plain label or into a popover button,
 * depending on whether there is a handler and a list. The choice is held by the parent, which gets
 * the picked name and passes it back as `selected`.
 */
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { getModelIcon } from '../../conversation/cards/model-icon'
import { keepFocus, PickerPopover } from './picker-popover'
import { PickerRow } from './picker-row'

/**
 * A label of 14 characters is shown whole; one of 15 is cut to its first 14 and an ellipsis.
 */
const MAX_LABEL = 14

export interface ModelControlProps {
  selected: string
  /**
   * The names serve as React keys, so they must differ from each other.
   */
  models: readonly string[]
  /** Without it the model is only shown. */
  onModelChange?: (model: string) => void
}

/** Which model answers. */
export function ModelControl({ selected, models, onModelChange }: ModelControlProps) {
  const [open, setOpen] = useState(false)
  // With nothing selected the first model's name stands in, but no row is ticked for it, since the
  // rows compare with `selected`. An empty list gives the last text.
  const label = selected || (models.length > 0 ? models[0] || '选择模型' : '暂无可用模型')
  // Carries the full label, as the visible one may be cut.
  const name = `当前模型: ${label}`
  const shown = (
    <>
      <ModelIcon icon={getModelIcon(label)} />
      {label.length > MAX_LABEL ? `${label.slice(0, MAX_LABEL)}…` : label}
    </>
  )
  // Past this point `onModelChange` is known to exist, so the rows call it without a check.
  if (!onModelChange || models.length === 0) {
    return (
      <span
        role="img"
        aria-label={name}
        title={label}
        className="flex h-8 items-center gap-1.5 px-2.5 text-muted-foreground"
      >
        {shown}
      </span>
    )
  }
  return (
    <PickerPopover
      open={open}
      onOpenChange={setOpen}
      align="end"
      label="模型"
      className="max-h-80 min-w-44"
      content={models.map(model => (
        <PickerRow
          key={model}
          icon={
            <span className="size-4 shrink-0">
              <ModelIcon icon={getModelIcon(model)} />
            </span>
          }
          active={model === selected}
          aria-pressed={model === selected}
          after={model === selected && <span className="pl-3 text-brand">✓</span>}
          onClick={() => {
            onModelChange(model)
            setOpen(false)
          }}
        >
          {model}
        </PickerRow>
      ))}
    >
      <button
        type="button"
        aria-label={name}
        title={label}
        onMouseDown={keepFocus}
        className="flex h-8 items-center gap-1.5 rounded-full px-2.5 text-muted-foreground text-sm transition-colors hover:bg-hover hover:text-foreground active:bg-pressed aria-expanded:bg-hover"
      >
        {shown}
        <ChevronDown aria-hidden className="size-3.5" />
      </button>
    </PickerPopover>
  )
}

/** The picture of a model's family, as an ornament. */
export const ModelIcon = ({ icon }: { icon?: ReturnType<typeof getModelIcon> }) =>
  icon ? <img src={icon.src} alt="" draggable={false} className="size-4 shrink-0" /> : null
