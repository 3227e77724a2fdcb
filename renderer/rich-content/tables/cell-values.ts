import { writeJson } from '../blocks/deep-parse-json'

/** A column as an answer describes it. Its type decides how values look, an unknown one means text. */
export interface TableColumn {
  key: string
  label: string
  type?: string
  align?: 'left' | 'center' | 'right'
  /** Of amounts: one of them has a fraction, so all show two decimals. */
  hasCents?: boolean
}

export type TableRow = Readonly<Record<string, unknown>>

/** Undefined for a cell without a value. */
export const cellValue = (row: TableRow, { key }: TableColumn): unknown =>
  // A column may be called "constructor".
  Object.hasOwn(row, key) ? (row[key] ?? undefined) : undefined

export const cellText = (value: unknown): string =>
  typeof value === 'object' && value !== null ? writeJson(value, 0) : String(value ?? '')

/** What counts as a number everywhere in tables: "12" and " -1.5e3 " do, "1,200" and "" don't. */
export function readNumber(value: unknown): number | undefined {
  if (typeof value === 'string' && !/^\s*[+-]?\d+(?:\.\d*)?(?:e[+-]?\d+)?\s*$/i.test(value)) return undefined
  if (typeof value !== 'string' && typeof value !== 'number' && typeof value !== 'bigint') return undefined
  const number = Number(value)
  return Number.isFinite(number) ? number : undefined
}

export type BadgeTone = 'success' | 'danger' | 'grey'

const BADGE_TONES = new Map<string, BadgeTone>([
  ...['active', 'passing', 'success', 'done'].map(word => [word, 'success'] as const),
  ...['revoked', 'failed', 'error'].map(word => [word, 'danger'] as const),
])

export const badgeTone = (value: unknown): BadgeTone => BADGE_TONES.get(cellText(value).toLowerCase()) ?? 'grey'

export const colAlign = (type: string | undefined, align: TableColumn['align']) =>
  align ?? (type === 'number' || type === 'currency' || type === 'percent' ? 'right' : 'left')

export const isNumericType = (type: string | undefined) =>
  type === 'number' || type === 'currency' || type === 'percent' || type === 'formula'

/** Whether a value looks like a number to a reader, with its currency, commas and percent sign. */
export const isNumericValue = (value: unknown) =>
  typeof value === 'number' ||
  typeof value === 'bigint' ||
  (typeof value === 'string' && /^-?[\d,]+\.?\d*%?$/.test(value.replace(/[$€£¥]/g, '')))
