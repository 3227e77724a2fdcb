/*
 * Wraps DayPicker as a controlled single-day picker with Chinese month and weekday names. The
 * caller holds the chosen day, and a click comes back through `onPick` only when it names a
 * different one.
 */
import { zhCN } from 'date-fns/locale/zh-CN'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { DayPicker } from 'react-day-picker'

export interface CalendarProps {
  /**
   * Undefined marks no day and opens on the current month. A given day sets the first month shown;
   * later changes move the mark but do not turn the page.
   */
  value: Date | undefined
  onPick: (day: Date) => void
}

/**
 * Shared by the previous and next buttons so that they stay alike.
 */
const stepLook =
  'flex size-7 items-center justify-center rounded-md text-muted-foreground hover:bg-hover hover:text-foreground active:bg-pressed'

/**
 * Anything but 'left' draws the right arrow.
 */
const StepIcon = ({ orientation }: { orientation?: string }) =>
  orientation === 'left' ? <ChevronLeft className="size-4" /> : <ChevronRight className="size-4" />

/** One month of days. Picking the chosen day again changes nothing. */
export function Calendar({ value, onPick }: CalendarProps) {
  return (
    <DayPicker
      mode="single"
      required
      autoFocus
      showOutsideDays
      locale={zhCN}
      selected={value}
      defaultMonth={value}
      onSelect={day => {
        // `required` keeps a second click from clearing the day, so the same day is reported again
        // and is stopped here. Times are compared because two Date objects for one day are not
        // `===`.
        if (day && day.getTime() !== value?.getTime()) onPick(day)
      }}
      components={{ Chevron: StepIcon }}
      classNames={{
        months: 'relative',
        nav: 'absolute inset-x-0 top-0 flex justify-between',
        button_previous: stepLook,
        button_next: stepLook,
        month_caption: 'flex h-7 items-center justify-center font-medium',
        month_grid: 'mt-2 border-collapse',
        weekday: 'size-8 font-normal text-muted-foreground text-xs',
        day: 'group p-0 text-center',
        day_button:
          'flex size-8 items-center justify-center rounded-md tabular-nums hover:bg-hover group-data-[outside]:text-muted-foreground/60 group-data-[today]:font-semibold group-data-[today]:text-brand-text group-data-[selected]:bg-brand group-data-[selected]:text-brand-foreground',
      }}
    />
  )
}
