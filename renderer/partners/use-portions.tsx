import { useState } from 'react'
import { LoadMore } from '../ui'

/** Draws a long list in portions: all of it would hold up the first rows. `more` belongs below the rows. */
export function usePortions<T>(all: readonly T[], size: number) {
  const [limit, setLimit] = useState(size)
  return {
    drawn: all.slice(0, limit),
    // The key makes each new end of the list watched anew: a large window shows several portions.
    more: limit < all.length && <LoadMore key={limit} hasMore loading={false} onLoad={() => setLimit(limit + size)} />,
  }
}
