/*
 * Lets the user pick a day from a calendar that opens at a button-like field. The value travels as
 * text: it is parsed for the calendar, and a picked day is formatted back before it is reported.
 */
import { format, isValid, parseISO } from 'date-fns'
import { CalendarDays } from 'lucide-react'
import { type ComponentProps, type ReactNode, useState } from 'react'
import { Calendar } from './calendar'
import { PickerField } from './picker-field'

export interface DateFieldProps extends Omit<ComponentProps<'button'>, 'value' | 'onChange' | 'children' | 'type'> {
  /** "yyyy-MM-dd", or empty for none. */
  value: string
  onValueChange: (value: string) => void
  placeholder?: string
  /** Drawn below the month; `pick` reports a value and closes. */
  footer?: (pick: (value: string) => void) => ReactNode
}

/**
 * Uses the local day, which matches how `parseISO` reads a date without a time; going through UTC
 * could shift it by one.
 */
export const formatDay = (day: Date) => format(day, 'yyyy-MM-dd')

export function DateField({ value, onValueChange, placeholder = '请选择日期', footer, ...field }: DateFieldProps) {
  const [open, setOpen] = useState(false)
  // Text that does not parse gives an invalid Date instead of throwing, so both uses below check
  // `isValid` first.
  const day = parseISO(value)
  // Shared by the calendar and the footer, so both report first and then close.
  const pick = (next: string) => {
    onValueChange(next)
    setOpen(false)
  }
  return (
    <PickerField
      {...field}
      icon={<CalendarDays />}
      text={isValid(day) ? formatDay(day) : ''}
      placeholder={placeholder}
      open={open}
      onOpenChange={setOpen}
    >
      <div className="p-3">
        <Calendar value={isValid(day) ? day : undefined} onPick={next => pick(formatDay(next))} />
      </div>
      {footer && <div className="flex justify-between border-t px-2 py-1.5">{footer(pick)}</div>}
    </PickerField>
  )
}
