/*
 * Draws a switch with its label and description. The caller holds the checked state and is told of
 * changes through onCheckedChange.
 */
import { type ReactNode, useId } from 'react'
import { cn, Switch } from '../../ui'
import { rowSpacing, settingsUI } from './settings-ui'

export interface SettingsToggleProps {
  label: ReactNode
  description?: ReactNode
  checked: boolean
  onCheckedChange?: (checked: boolean) => void
  disabled?: boolean
  className?: string
  inCard?: boolean
}

/**
 * Whatever isn't taken out here, such as checked and disabled, goes on to the switch. A click on
 * the text works the switch too, through the label's htmlFor.
 */
export function SettingsToggle({ label, description, className, inCard = true, ...control }: SettingsToggleProps) {
  // The label element encloses the description as well, so separate ids are derived to have one
  // read as the name and the other as the description.
  const id = useId()
  return (
    <div className={cn('flex items-center gap-4', rowSpacing(inCard), className)}>
      <label
        htmlFor={id}
        className={cn(settingsUI.labelGroup, 'wrap-anywhere select-none', control.disabled && 'opacity-50')}
      >
        <span id={`${id}-label`} className={settingsUI.label}>
          {label}
        </span>
        {description && (
          <span id={`${id}-description`} className={cn(settingsUI.description, settingsUI.labelDescriptionGap)}>
            {description}
          </span>
        )}
      </label>
      <Switch
        {...control}
        id={id}
        aria-labelledby={`${id}-label`}
        aria-describedby={description ? `${id}-description` : undefined}
      />
    </div>
  )
}
