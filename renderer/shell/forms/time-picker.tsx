/*
 * Shows a time in a field and opens a popover with a column each for hours, minutes and, if asked
 * for, seconds. Picking a number changes a draft; the confirming button writes it as text and
 * reports it, and the clearing one reports an empty text. Opening sets the draft from the value
 * or, without a readable one, from the clock, so unconfirmed picks are gone the next time.
 */
import { Clock } from 'lucide-react'
import { type ComponentProps, useEffect, useRef, useState } from 'react'
import { Button, cn, PickerField } from '../../ui'
import {
  currentTimeParts,
  formatTimeValue,
  HOURS,
  MINUTES,
  padTimePart,
  parseTimeValue,
  type TimePrecision,
} from './time-value'

export interface TimePickerProps extends Omit<ComponentProps<'button'>, 'value' | 'onChange' | 'children' | 'type'> {
  /** "HH:mm" or "HH:mm:ss", or empty for none. */
  value: string
  onValueChange: (value: string) => void
  precision?: TimePrecision
  placeholder?: string
}

export function TimePicker({
  value,
  onValueChange,
  precision = 'minute',
  placeholder = '请选择时间',
  name,
  ...field
}: TimePickerProps) {
  const [open, setOpen] = useState(false)
  // Passed as a function, so React reads the clock for the first render and not on each one.
  const [draft, setDraft] = useState(currentTimeParts)
  // A text that can't be read counts as no time: the placeholder shows and there is nothing to
  // clear.
  const selected = parseTimeValue(value)
  const report = (next: string) => {
    onValueChange(next)
    setOpen(false)
  }
  // With the precision "minute" the last column is cut off. The draft still carries a second then,
  // which formatTimeValue leaves out.
  const columns = [
    { label: '时', part: 'hour', options: HOURS },
    { label: '分', part: 'minute', options: MINUTES },
    { label: '秒', part: 'second', options: MINUTES },
  ] as const
  return (
    <>
      <PickerField
        {...field}
        icon={<Clock />}
        text={selected ? formatTimeValue(selected, precision) : ''}
        placeholder={placeholder}
        open={open}
        onOpenChange={next => {
          if (next) setDraft(selected ?? currentTimeParts())
          setOpen(next)
        }}
      >
        <div className="flex">
          {columns.slice(0, precision === 'second' ? 3 : 2).map(({ label, part, options }) => (
            <TimeColumn
              key={part}
              label={label}
              options={options}
              value={draft[part]}
              onSelect={number => setDraft({ ...draft, [part]: number })}
            />
          ))}
        </div>
        <div className="flex justify-between gap-2 border-t px-2 py-1.5">
          <Button variant="ghost" size="sm" disabled={!selected} onClick={() => report('')}>
            清除
          </Button>
          <Button variant="primary" size="sm" onClick={() => report(formatTimeValue(draft, precision))}>
            确定
          </Button>
        </div>
      </PickerField>
      {name && <input type="hidden" name={name} value={value} />}
    </>
  )
}

interface TimeColumnProps {
  label: string
  /**
   * Has to be 0, 1, 2 and so on without gaps, since a number also serves as the index of its row,
   * both for scrolling and for the arrow keys.
   */
  options: readonly number[]
  value: number
  onSelect: (number: number) => void
}

function TimeColumn({ label, options, value, onSelect }: TimeColumnProps) {
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // The popover gets its place and height only after it was drawn.
    const frame = requestAnimationFrame(() => {
      const column = list.current
      const row = column?.children[value]
      // Puts the chosen row in the middle of its column. A row 300 px below the column's top, with
      // a column of 208 px and rows of 28 px, gives 300 - (208 - 28) / 2 = 210. Near the ends the
      // browser limits the scrolling.
      if (column && row instanceof HTMLElement)
        column.scrollTop = row.offsetTop - column.offsetTop - (column.clientHeight - row.offsetHeight) / 2
    })
    // A number picked before the frame came, or a closed popover, makes the waiting scroll
    // pointless.
    return () => cancelAnimationFrame(frame)
  }, [value])
  return (
    <div className="flex w-18 flex-col not-last:border-r">
      <div className="border-b py-1.5 text-center text-muted-foreground text-xs">{label}</div>
      <div
        ref={list}
        role="listbox"
        aria-label={label}
        className="flex h-52 flex-col gap-0.5 overflow-y-auto p-1 [scrollbar-width:none]"
      >
        {options.map(number => (
          <button
            key={number}
            type="button"
            role="option"
            aria-selected={number === value}
            // One stop for each column; the arrows lead through its numbers.
            tabIndex={number === value ? 0 : -1}
            onKeyDown={event => {
              const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
              // Other keys keep their usual effect, so Tab leaves the column and Enter presses the
              // button.
              if (!step) return
              event.preventDefault()
              // Goes round at both ends. Adding the length keeps the remainder from turning
              // negative: up from hour 0 gives (0 - 1 + 24) % 24 = 23, and down from minute 59
              // gives 120 % 60 = 0.
              const next = (number + step + options.length) % options.length
              onSelect(next)
              const row = list.current?.children[next]
              // The focus moves without the browser's own scrolling, because the effect on value
              // centres the row.
              if (row instanceof HTMLElement) row.focus({ preventScroll: true })
            }}
            onClick={() => onSelect(number)}
            className={cn(
              'h-7 shrink-0 rounded-md tabular-nums transition-colors',
              number === value ? 'bg-brand font-medium text-brand-foreground' : 'hover:bg-hover',
            )}
          >
            {padTimePart(number)}
          </button>
        ))}
      </div>
    </div>
  )
}
