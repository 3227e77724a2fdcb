/*
 * Draws the right column of the chat page: a width that can be dragged or made full screen, tabs
 * for up to three views, and in the outputs view either the list of files or a preview.
 * useSidebarFrame supplies the sizes and the drag handlers, useView decides which view is in
 * front, and Outputs picks what that view holds. The open preview belongs to the caller: its id
 * comes in as a prop, and changes go out through callbacks. The content is mounted only while the
 * sidebar is open, but the column stays mounted, so that its width and opacity can glide.
 */
import { Maximize2, Minimize2 } from 'lucide-react'
import { AnimatePresence, motion, useReducedMotion } from 'motion/react'
import { Tabs } from 'radix-ui'
import { type ReactNode, useRef, useState } from 'react'
import type { ArtifactView } from '../../conversation/artifacts/artifact-view'
import { cn, IconButton, ScrollArea } from '../../ui'
import { EmptyArtifacts, SessionArtifactOverview } from './artifact-overview'
import { ContextSidebarPreviewPanel } from './preview-panel'
import type { SidebarArtifactActions } from './sidebar-artifact'
import { useSidebarFrame } from './use-sidebar-frame'
import { type SidebarView, ViewTabs } from './view-tabs'

export interface ContextSidebarProps extends SidebarArtifactActions {
  open: boolean
  onClose: () => void
  /** A panel that is not given has no tab. This one scrolls by itself. */
  capabilityPanel?: ReactNode
  runPanel?: ReactNode
  runBadgeCount?: number
  sessionArtifacts: readonly ArtifactView[]
  /** The partner's folder, in which the relative paths of a document begin. */
  workspacePath?: string
  previewTabs: readonly ArtifactView[]
  /** Null shows the list. */
  activePreviewTabId: string | null
  onArtifactPreview: (artifact: ArtifactView) => void
  onPreviewTabActivate: (tabId: string | null) => void
  onPreviewTabClose: (tabId: string) => void
  onBackToList?: () => void
}

/** The right column of the chat page. Its parent is the page's row, which has to be positioned. */
export function ContextSidebar(props: ContextSidebarProps) {
  const { open, capabilityPanel, runPanel, runBadgeCount = 0, sessionArtifacts, previewTabs } = props
  // Handed to useSidebarFrame and attached to the aside, which is the element that gets the width.
  const frame = useRef<HTMLElement>(null)
  const { columnWidth, width, isOver, isDragging, isFullscreen, setFullscreen, handleEvents } = useSidebarFrame(
    frame,
    open,
    props.onClose,
  )
  // Undefined when the id is null, and also when it names a tab that is no longer among
  // previewTabs. Either way the list is shown.
  const previewed = previewTabs.find(({ id }) => id === props.activePreviewTabId)
  // The starting view is read at the first render only. A capability panel that arrives later gets
  // its tab, but doesn't come to the front.
  const [view, pick] = useView(capabilityPanel ? 'capability' : 'outputs', sessionArtifacts.length > 0, previewed)
  // Keeps the fixed order and drops each view whose panel is missing: without runPanel the tabs
  // are capability and outputs. Outputs has no panel of its own to depend on, so it is always
  // there.
  const views = (['capability', 'run', 'outputs'] as const).filter(
    key => ({ capability: capabilityPanel, run: runPanel, outputs: true })[key],
  )
  // Without a handler from the caller, activating null has the same effect, since no tab matches
  // it.
  const backToList = props.onBackToList ?? (() => props.onPreviewTabActivate(null))
  // No transition during a drag, or the column would trail the pointer by up to 300 ms.
  const glide = !isDragging && 'transition-[width,opacity] duration-300 ease-[cubic-bezier(0.25,1,0.5,1)]'
  // For users who ask for reduced motion the views change without a fade.
  const fade = { duration: useReducedMotion() ? 0 : 0.16 }

  return (
    <>
      {/* Holds its place in the row, so that the conversation keeps its width under the full screen. */}
      <div className={cn('shrink-0', glide)} style={{ width: columnWidth }} />
      <aside
        ref={frame}
        aria-label="侧边栏"
        inert={!open}
        className={cn(
          'absolute inset-y-0 right-0 z-20 bg-background',
          glide,
          !isFullscreen && 'border-l',
          // The page's own header stays free, with the button that closes it.
          isOver && !isFullscreen && 'top-12 rounded-tl-xl border-t shadow-layer',
          !open && 'opacity-0',
        )}
        style={{ width: isFullscreen ? '100%' : width }}
      >
        {open && !isFullscreen && (
          <hr
            aria-orientation="vertical"
            aria-label="拖拽调整侧边栏宽度"
            {...handleEvents}
            className={cn(
              'absolute inset-y-0 -left-[3.5px] z-10 h-full w-1.5 cursor-col-resize touch-none border-0 transition-colors hover:bg-brand/25',
              isDragging && 'bg-brand/25',
            )}
          />
        )}
        {open && (
          <Tabs.Root value={view} activationMode="manual" className="flex h-full flex-col overflow-hidden">
            <div className="flex h-12 shrink-0 items-center justify-between pr-3 pl-2">
              <ViewTabs
                views={views}
                view={view}
                runBadgeCount={runBadgeCount}
                onPick={picked => {
                  // Pressing the outputs tab while it is already in front leads from the preview
                  // back to the list. Coming from another view, the same press keeps the preview
                  // that was open.
                  if (picked === 'outputs' && view === picked && previewed) backToList()
                  pick(picked)
                }}
              />
              <IconButton
                label={isFullscreen ? '退出全屏' : '全屏显示'}
                icon={isFullscreen ? <Minimize2 /> : <Maximize2 />}
                tooltipSide="bottom"
                onClick={() => setFullscreen(!isFullscreen)}
              />
            </div>
            <Tabs.Content value={view} tabIndex={-1} className="min-h-0 flex-1 outline-none">
              <AnimatePresence mode="wait" initial={false}>
                <motion.div
                  key={view}
                  initial={{ opacity: 0, y: 4 }}
                  animate={{ opacity: 1, y: 0 }}
                  exit={{ opacity: 0, y: -4 }}
                  transition={fade}
                  className="flex h-full flex-col"
                >
                  {view === 'capability' && capabilityPanel}
                  {view === 'run' && <ScrollArea className="flex-1 p-2">{runPanel}</ScrollArea>}
                  {view === 'outputs' && (
                    <Outputs
                      {...props}
                      previewed={previewed}
                      onBackToList={backToList}
                      onEscape={() => setFullscreen(false)}
                    />
                  )}
                </motion.div>
              </AnimatePresence>
            </Tabs.Content>
          </Tabs.Root>
        )}
      </aside>
    </>
  )
}

