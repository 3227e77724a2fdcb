/*
 * Turns the value of a cell into what a reader sees, by the type of its column. formatCell draws
 * booleans and badges itself and passes the rest to formatSheetCell, which formats only what
 * readNumber accepts and shows other values as text.
 */
import type { ReactNode } from 'react'
import { Badge } from '../../ui'
import { badgeTone, cellText, readNumber } from './cell-values'

const DOLLARS = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD', maximumFractionDigits: 0 })
const CENTS = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD' })
const NUMBERS = new Intl.NumberFormat(undefined, { maximumFractionDigits: 3 })

const NOTHING = <span className="text-foreground/30">—</span>

/** A value as a table shows it. */
export function formatCell(value: unknown, type: string | undefined, hasCents = false): ReactNode {
  if (value === undefined) return NOTHING
  if (type === 'boolean')
    return value ? <span className="text-success-text">Yes</span> : <span className="text-muted-foreground">No</span>
  if (type === 'badge')
    return (
      <Badge tone={badgeTone(value)} className="rounded-full px-2 text-[11px]">
        {cellText(value)}
      </Badge>
    )
  // Dropping the type makes a formula column show its values as plain text here, while a worksheet
  // formats them as numbers.
  return formatSheetCell(value, type === 'formula' ? undefined : type, hasCents)
}

/** A value as a worksheet shows it: only numbers have a look of their own. */
export function formatSheetCell(value: unknown, type: string | undefined, hasCents = false): ReactNode {
  if (value === undefined) return NOTHING
  const number = readNumber(value)
  if (number === undefined) return cellText(value)
  // A number holds 15 digits for sure, and an id has 19.
  const exact = /^\s*-?\d{16,}\s*$/.test(String(value)) ? BigInt(String(value)) : number
  // Without hasCents, 12.4 shows as $12, and with it as $12.40.
  if (type === 'currency') return (hasCents ? CENTS : DOLLARS).format(exact)
  if (type === 'number' || type === 'formula') return NUMBERS.format(exact)
  if (type !== 'percent') return cellText(value)
  // The value is a fraction: 0.256 gives +25.6% and -0.05 gives -5.0%. Only the plus has to be
  // added.
  const text = `${number > 0 ? '+' : ''}${(number * 100).toFixed(1)}%`
  if (number === 0) return text
  return <span className={number > 0 ? 'text-success-text' : 'text-destructive-text'}>{text}</span>
}
