/*
 * Shows the partner templates as a searchable, filterable grid of cards and opens one of them at a
 * time, with its details or straight in the hire dialog. The keyword and the chosen label form the
 * query that drives the paged list. A hire is kept for each template opened, apart from the
 * selection, so closing a dialog and opening it again finds the same progress. An unfinished
 * install enters by the same path as a click on a card.
 */
import { useCallback, useState } from 'react'
import type { TemplateListRequest } from '../../../common/cloud/role-templates'
import { type DigitalHumanStoreTemplate, getDigitalHumanStoreList } from '../../shell/cloud/role-templates'
import { useUnfinishedInstall } from '../../shell/partner-creation/use-unfinished-install'
import { CardGrid, EmptyState, SearchField } from '../../ui'
import { FilterBar } from '../lists/filter-bar'
import { ListFaces, ListPage, ListSpinner, RefreshButton } from '../lists/list-page'
import { PagedList } from '../lists/paged-list'
import { readResult } from '../lists/read-result'
import { useSearchText } from '../lists/search-text'
import { usePagedList } from '../lists/use-paged-list'
import { Hire } from './hire'
import { RoleCard } from './role-card'
import { RoleDetailModal } from './role-detail-dialog'
import { DEFAULT_FILTER_LABEL, getFilterLabels, getTemplateVersion, toTemplateFilter } from './template-view'

const PAGE_SIZE = 50
const FAILURE = '获取数字人市场列表失败'

type TemplateQuery = Omit<TemplateListRequest, 'pageNo' | 'pageSize'>

export function DigitalHumanShop() {
  // The labels come from the unfiltered list, or they would vanish while one filters.
  const [filterSource, setFilterSource] = useState<DigitalHumanStoreTemplate[]>([])
  // Made once and kept in state, so that the list with its rows outlives each render. Its reader
  // may hold on to setFilterSource because React never changes a state setter.
  const [list] = useState(() => {
    const readPage = async (query: TemplateQuery, pageNo: number, pageSize: number) => {
      const rows = readResult(await getDigitalHumanStoreList({ ...query, pageNo, pageSize }), FAILURE).data
      // A query whose values are all empty counts as unfiltered, even though its keys are there. A
      // search by keyword leaves the labels as they were.
      if (!Object.values(query).some(Boolean)) setFilterSource(rows)
      // The first answer is passed on as the whole list: its length is the total, and no further
      // page is announced.
      return { rows, total: rows.length, hasMore: false }
    }
    // The version is part of the key, so two versions of one template count as different rows.
    return new PagedList(readPage, row => `${row.id}:${getTemplateVersion(row)}`, PAGE_SIZE, { failure: FAILURE })
  })
  const [filter, setFilter] = useState(DEFAULT_FILTER_LABEL)
  const search = useSearchText(0)
  // Blank input becomes undefined, so readPage treats it as no search at all.
  const keyword = search.applied.trim() || undefined
  const { rows, busy, reloading } = usePagedList(list, { keyword, ...toTemplateFilter(filter, filterSource) })

  // A hire that has broken off can go on for as long as the user stays on this page.
  const [hires] = useState(() => new Map<string, Hire>())
  const [selected, setSelected] = useState<{ templateId: string; hire: Hire; summonOnOpen: boolean }>()
  const [isLoaded, setIsLoaded] = useState(false)
  // Needs a stable identity, since the modal lists it among the dependencies of an effect.
  const onLoaded = useCallback(() => setIsLoaded(true), [])
  const select = (templateId: string, summonOnOpen: boolean) => {
    // A second click on the selected template changes nothing, so its open dialog and its loaded
    // mark stay as they are.
    if (selected?.templateId === templateId) return
    // Taking up the known hire is what lets a further try go on from the earlier one.
    const hire = hires.get(templateId) ?? new Hire()
    hires.set(templateId, hire)
    setSelected({ templateId, hire, summonOnOpen })
    // Until the modal reports back, the card that was summoned shows its button as loading.
    setIsLoaded(false)
  }
  // The source is the template's id, which the hire had put into the origin of its install.
  useUnfinishedInstall(install => {
    // A hire that this page already holds is kept, since it may be running or know more than one
    // rebuilt from the record.
    if (!hires.has(install.source)) hires.set(install.source, new Hire(install))
    select(install.source, true)
  })

  return (
    <ListPage
      title="伙伴市场"
      description="探索专业数字伙伴，为工作快速配置所需能力。"
      label="伙伴模板列表"
      actions={
        <>
          <RefreshButton label="刷新伙伴市场" busy={busy === 'first' || reloading} onClick={list.reload} />
          <SearchField {...search.field} label="搜索伙伴模板" placeholder="搜索模板" className="w-70" />
        </>
      }
      filters={
        <FilterBar
          label="伙伴分类"
          options={getFilterLabels(filterSource).map(value => ({ value, label: value }))}
          value={filter}
          onValueChange={setFilter}
        />
      }
    >
      <ListFaces
        list={list}
        loading={<ListSpinner label="正在加载伙伴模板" />}
        empty={<EmptyState title="暂无伙伴模板" description="当前条件下没有可用的数字伙伴职业模板。" />}
      >
        <CardGrid label="伙伴模板" minWidth={280}>
          {rows.map(template => (
            <RoleCard
              key={list.key(template)}
              template={template}
              summoning={selected?.templateId === template.id && selected.summonOnOpen && !isLoaded}
              onOpen={() => select(template.id, false)}
              onSummon={() => select(template.id, true)}
            />
          ))}
        </CardGrid>
      </ListFaces>
      {selected && (
        <RoleDetailModal
          key={selected.templateId}
          {...selected}
          onLoaded={onLoaded}
          onClose={() => setSelected(undefined)}
        />
      )}
    </ListPage>
  )
}
