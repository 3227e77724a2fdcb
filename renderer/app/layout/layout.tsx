/*
 * Builds the frame around the signed-in pages, with the routed page in the outlet. On mounting it
 * starts loading the workspaces and listens for messages about a full disk or a damaged database,
 * which become toasts. The address decides the shape: the flow editor loses menu, toggle and card.
 * The sidebar state is shared by the header button, the menu and the margin of the card.
 */
import { PanelLeft } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { Outlet, useLocation, useNavigate } from 'react-router'
import { pushes } from '../../../common/ipc/channels/pushes'
import { mainWindow } from '../../../common/ipc/channels/system'
import { call, onPush } from '../../shell/bridge/call'
import { tellOfCutOffWork } from '../../shell/feedback/cut-off-work'
import { appToast } from '../../shell/feedback/toast'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { cn, IconButton } from '../../ui'
import { GlobalRunningBar } from '../running-apps/running-bar'
import { AppUpdateNotice } from '../window/app-update-notice'
import { ChromeMissingDialog } from '../window/chrome-missing-dialog'
import { ContactUs } from '../window/contact-us'
import { drawsWindowControls, hasButtonsInPage } from '../window/frame'
import { WindowControls } from '../window/window-controls'
import { SessionExpiredDialog } from './session-expired-dialog'
import { LeftMenu } from './side-menu'
import { useSidebarExpanded } from './use-sidebar-expanded'

const WAITING_FOR_ROOM = '磁盘空间不足，有内容还没能保存。请清理磁盘，之后会自动保存。'

const DAMAGED = 'Korvane 的数据文件有一处损坏。重新启动后会自动修复，并找回能找回的内容。'
/**
 * Needs nothing from the component, so the effect below can pass it on directly. The restart
 * happens only when the toast's button is pressed.
 */
const offerRestart = () =>
  appToast.lastingWarning(DAMAGED, { label: '重新启动', onClick: () => void call(mainWindow.restart) })

/** Header, menu and the page in its card. The flow editor has the whole width for itself. */
export function Layout() {
  const { pathname } = useLocation()
  const navigate = useNavigate()
  // On a narrow window the toggle is also handed to the menu, so that it can fold itself. The card
  // then keeps its left margin even with the menu expanded.
  const { expanded, isNarrow, toggle: toggleSidebar } = useSidebarExpanded()
  // The page scrolls inside this element and not in the window, so going back to the top has to
  // act on it.
  const content = useRef<HTMLElement>(null)
  // Matches by prefix, so addresses below the editor's own get the wide form too.
  const isFlowEditor = pathname.startsWith('/taskFlowChart')

  // The store keeps what went wrong for the pages that show the lists.
  useEffect(() => void workSpaceStore.bootstrap().catch(() => {}), [])
  // What this call returns becomes the effect's cleanup, as with the two listeners below, so a new
  // `navigate` ends the earlier registration before the next begins.
  useEffect(() => tellOfCutOffWork(navigate), [navigate])
  useEffect(() => onPush(pushes.diskFull, () => appToast.error(WAITING_FOR_ROOM)), [])
  useEffect(() => onPush(pushes.databaseDamaged, offerRestart), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new page begins at its top.
  useEffect(() => void content.current?.scrollTo(0, 0), [pathname])

  // Dialogs and the running bar come after the page area, so they stay mounted when the outlet
  // shows another page.
  return (
    <div
      className="window-fill flex flex-col overflow-hidden"
      // Canvas and panels need their room beside each other.
      style={isFlowEditor ? { minWidth: '60rem', minHeight: '36rem' } : undefined}
    >
      <header className="window-drag flex h-9 shrink-0 items-center gap-1 pl-2">
        {!isFlowEditor && (
          <IconButton
            label={expanded ? '收起侧栏' : '展开侧栏'}
            icon={<PanelLeft />}
            tooltipSide="bottom"
            className={cn(hasButtonsInPage && 'ml-20')}
            onClick={toggleSidebar}
          />
        )}
        <div className={cn('ml-auto flex items-center gap-1', !drawsWindowControls && 'pr-2')}>
          <AppUpdateNotice />
          <ContactUs />
          {drawsWindowControls && <WindowControls className="ml-1" />}
        </div>
      </header>
      <div className="relative flex min-h-0 flex-1">
        {!isFlowEditor && <LeftMenu expanded={expanded} onFold={isNarrow ? toggleSidebar : undefined} />}
        <main
          ref={content}
          className={cn(
            'min-w-0 flex-1 overflow-y-auto overflow-x-hidden bg-background',
            !isFlowEditor && 'mr-2 mb-2 rounded-xl border shadow-card',
            !isFlowEditor && (isNarrow || !expanded) && 'ml-2',
          )}
        >
          <Outlet />
        </main>
      </div>
      <SessionExpiredDialog />
      <GlobalRunningBar />
      <ChromeMissingDialog />
    </div>
  )
}
