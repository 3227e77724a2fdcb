/*
 * Lists a session's files in groups that fold, with one row per file that opens its preview. The
 * artifacts are grouped at the top and handed down through ArtifactGroup to ArtifactRow, and the
 * actions and the preview callback travel along unchanged. Folding and expanding are the state of
 * each group, while each picture row decides for itself when its thumbnail is due. Nothing here
 * changes the artifacts; what the user does goes out through the callbacks.
 */
import { ChevronRight, PackageOpen, Plus } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { readArtifactThumbnail } from '../../conversation/artifacts/artifact-files'
import {
  type ArtifactView,
  getArtifactDisplayTitle,
  isArtifactAvailable,
} from '../../conversation/artifacts/artifact-view'
import { useArtifactRead } from '../../conversation/artifacts/use-artifact-read'
import { Button, cn, EmptyState, IconButton, ScrollArea } from '../../ui'
import { groupSessionArtifacts, SESSION_ARTIFACT_GROUPS } from './artifact-groups'
import {
  ArtifactKindIcon,
  ArtifactSizeLine,
  actOrTell,
  type SidebarArtifactActions,
  SidebarArtifactMenu,
} from './sidebar-artifact'

/**
 * A longer group starts with this many rows and a button for the others.
 */
const DEFAULT_GROUP_VISIBLE_COUNT = 5

interface ListProps {
  artifacts: readonly ArtifactView[]
  actions: SidebarArtifactActions
  onArtifactPreview: (artifact: ArtifactView) => void
}

export const EmptyArtifacts = () => (
  <EmptyState
    className="flex-1"
    picture={<PackageOpen />}
    title="暂无产物"
    description="任务生成的文件会显示在这里。"
  />
)

/** The list of delivered files. */
export function SessionArtifactOverview({ artifacts, ...rest }: ListProps) {
  // Regrouped only when the array itself is a new one. Changing the same array in place would
  // leave the old groups on screen.
  const groups = useMemo(() => groupSessionArtifacts(artifacts), [artifacts])
  return (
    <ScrollArea className="flex-1 px-2 pt-1 pb-3">
      {SESSION_ARTIFACT_GROUPS.map(({ key, label }) => {
        // A group without files has no key in the map, so neither its heading nor an empty list is
        // drawn.
        const group = groups.get(key)
        return group && <ArtifactGroup key={key} label={label} artifacts={group} {...rest} />
      })}
    </ScrollArea>
  )
}

function ArtifactGroup({ label, artifacts, ...rest }: ListProps & { label: string }) {
  const [isFolded, setFolded] = useState(false)
  // Kept apart from the folding, so a group that is folded and opened again shows as many rows as
  // before.
  const [isExpanded, setExpanded] = useState(false)
  // With 8 files this is 3 and the button offers 3 more. With 5 or fewer it is zero or negative,
  // and there is no button.
  const further = artifacts.length - DEFAULT_GROUP_VISIBLE_COUNT
  return (
    <>
      <button
        type="button"
        aria-expanded={!isFolded}
        onClick={() => setFolded(!isFolded)}
        className="flex h-8 w-full items-center gap-1.5 rounded-md px-2 font-medium transition-colors hover:bg-hover"
      >
        <ChevronRight className={cn('size-3.5 text-muted-foreground transition-transform', !isFolded && 'rotate-90')} />
        {label}
        <span className="min-w-4.5 rounded-full bg-foreground-5 px-1.5 font-normal text-muted-foreground text-xs tabular-nums">
          {artifacts.length}
        </span>
      </button>
      {!isFolded && (
        <ul aria-label={label}>
          {(isExpanded ? artifacts : artifacts.slice(0, DEFAULT_GROUP_VISIBLE_COUNT)).map(artifact => (
            <ArtifactRow key={artifact.id} artifact={artifact} {...rest} />
          ))}
        </ul>
      )}
      {!isFolded && further > 0 && (
        <Button variant="ghost" size="sm" className="mt-1 w-full" onClick={() => setExpanded(!isExpanded)}>
          {isExpanded ? '收起' : `展开更多（${further}）`}
        </Button>
      )}
    </>
  )
}

function ArtifactRow({
  artifact,
  actions,
  onArtifactPreview,
}: Omit<ListProps, 'artifacts'> & { artifact: ArtifactView }) {
  const title = getArtifactDisplayTitle(artifact)
  // Optional: without this callback the row has no button for adding the file to the dialog.
  const { onArtifactAddToDialog } = actions
  return (
    <SidebarArtifactMenu artifact={artifact} actions={actions}>
      <li
        title={title}
        className="flex h-14 items-center rounded-lg pr-2 transition-colors [content-visibility:auto] hover:bg-hover data-[state=open]:bg-hover"
      >
        <button
          type="button"
          aria-label={`预览 ${title}`}
          onClick={() => onArtifactPreview(artifact)}
          className="flex h-full min-w-0 flex-1 items-center gap-2.5 rounded-lg px-2 text-left -outline-offset-2"
        >
          <SessionArtifactListVisual artifact={artifact} />
          <span className="min-w-0 flex-1">
            <span className="block truncate">{title}</span>
            <ArtifactSizeLine artifact={artifact} />
          </span>
        </button>
        {onArtifactAddToDialog && (
          <IconButton
            label={`引用 ${title} 到对话`}
            tooltip="引用到对话"
            icon={<Plus />}
            disabled={!isArtifactAvailable(artifact)}
            onClick={() => actOrTell(onArtifactAddToDialog, artifact, '添加引用失败')}
          />
        )}
      </li>
    </SidebarArtifactMenu>
  )
}

/** A picture is read whole, so only once its row has come into sight. */
function SessionArtifactListVisual({ artifact }: { artifact: ArtifactView }) {
  const square = useRef<HTMLSpanElement>(null)
  const [wasSeen, setSeen] = useState(false)
  // Only an available image gets a thumbnail. Any other file is neither observed nor read here and
  // keeps its icon.
  const isPicture = artifact.kind === 'image' && isArtifactAvailable(artifact)
  useEffect(() => {
    // Once seen, a picture needs no observer. Setting wasSeen runs the effect again, whose cleanup
    // disconnects the old observer, and this line keeps a new one from being made. Scrolling away
    // therefore doesn't undo it.
    if (!square.current || !isPicture || wasSeen) return
    // An observer also reports right after it starts, often for a row that is out of sight. That
    // sets false again, which changes nothing, and the observing goes on until an entry
    // intersects.
    const observer = new IntersectionObserver(entries => setSeen(entries.some(entry => entry.isIntersecting)))
    observer.observe(square.current)
    return () => observer.disconnect()
  }, [isPicture, wasSeen])
  // A hook can't be called conditionally, so undefined stands for a picture that isn't due yet.
  // Until a value has arrived and loading is over, the icon fills the square.
  const { loading, value } = useArtifactRead(isPicture && wasSeen ? artifact : undefined, readArtifactThumbnail)
  return (
    <span
      ref={square}
      className="flex size-11 shrink-0 items-center justify-center overflow-hidden rounded-md bg-foreground-3"
    >
      {value && !loading ? (
        <img src={value} alt="" draggable={false} decoding="async" className="size-full object-cover" />
      ) : (
        <ArtifactKindIcon artifact={artifact} />
      )}
    </span>
  )
}
