/*
 * Shows the material library of a partner: a bar with search, refresh and import, the grid of
 * cards, and a preview dialog. The store holds the list and the search, while the page itself
 * keeps only which asset is previewed. Searching and importing go to the store, whose new state
 * redraws the grid. The preview is loaded as a separate chunk when it is first drawn.
 */
import { FolderPlus, Images, Plus, RotateCw } from 'lucide-react'
import { lazy, Suspense, useState } from 'react'
import { formatBytes } from '../../../common/format-bytes'
import type { WorkspaceMaterialAsset } from '../../../common/partners/material'
import { usePageState } from '../../shell/stores/page-store'
import {
  Button,
  CardGrid,
  Dialog,
  DialogLoadingSkeleton,
  EllipsisText,
  EmptyState,
  IconButton,
  SearchField,
} from '../../ui'
import { SectionBar } from '../section-bar'
import { usePartnerStore } from '../use-partner-store'
import { usePortions } from '../use-portions'
import { MaterialCard } from './material-card'
import { MaterialsStore } from './materials-store'

/**
 * The size of a portion handed to `usePortions`, which gives back the cards to draw and the
 * element placed below the grid.
 */
const DRAWN_AT_ONCE = 24

/** It brings the Markdown and code viewers with it. */
const WorkspaceMaterialPreview = lazy(async () => ({
  default: (await import('./material-preview')).WorkspaceMaterialPreview,
}))

/** The files that a partner works with again and again. */
export function WorkspaceMaterialPage({ wkpCode }: { wkpCode: string }) {
  const store = usePartnerStore(MaterialsStore, wkpCode)
  const { assets, assetCount, search, loading, error, importing } = usePageState(store)
  // Holds the asset itself and not its id, so a reload that no longer lists it does not close the
  // preview.
  const [previewed, setPreviewed] = useState<WorkspaceMaterialAsset>()
  const { drawn, more } = usePortions(assets, DRAWN_AT_ONCE)
  // With 620 matches and 500 listed this is true. The count then says 620, while the size covers
  // the 500 and gets a plus sign.
  const isCut = assetCount > assets.length
  const size = formatBytes(assets.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0))

  // The grid is told that it is loading only while nothing is listed and the search field is
  // empty. A refresh thus keeps its cards, and a search without matches does not flash between the
  // empty note and the loading look at each letter; the refresh button still shows the loading.
  return (
    // The least height keeps the search field in its place while the list shrinks.
    <section aria-label="素材库" className="mt-6 min-h-96 border-t pt-3">
      <SectionBar title="素材库" description={`${assetCount} 个素材 · ${size}${isCut ? '+' : ''} · 工作区可复用素材`}>
        <SearchField
          className="w-52"
          placeholder="搜索标题、标签、来源"
          value={search}
          onValueChange={store.search}
          onSearch={store.load}
        />
        <IconButton label="刷新" icon={<RotateCw />} loading={loading} onClick={store.load} />
        <Button icon={<Plus />} loading={importing} onClick={() => store.importMaterials('files')}>
          添加素材
        </Button>
        <Button icon={<FolderPlus />} loading={importing} onClick={() => store.importMaterials('folder')}>
          添加文件夹
        </Button>
      </SectionBar>
      <CardGrid
        label="素材"
        minWidth={280}
        loading={loading && assets.length === 0 && !search}
        error={error}
        onRetry={store.load}
        empty={
          <EmptyState
            picture={<Images />}
            title={search.trim() ? '没有匹配的素材' : '暂无素材'}
            description="添加本地文件或文件夹后可在工作区复用。"
          />
        }
      >
        {drawn.map(asset => (
          <MaterialCard key={asset.id} asset={asset} store={store} onPreview={setPreviewed} />
        ))}
      </CardGrid>
      {more}
      {isCut && (
        <p className="pt-4 text-center text-muted-foreground text-xs">
          仅显示最近的 {assets.length} 个素材，更早的素材请通过搜索查找。
        </p>
      )}
      {previewed && <WorkspaceMaterialPreviewDialog asset={previewed} onClose={() => setPreviewed(undefined)} />}
    </section>
  )
}

/**
 * Mounted only while an asset is chosen. The dialog frame and title appear at once, and the
 * skeleton stands in the body until the viewer's code has arrived. `onClose` is also passed inward
 * as `onEscape`, so the viewer can close the dialog itself.
 */
const WorkspaceMaterialPreviewDialog = ({ asset, onClose }: { asset: WorkspaceMaterialAsset; onClose: () => void }) => (
  <Dialog
    open
    onOpenChange={onClose}
    title={<EllipsisText>{asset.title || '素材预览'}</EllipsisText>}
    description={<span className="sr-only">预览所选工作区素材</span>}
    width={960}
    height="85vh"
    bodyClassName="flex flex-col rounded-b-xl border-t p-0"
  >
    <Suspense fallback={<DialogLoadingSkeleton label="正在读取素材" className="p-5" />}>
      <WorkspaceMaterialPreview asset={asset} onEscape={onClose} />
    </Suspense>
  </Dialog>
)
