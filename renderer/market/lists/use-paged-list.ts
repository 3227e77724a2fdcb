import { useEffect, useEffectEvent } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import type { PagedList, PagedState } from './paged-list'

/** Keeps the list on the query for as long as the view stands. Without a query nothing is asked. */
export function usePagedList<Row, Query>(list: PagedList<Row, Query>, query: Query | undefined): PagedState<Row> {
  const asked = JSON.stringify(query)
  const show = useEffectEvent(() => query !== undefined && void list.show(query))
  // biome-ignore lint/correctness/useExhaustiveDependencies: a query is new when its content is.
  useEffect(() => {
    show()
    return () => list.stop()
  }, [list, asked])
  return usePageState(list)
}
