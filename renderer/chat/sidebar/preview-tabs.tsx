/*
 * Draws the open artifacts as a row of tabs, each with a trigger, a close button and the sidebar's
 * context menu around both. It keeps no state: the tabs, the active id and the close handler come
 * from the parent. Picking a tab goes through the surrounding `Tabs.Root` by the artifact's id,
 * while closing goes through `onClose` with that same id.
 */
import { X } from 'lucide-react'
import { Tabs } from 'radix-ui'
import { type ArtifactView, getArtifactDisplayTitle } from '../../conversation/artifacts/artifact-view'
import { cn, IconButton } from '../../ui'
import { ArtifactKindIcon, type SidebarArtifactActions, SidebarArtifactMenu } from './sidebar-artifact'

interface ContextSidebarPreviewTabsProps {
  tabs: readonly ArtifactView[]
  activeTabId: string
  actions: SidebarArtifactActions
  onClose: (tabId: string) => void
}

/**
 * As a callback ref it gets null when its element goes away. Being one constant function, it runs
 * when a tab becomes active, not again on each render, so a row the user has scrolled stays put.
 */
const bringIntoSight = (tab: HTMLElement | null) => tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

/** The open files in one line, inside the `Tabs.Root` of the preview panel. */
export const ContextSidebarPreviewTabs = ({ tabs, activeTabId, actions, onClose }: ContextSidebarPreviewTabsProps) => (
  <Tabs.List
    aria-label="已打开产物"
    className="flex min-w-0 flex-1 gap-1 overflow-x-auto [scrollbar-width:none]"
    // Without a scroll bar, a mouse has only its wheel.
    onWheel={event => event.currentTarget.scrollBy(event.deltaY, 0)}
  >
    {tabs.map(tab => {
      const title = getArtifactDisplayTitle(tab)
      // The highlight follows `activeTabId`, not the state of `Tabs.Root`, so both must be given
      // the same id.
      const isActive = tab.id === activeTabId
      return (
        <SidebarArtifactMenu key={tab.id} artifact={tab} actions={actions}>
          <div
            ref={isActive ? bringIntoSight : undefined}
            title={title}
            className={cn(
              'flex h-7 max-w-45 shrink-0 items-center rounded-md pr-0.5 transition-colors',
              isActive ? 'bg-foreground-5' : 'text-muted-foreground hover:bg-hover',
            )}
          >
            <Tabs.Trigger
              value={tab.id}
              className="flex h-full min-w-0 items-center gap-1.5 rounded-md pr-0.5 pl-2 -outline-offset-2 [&>:first-child]:shrink-0"
            >
              <ArtifactKindIcon artifact={tab} size={14} />
              <span className="truncate">{title}</span>
            </Tabs.Trigger>
            <IconButton
              label={`关闭 ${title}`}
              tooltip="关闭"
              icon={<X />}
              size="xs"
              className="-outline-offset-2"
              onClick={() => onClose(tab.id)}
            />
          </div>
        </SidebarArtifactMenu>
      )
    })}
  </Tabs.List>
)
