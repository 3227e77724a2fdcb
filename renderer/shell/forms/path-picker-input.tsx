/*
 * Puts a text input and a button side by side for one path that the caller owns. Typing reports
 * the new text, while the button just calls onSelect; a chosen path shows once the caller passes
 * it back as value.
 */
import type { ComponentProps, ReactNode } from 'react'
import { Button, cn, Input } from '../../ui'

export interface PathPickerInputProps
  extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'onSelect' | 'disabled'> {
  value: string
  /** Typing. */
  onChange: (path: string) => void
  /** The button. */
  onSelect: () => void
  buttonText?: string
  buttonIcon?: ReactNode
  /**
   * Apart from buttonDisabled, so that typing can be locked while the button still works, or the
   * reverse.
   */
  inputDisabled?: boolean
  buttonDisabled?: boolean
}

/** A path that is typed, or chosen with the button beside it. */
export const PathPickerInput = ({
  onChange,
  onSelect,
  buttonText = '选择',
  buttonIcon,
  inputDisabled = false,
  buttonDisabled = false,
  className,
  ...input
}: PathPickerInputProps) => (
  <div className={cn('flex w-full min-w-0 gap-2', className)}>
    <Input {...input} spellCheck={false} disabled={inputDisabled} onChange={event => onChange(event.target.value)} />
    <Button icon={buttonIcon} disabled={buttonDisabled} onClick={onSelect}>
      {buttonText}
    </Button>
  </div>
)
