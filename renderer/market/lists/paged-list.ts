import { castDraft } from 'immer'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { PageStore } from '../../shell/stores/page-store'

export interface Page<Row> {
  rows: Row[]
  total: number
  hasMore: boolean
}

export interface PagedState<Row> extends Page<Row> {
  busy: 'first' | 'more' | null
  /** The rows stand there, and newer ones are on their way. */
  reloading: boolean
  /** "first" with rows is a failed reload. */
  failed: 'first' | 'more' | null
  error: string
}

export interface PagedListOptions {
  /** For a failure without words of its own. */
  failure?: string
  /** A failed first page shows no toast beside its note. */
  quiet?: boolean
}

/** A list that comes in pages, and is searched and reloaded meanwhile. Only the latest question is answered. */
export class PagedList<Row, Query> extends PageStore<PagedState<Row>> {
  private shown?: { query: Query }
  private pages = 0
  private question = 0

  constructor(
    private readonly ask: (query: Query, pageNo: number, pageSize: number) => Promise<Page<Row>>,
    readonly key: (row: Row) => string,
    private readonly pageSize: number,
    private readonly options: PagedListOptions = {},
  ) {
    super({ rows: [], total: 0, hasMore: false, busy: 'first', reloading: false, failed: null, error: '' })
  }

  get query(): Query | undefined {
    return this.shown?.query
  }

  /** Another filter or search: the rows go. */
  show(query: Query): Promise<void> {
    this.shown = { query }
    this.pages = 0
    this.set(next => Object.assign(next, { rows: [], total: 0, hasMore: false, busy: null }))
    return this.reload()
  }

  /** Asks again for the pages that stand there and swaps them in together, so the scroll position stays. */
  readonly reload = (): Promise<void> => {
    if (this.pages === 0) return this.load(1, 1, 'first')
    return this.state.busy === 'more' ? this.load(1, this.pages + 1, 'more') : this.load(1, this.pages, null)
  }

  readonly more = async (): Promise<void> => {
    const { hasMore, busy, reloading } = this.state
    // It overtakes a reload, and so takes over its pages.
    if (hasMore && !busy) await this.load(reloading ? 1 : this.pages + 1, this.pages + 1, 'more')
  }

  /** The page is left: what still comes is dropped. */
  stop() {
    this.question += 1
    this.shown = undefined
  }

  /** Shows an own change before the reload that follows it. A row that becomes nothing goes. */
  change(key: string, row: Row | undefined) {
    this.set(next => {
      const place = this.state.rows.findIndex(other => this.key(other) === key)
      if (place < 0) return
      next.rows.splice(place, 1, ...(row ? [castDraft(row)] : []))
      if (!row) next.total = Math.max(0, next.total - 1)
    })
  }

  private async load(firstPage: number, lastPage: number, busy: PagedState<Row>['busy']) {
    if (!this.shown) return
    const { query } = this.shown
    const question = ++this.question
    const reloading = firstPage === 1 && busy !== 'first'
    this.set(next => Object.assign(next, { busy, reloading, failed: null, error: '' }))
    try {
      const numbers = Array.from({ length: lastPage - firstPage + 1 }, (_, index) => firstPage + index)
      const pages = await Promise.all(numbers.map(pageNo => this.ask(query, pageNo, this.pageSize)))
      if (question !== this.question) return
      // A row that is added meanwhile pushes another one onto the next page too.
      const all = [...(firstPage === 1 ? [] : this.state.rows), ...pages.flatMap(page => page.rows)]
      const rows = [...new Map(all.map(row => [this.key(row), row])).values()]
      const { total = 0, hasMore = false } = pages.at(-1) ?? {}
      this.pages = lastPage
      this.set(next => Object.assign(next, { rows, total, hasMore, busy: null, reloading: false }))
    } catch (failure) {
      if (question !== this.question) return
      const error = failureText(failure, this.options.failure ?? '加载失败')
      const failed = firstPage === 1 ? 'first' : 'more'
      this.set(next => Object.assign(next, { busy: null, reloading: false, failed, error }))
      if (failed === 'first' && !this.options.quiet) appToast.error(error)
    }
  }
}
