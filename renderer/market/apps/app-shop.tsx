/*
 * Shows the store's apps by tag, with a text search over the loaded ones. The tags are fetched
 * first; the chosen tag, or else the first, becomes the query of the paged list, and its rows are
 * searched on the page without another request. Until there is a tag, the page shows the state of
 * the tag request, and the refresh button repeats that request instead of the list's. Cards and
 * the details dialog share one Acquisitions, so an app acquired in one place shows as acquired in
 * the other.
 */
import { useState } from 'react'
import { normalizeOptionalText, readArray, readRows } from '../../shell/cloud/read-fields'
import { CardGrid, EmptyState, ErrorNote, SearchField } from '../../ui'
import { FilterBar } from '../lists/filter-bar'
import { ListFaces, ListPage, ListSpinner, RefreshButton } from '../lists/list-page'
import { PagedList } from '../lists/paged-list'
import { readResult } from '../lists/read-result'
import { useSearchText } from '../lists/search-text'
import { useAnswer } from '../lists/use-answer'
import { usePagedList } from '../lists/use-paged-list'
import { usePartners } from '../lists/use-partners'
import { Acquisitions } from './acquire-app'
import { AppDetailModal } from './app-detail-dialog'
import { orderStoreTags, searchStoreApps } from './app-filters'
import { getStoreAppList, getStoreTagList } from './app-store-client'
import { StoreAppCard } from './store-app-card'

const PAGE_SIZE = 50
const FAILURE = '获取应用商店失败'

/**
 * The answer to a tag counts as the whole list: hasMore is false, so no second page follows, and
 * the total is the number of rows that could be read.
 */
async function readApps(tag: string, pageNo: number, pageSize: number) {
  const { data } = readResult(await getStoreAppList({ pageNo, pageSize, tag }), FAILURE)
  // An app without a usable name goes by its code, so the search, the card title and the icon's
  // letter have a text to work with.
  const rows = readRows(data, 'appCode').map(app => ({ ...app, name: normalizeOptionalText(app.name) ?? app.appCode }))
  return { rows, total: rows.length, hasMore: false }
}

/**
 * An entry without usable text becomes an empty array, which flatMap drops; repeated tags fall
 * away in orderStoreTags.
 */
const readTags = (tags: unknown) => orderStoreTags(readArray(tags).flatMap(tag => normalizeOptionalText(tag) ?? []))

export function AppShop() {
  // What the account has already comes with its partners.
  usePartners()
  // The tag takes the place of the list's query, and appCode identifies a row.
  const [list] = useState(() => new PagedList(readApps, app => app.appCode, PAGE_SIZE, { quiet: true }))
  const [acquisitions] = useState(() => new Acquisitions())
  const tags = useAnswer(async () => readTags(readResult(await getStoreTagList(), FAILURE)), FAILURE)
  const [chosenTag, setChosenTag] = useState<string>()
  // Until the user picks one, the first tag counts, which is the recommended one where the store
  // has it. It stays undefined while the tags load, after they fail, and when there are none.
  const tag = chosenTag ?? tags.value?.[0]
  const search = useSearchText(0)
  const [opened, setOpened] = useState<string>()
  const { rows, busy, reloading } = usePagedList(list, tag)
  // Searches only the rows of the current tag.
  const apps = searchStoreApps(rows, search.applied)

  const spinner = <ListSpinner label="正在加载应用" />
  // Trimmed, so that mere spaces don't blame the search for a category that is empty anyway.
  const empty = search.applied.trim() ? (
    <EmptyState title="没有匹配的应用" description="尝试更换搜索关键词。" />
  ) : (
    <EmptyState title="暂无应用" description="当前分类暂时没有可用应用。" />
  )
  return (
    <ListPage
      title="应用商店"
      description="探索和使用更多专业应用，让工作更高效。"
      label="商店应用列表"
      actions={
        <>
          <RefreshButton
            label="刷新应用商店"
            busy={tag === undefined ? tags.loading : busy === 'first' || reloading}
            onClick={tag === undefined ? tags.retry : list.reload}
          />
          <SearchField {...search.field} placeholder="搜索应用" className="w-70" />
        </>
      }
      filters={
        <FilterBar
          label="应用分类"
          options={(tags.value ?? []).map(value => ({ value, label: value }))}
          value={tag}
          onValueChange={next => {
            // Both change together: a search text left over from the last tag would go on hiding
            // apps of the new one.
            setChosenTag(next)
            search.field.onValueChange('')
          }}
        />
      }
    >
      {tags.loading && spinner}
      {tags.error && <ErrorNote onRetry={tags.retry}>{tags.error}</ErrorNote>}
      {tags.value?.length === 0 && empty}
      {tag !== undefined && (
        <ListFaces list={list} loading={spinner} empty={empty} isEmpty={apps.length === 0}>
          <CardGrid label="应用">
            {apps.map(app => (
              <StoreAppCard
                key={app.appCode}
                app={app}
                acquisitions={acquisitions}
                onOpen={() => setOpened(app.appCode)}
              />
            ))}
          </CardGrid>
        </ListFaces>
      )}
      {opened && (
        <AppDetailModal
          key={opened}
          appCode={opened}
          acquisitions={acquisitions}
          onClose={() => setOpened(undefined)}
        />
      )}
    </ListPage>
  )
}
