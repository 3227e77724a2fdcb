import { Slot } from 'radix-ui'
import { type ReactElement, type ReactNode, useId } from 'react'
import { cn } from '../cn'

export interface FormRowProps {
  label: ReactNode
  /** One field. It is given what ties it to label, help and error. */
  children: ReactElement
  /** The field's, where it has to be a known one. */
  id?: string
  help?: ReactNode
  error?: ReactNode
  required?: boolean
  /**
   * "beside" puts the field at the right end of the line, as for switches in a list of settings; "columns" puts the
   * labels of a wide form into a column of their own.
   */
  layout?: 'above' | 'beside' | 'columns'
  /** A small control at the end of the label's line. */
  action?: ReactNode
  /** The label is only read aloud, where sign and placeholder already say what the field is. */
  hiddenLabel?: boolean
  className?: string
}

export function FormRow({
  label,
  children,
  id: givenId,
  help,
  error,
  required = false,
  layout = 'above',
  action,
  hiddenLabel = false,
  className,
}: FormRowProps) {
  const ownId = useId()
  const id = givenId ?? ownId
  const notes = [help && `${id}-help`, error && `${id}-error`].filter(Boolean).join(' ')
  const field = (
    <Slot.Root
      id={id}
      aria-labelledby={`${id}-label`}
      aria-describedby={notes || undefined}
      aria-invalid={error ? true : undefined}
      aria-required={required || undefined}
    >
      {children}
    </Slot.Root>
  )
  const labelLine = (
    <label id={`${id}-label`} htmlFor={id} className={hiddenLabel ? 'sr-only' : 'font-medium'}>
      {label}
      {required && (
        <span aria-hidden className="ml-0.5 text-destructive-text">
          *
        </span>
      )}
    </label>
  )
  const helpLine = help && (
    <p id={`${id}-help`} className="text-muted-foreground text-xs">
      {help}
    </p>
  )
  const errorLine = error && (
    <p id={`${id}-error`} role="alert" className="text-destructive-text text-xs">
      {error}
    </p>
  )
  if (layout === 'columns') {
    return (
      <div className={cn('grid grid-cols-[85px_minmax(0,1fr)] gap-x-3', className)}>
        <div className="flex h-8 items-center justify-end gap-0.5">
          {labelLine}
          {action}
        </div>
        <div className="flex flex-col gap-1.5">
          {field}
          {errorLine}
          {helpLine}
        </div>
      </div>
    )
  }
  if (layout === 'beside') {
    return (
      <div className={cn('flex items-center justify-between gap-6', className)}>
        <div className="flex min-w-0 flex-col gap-0.5">
          {labelLine}
          {helpLine}
          {errorLine}
        </div>
        <div className="shrink-0">{field}</div>
      </div>
    )
  }
  return (
    <div className={cn('flex min-w-0 flex-col gap-1.5', className)}>
      {action ? (
        <div className="flex items-center justify-between gap-2">
          {labelLine}
          {action}
        </div>
      ) : (
        labelLine
      )}
      {field}
      {errorLine}
      {helpLine}
    </div>
  )
}
