/*
 * Draws one library file as a card with its type, size, date and marks. A click on the card hands
 * the asset to the page for a preview; the buttons open the file, show where it lies, or remove it
 * through the store after a confirmation.
 */
import { ExternalLink, FolderOpen, Trash2 } from 'lucide-react'
import { memo } from 'react'
import { formatBytes } from '../../../common/format-bytes'
import type { WorkspaceMaterialAsset } from '../../../common/partners/material'
import { materialSourceLabel } from '../../../common/partners/material-source'
import { confirm } from '../../shell/feedback/confirm'
import { showTime } from '../../shell/show-time'
import { Badge, Card, cn, IconButton } from '../../ui'
import { materialTypeLook } from './material-labels'
import { type MaterialsStore, openMaterial, revealMaterial } from './materials-store'

const TAGS_SHOWN = 3

interface MaterialCardProps {
  asset: WorkspaceMaterialAsset
  store: MaterialsStore
  onPreview: (asset: WorkspaceMaterialAsset) => void
}

/**
 * `memo` spares the cards a redraw while their props stay the same objects, so `onPreview` should
 * be a stable function; the page passes a state setter.
 */
export const MaterialCard = memo(function MaterialCard({ asset, store, onPreview }: MaterialCardProps) {
  const { label, Icon, tint } = materialTypeLook(asset.type)
  // A set, since the source, the usage and a tag may be the same word and each mark serves as a
  // React key. Source A, usage A and tags B, C, D, E give A, B, C, D. Empty marks are skipped when
  // drawn.
  const marks = new Set([materialSourceLabel(asset.source), asset.usage, ...asset.tags.slice(0, TAGS_SHOWN)])
  const remove = () =>
    confirm({
      title: '移出素材库',
      description: '只会移除素材库中的副本，不会删除原始文件。',
      confirmLabel: '移出',
      intent: 'destructive',
      // The store reports a failure itself and reloads the list after a success.
      onConfirm: () => store.remove(asset.id),
    })
  return (
    <Card
      picture={
        <span className={cn('flex size-10 shrink-0 items-center justify-center rounded-lg', tint)}>
          <Icon className="size-5" />
        </span>
      }
      title={asset.title}
      subtitle={[label, formatBytes(asset.sizeBytes), showTime(asset.createdAt, 'yyyy-MM-dd')]
        .filter(Boolean)
        .join(' · ')}
      onOpen={() => onPreview(asset)}
      footer={
        <>
          <div className="flex min-w-0 flex-1 flex-wrap gap-1">
            {[...marks].map(mark => mark && <Badge key={mark}>{mark}</Badge>)}
          </div>
          <div className="flex shrink-0">
            <IconButton label="打开素材" icon={<ExternalLink />} onClick={() => openMaterial(asset.libraryPath)} />
            <IconButton label="显示位置" icon={<FolderOpen />} onClick={() => revealMaterial(asset.libraryPath)} />
            <IconButton label="移出素材库" icon={<Trash2 />} onClick={remove} />
          </div>
        </>
      }
    />
  )
})
