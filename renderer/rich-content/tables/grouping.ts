import { cellText, cellValue, readNumber, type TableColumn, type TableRow } from './cell-values'

/** How finely a column is grouped: by "exact" values, by a period of time, or by ranges of the width in `value`. */
export interface GranularityOption {
  label: string
  value: string
}

const HOUR: GranularityOption = { label: 'Hour', value: 'hour' }
const DAY: GranularityOption = { label: 'Day', value: 'day' }
const MONTH: GranularityOption = { label: 'Month', value: 'month' }
const YEAR: GranularityOption = { label: 'Year', value: 'year' }
export const DATE_GRANULARITIES = [HOUR, DAY, MONTH, YEAR]

const DAY_LENGTH = 86_400_000
const INTERVAL_COUNTS = [3, 5, 8, 15]

const days = new Intl.DateTimeFormat()
const months = new Intl.DateTimeFormat(undefined, { month: 'long', year: 'numeric' })
const numbers = new Intl.NumberFormat(undefined, { maximumFractionDigits: 3 })

/** What each column offers, by its key. A column that is missing groups by its exact values. */
export function computeGranularityOptions(table: { columns: readonly TableColumn[]; rows: readonly TableRow[] }) {
  const options = new Map<string, GranularityOption[]>()
  for (const column of table.columns) {
    const read = (reader: (value: unknown) => number | undefined) =>
      table.rows.map(row => reader(cellValue(row, column))).filter(value => value !== undefined)
    if (column.type === 'date') options.set(column.key, computeDateGranularities(read(readDate)))
    else if (isAmount(column.type)) {
      const found = computeNumericGranularities(read(readNumber), column.type)
      if (found.length > 0) options.set(column.key, found)
    }
  }
  return options
}

type AmountType = 'number' | 'currency' | 'percent'
const isAmount = (type: string | undefined): type is AmountType =>
  type === 'number' || type === 'currency' || type === 'percent'

export function computeDateGranularities(timestamps: readonly number[]): GranularityOption[] {
  if (timestamps.length < 2) return DATE_GRANULARITIES
  const { smallest, largest } = rangeOf(timestamps)
  const span = (largest - smallest) / DAY_LENGTH
  return [...(span < 730 ? [HOUR] : []), DAY, ...(span >= 60 ? [MONTH] : []), ...(span >= 730 ? [YEAR] : [])]
}

export function computeNumericGranularities(values: readonly number[], type: AmountType): GranularityOption[] {
  const { smallest, largest } = rangeOf(values)
  if (!(smallest < largest)) return []
  const widths = new Set<number>()
  for (const count of INTERVAL_COUNTS) {
    const [first = 0, second = 0] = niceTicks(smallest, largest, count)
    const width = withoutNoise(second - first)
    if (width > 0) widths.add(width)
  }
  if (widths.size === 0) return []
  return [
    { label: 'Exact', value: 'exact' },
    ...Array.from(widths, width => ({
      label: bound(width, type),
      value: String(width),
    })),
  ]
}

// A list of many thousand values is too long to be the arguments of `Math.min`.
const rangeOf = (values: readonly number[]) =>
  values.reduce(
    ({ smallest, largest }, value) => ({ smallest: Math.min(smallest, value), largest: Math.max(largest, value) }),
    { smallest: Number.POSITIVE_INFINITY, largest: Number.NEGATIVE_INFINITY },
  )

/** Evenly spaced round numbers from about the one to about the other, in about as many steps as asked for. */
export function niceTicks(minimum: number, maximum: number, count: number): number[] {
  const step = (maximum - minimum) / count
  const power = Math.floor(Math.log10(step))
  const factor = [1, 2, 5].find(candidate => candidate * 10 ** power >= step) ?? 10
  const width = factor * 10 ** power
  const first = Math.floor(minimum / width)
  return Array.from({ length: Math.ceil(maximum / width) - first + 1 }, (_, place) =>
    withoutNoise((first + place) * width),
  )
}

/** The name of the group to which a value belongs. */
export function bucketValue(value: unknown, type: string | undefined, granularity: string): string {
  if (value === undefined || value === null) return '—'
  if (type === 'date') {
    const time = readDate(value)
    return time === undefined ? cellText(value) : periodOf(new Date(time), granularity)
  }
  const number = isAmount(type) ? readNumber(value) : undefined
  if (number === undefined || !isAmount(type)) return cellText(value)
  if (granularity === 'exact') {
    if (type === 'percent') return `${(number * 100).toFixed(1)}%`
    return `${type === 'currency' ? '$' : ''}${numbers.format(number)}`
  }
  const width = Number(granularity)
  // 0.15 ÷ 0.05 comes out a hair below 3.
  const place = Math.floor(number / width + 1e-9)
  return `${bound(withoutNoise(place * width), type)}–${bound(withoutNoise((place + 1) * width), type)}`
}

function periodOf(date: Date, granularity: string) {
  if (granularity === 'year') return String(date.getFullYear())
  if (granularity === 'month') return months.format(date)
  return granularity === 'hour' ? `${days.format(date)} ${date.getHours()}:00` : days.format(date)
}

const bound = (number: number, type: AmountType) =>
  type === 'percent' ? `${withoutNoise(number * 100)}%` : `${type === 'currency' ? '$' : ''}${formatCompact(number)}`

/** A moment in milliseconds. A date without a time is that day wherever the user is. */
export function readDate(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isNaN(new Date(value).getTime()) ? undefined : value
  if (typeof value !== 'string') return undefined
  const day = /^\s*(\d{4})[-/](\d{1,2})[-/](\d{1,2})(\s*$|[T ]\d)/.exec(value)
  if (!day) return undefined
  const [, year, month, date, rest] = day
  const time = rest?.trim() ? Date.parse(value) : new Date(Number(year), Number(month) - 1, Number(date)).getTime()
  return Number.isNaN(time) ? undefined : time
}

const UNITS = [
  { size: 1e9, letter: 'B' },
  { size: 1e6, letter: 'M' },
  { size: 1e3, letter: 'K' },
]

/** A bound of a range in few signs, and never rounded: two ranges with one name would become one group. */
function formatCompact(number: number): string {
  const unit = UNITS.find(({ size }) => Math.abs(number) >= size)
  return unit ? withoutNoise(number / unit.size) + unit.letter : String(withoutNoise(number))
}

const withoutNoise = (number: number) => Number(number.toPrecision(12))
