/*
 * Shows the apps of the account as cards or as a table, and leads from there to editing, details,
 * deletion and binding to a partner. The search text goes to the paged list, which asks the cloud;
 * partner and source then narrow the rows loaded so far. Cards and table share one set of actions,
 * which either navigate, call the list, or set the state that mounts one of the two dialogs. Both
 * the partners and the list have to be fresh for the page to know where an app can still be
 * enabled.
 */
import { Package } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { CloudAppRow } from '../../../common/cloud/apps'
import { CardGrid, EmptyState, SearchField, Select, ViewModeToggle } from '../../ui'
import { ListEnd, ListFaces, ListPage, ListSpinner, RefreshButton } from '../lists/list-page'
import { useSearchText } from '../lists/search-text'
import { usePagedList } from '../lists/use-paged-list'
import { usePartners } from '../lists/use-partners'
import { useViewMode } from '../lists/view-mode'
import { Acquisitions } from './acquire-app'
import { AppDetailModal } from './app-detail-dialog'
import { ALL, filterManagedApps, isEnabledIn } from './app-filters'
import { AppEnablementDialog } from './enable-app-dialog'
import { type AppActions, ManagedAppCard } from './managed-app-card'
import { ManagedAppTable } from './managed-app-table'
import { ManagedApps } from './managed-apps'
import { NewApp } from './new-app'
import { UnsavedApps } from './unsaved-apps'

const VIEW_MODE_STORAGE_KEY = 'app-manage-view-mode'

/**
 * The values are strings for the Select; the filter turns an app's numeric source into a string
 * before it compares.
 */
const SOURCES = [
  { value: ALL, label: '全部应用' },
  { value: '0', label: '自建应用' },
  { value: '1', label: '商店应用' },
]

export function AppManage() {
  const navigate = useNavigate()
  // Made in a state initialiser, so one list lives as long as the page; built in the render body,
  // it would lose its loaded pages each time.
  const [list] = useState(() => new ManagedApps())
  const [acquisitions] = useState(() => new Acquisitions())
  const { partners, refresh: refreshPartners } = usePartners()
  const search = useSearchText(500)
  const view = useViewMode(VIEW_MODE_STORAGE_KEY)
  const [wkpCode, setWkpCode] = useState(ALL)
  const [source, setSource] = useState(ALL)
  // The row as it was when clicked: the dialog keeps working from it even if the list reloads
  // behind it.
  const [enabling, setEnabling] = useState<CloudAppRow>()
  const [opened, setOpened] = useState<string>()
  const { rows, hasMore, busy, reloading } = usePagedList(list, search.applied)
  // Derived on each render rather than stored, so it can't fall behind the rows or the filters.
  const apps = filterManagedApps(rows, wkpCode, source)

  // Serves the refresh button and the retry after a failure. The partners are reloaded as well,
  // since canEnable compares each app with them.
  const refresh = () => {
    refreshPartners()
    void list.reload()
  }
  const actions: AppActions = {
    // With partners A and B, an app bound to A alone can still be enabled; bound to both, it
    // can't. Without partners the answer is false.
    canEnable: app => partners.some(partner => !isEnabledIn(app, partner.wkpCode)),
    onEnable: setEnabling,
    // Encoded so that a character such as & or # in the code can't cut the query short.
    onEdit: ({ code }) => navigate(`/taskFlowChart?appCode=${encodeURIComponent(code)}`),
    onViewDetail: ({ code }) => setOpened(code),
    // Nothing is deleted yet at this point: the list asks for confirmation first and then updates
    // its own rows.
    onDelete: app => list.remove(app),
  }
  // One element for three places: below the table, below the cards, and instead of the empty state
  // while more pages remain. Its count is that of the filtered rows.
  const end = <ListEnd list={list} loadingText="加载中..." endText={`已加载全部应用，共 ${apps.length} 条`} />
  return (
    <ListPage
      title="我的应用"
      label="应用列表"
      actions={
        <>
          <RefreshButton label="刷新应用" busy={busy === 'first' || reloading} onClick={refresh} />
          <ViewModeToggle label="应用视图" {...view} />
          <NewApp />
        </>
      }
      filters={
        <section aria-label="应用筛选" className="flex flex-wrap gap-2">
          <Select
            aria-label="数字伙伴"
            options={[
              { value: ALL, label: '全部数字伙伴' },
              ...partners.map(item => ({ value: item.wkpCode, label: item.wkpName })),
            ]}
            value={wkpCode}
            onValueChange={setWkpCode}
            className="w-44"
          />
          <Select aria-label="应用来源" options={SOURCES} value={source} onValueChange={setSource} className="w-32" />
          <SearchField {...search.field} label="搜索应用名称" placeholder="搜索应用名称..." className="w-70" />
        </section>
      }
    >
      <UnsavedApps />
      <ListFaces
        list={list}
        onRetry={refresh}
        isEmpty={apps.length === 0}
        loading={<ListSpinner label="正在加载应用" />}
        empty={
          // A later page may hold what the filters ask for: the list's end goes on loading.
          hasMore ? (
            end
          ) : (
            <EmptyState
              picture={<Package />}
              title={search.applied ? '没有找到匹配的应用' : '暂无应用'}
              description="调整筛选条件，或创建一个新的应用。"
            />
          )
        }
      >
        {view.value === 'table' ? (
          <ManagedAppTable apps={apps} actions={actions} footer={end} />
        ) : (
          <>
            <CardGrid label="应用">
              {apps.map(app => (
                <ManagedAppCard key={app.code} app={app} actions={actions} />
              ))}
            </CardGrid>
            {end}
          </>
        )}
      </ListFaces>
      {enabling && (
        <AppEnablementDialog
          app={enabling}
          partners={partners}
          onClose={() => setEnabling(undefined)}
          onDone={() => {
            // The dialog goes first, so the reload doesn't hold it open.
            setEnabling(undefined)
            // Unlike the local refresh, this one waits for the partners before it reloads the
            // list, so the rows follow the new binding.
            void list.refresh()
          }}
        />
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
