import { textOrNull } from './stored-values'

const DEFAULT_PAGE_SIZE = 40
const LARGEST_PAGE_SIZE = 100

/** The page that a list is asked for. What is no whole number above 0 counts as not given. */
export function pageOf(query: { pageNo?: unknown; pageSize?: unknown }) {
  const pageNo = positiveInteger(query.pageNo) ?? 1
  const pageSize = Math.min(positiveInteger(query.pageSize) ?? DEFAULT_PAGE_SIZE, LARGEST_PAGE_SIZE)
  return { pageNo, pageSize, offset: (pageNo - 1) * pageSize }
}

/** A search text that `LIKE … ESCAPE '\'` takes letter by letter. Null for a blank one. */
export const likeText = (search: unknown): string | null => textOrNull(search)?.replace(/[\\%_]/g, '\\$&') ?? null

const positiveInteger = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isSafeInteger(value) && value > 0 ? value : undefined