/** The first files bring their view forward unless the user has picked one; a preview always does. */
function useView(first: SidebarView, hasArtifacts: boolean, previewed: ArtifactView | undefined) {
  // A preview that is already open at the first render comes before the starting view.
  const [view, setView] = useState(previewed ? 'outputs' : first)
  // Set by the first pick and not released while the sidebar stays mounted.
  const [isPinned, setPinned] = useState(false)
  // The inputs as they were at the last change, kept to tell a change from a mere new render.
  const [seen, setSeen] = useState({ hasArtifacts, previewed })
  // Setting state during the render makes React render again at once, so the old view isn't
  // painted first. setSeen has to come with it: it makes the comparison equal the next time, and
  // without it the renders would never end.
  if (seen.hasArtifacts !== hasArtifacts || seen.previewed !== previewed) {
    setSeen({ hasArtifacts, previewed })
    // Only the step from no files to some counts. Further files don't move the view.
    const areFirstFiles = hasArtifacts && !seen.hasArtifacts
    // Closing a preview makes previewed undefined, which fails the first test, so the view stays
    // where it is. Previews are compared by identity, and going from one open file to another
    // counts as a new one.
    if ((previewed && previewed !== seen.previewed) || (areFirstFiles && !isPinned)) setView('outputs')
  }
  const pick = (picked: SidebarView) => {
    setPinned(true)
    setView(picked)
  }
  return [view, pick] as const
}

interface OutputsProps extends ContextSidebarProps {
  previewed: ArtifactView | undefined
  onBackToList: () => void
  onEscape: () => void
}

function Outputs(props: OutputsProps) {
  const { previewed, sessionArtifacts, onArtifactDelete, onPreviewTabClose } = props
  // The caller's actions, with deletion wrapped so that it also closes the file's tab. If the
  // caller gives no onArtifactDelete, it stays undefined here, so a check for its presence still
  // works.
  const actions: SidebarArtifactActions = {
    ...props,
    onArtifactDelete:
      onArtifactDelete &&
      (async artifact => {
        // Awaited, so the tab closes only after the deletion has gone through. A rejection skips
        // the closing and reaches whoever called the action.
        await onArtifactDelete(artifact)
        onPreviewTabClose(artifact.id)
      }),
  }
  // Checked before the empty list, so a preview can be shown even if the session has no files.
  if (previewed) {
    return (
      <ContextSidebarPreviewPanel
        artifact={previewed}
        actions={actions}
        previewTabs={props.previewTabs}
        workspacePath={props.workspacePath}
        onBackToList={props.onBackToList}
        onActivateTab={props.onPreviewTabActivate}
        onCloseTab={onPreviewTabClose}
        onEscape={props.onEscape}
      />
    )
  }
  if (sessionArtifacts.length === 0) return <EmptyArtifacts />
  return (
    <SessionArtifactOverview
      artifacts={sessionArtifacts}
      actions={actions}
      onArtifactPreview={props.onArtifactPreview}
    />
  )
}
