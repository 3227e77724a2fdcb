/*
 * Draws a labelled text field with an optional description, error and action beside it, and a
 * button that reveals a password. The caller owns the value; only whether the password is visible
 * is kept here.
 */
import { Eye, EyeOff } from 'lucide-react'
import { type ComponentProps, type ReactNode, useId, useState } from 'react'
import { cn, IconButton, InputGroup } from '../../ui'
import { rowSpacing, settingsUI } from './settings-ui'

export interface SettingsInputProps
  extends Pick<ComponentProps<'input'>, 'placeholder' | 'type' | 'disabled' | 'onBlur' | 'onKeyDown' | 'className'> {
  label?: string
  /**
   * Shown only together with a label.
   */
  description?: string
  value: string
  onChange: (value: string) => void
  error?: string
  action?: ReactNode
  inCard?: boolean
}

/**
 * What is left in field is spread first, so the id, type and change handler set here take
 * precedence. The className goes to the outer element, not to the input.
 */
export function SettingsInput({
  label,
  description,
  onChange,
  type = 'text',
  error,
  action,
  className,
  inCard = false,
  ...field
}: SettingsInputProps) {
  // Links the label and the error text to the input, also when several fields are on one page.
  const id = useId()
  // Can change only for passwords, as other types get no eye button.
  const [shown, setShown] = useState(false)
  // Left out of the Tab order, so Tab goes from the password straight on to the next control.
  const eye = type === 'password' && (
    <IconButton
      size="xs"
      tabIndex={-1}
      label={shown ? '隐藏密码' : '显示密码'}
      icon={shown ? <EyeOff /> : <Eye />}
      disabled={field.disabled}
      onClick={() => setShown(!shown)}
    />
  )
  return (
    <div className={cn('flex flex-col gap-1.5', rowSpacing(inCard), className)}>
      {label && (
        <div>
          <label htmlFor={id} className={settingsUI.label}>
            {label}
          </label>
          {description && <p className={cn(settingsUI.description, settingsUI.labelDescriptionGap)}>{description}</p>}
        </div>
      )}
      <div className="flex items-center gap-2">
        <InputGroup
          {...field}
          id={id}
          type={shown ? 'text' : type}
          spellCheck={false}
          aria-invalid={error ? true : undefined}
          aria-describedby={error && `${id}-error`}
          onChange={event => onChange(event.target.value)}
          after={eye}
        />
        {action}
      </div>
      {error && (
        <p id={`${id}-error`} role="alert" className="text-destructive-text text-xs">
          {error}
        </p>
      )}
    </div>
  )
}
