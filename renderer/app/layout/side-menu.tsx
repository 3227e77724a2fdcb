/*
 * Draws the left navigation from the route table and marks the entry that matches the current
 * address. The entries are split into a top and a bottom group when the module loads, and both
 * groups go through the same renderer. Whether the menu is unfolded is decided by the parent; this
 * code only asks for folding through the callback. The code of the AI session page is requested
 * early, by a timer and by signs that an entry is about to be used.
 */
import { useEffect } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { preloadAiSessionPage } from '../../shell/lazy-pages'
import { cn } from '../../ui'
import { leftMenuRouters } from '../left-menu'
import logo from '../pictures/logo.svg'
import { AccountPopover } from './account-popover'
import { getMenus, getSelectedMenuKey, isAiSessionRoute, type MenuPlace } from './menu-entries'

const PRELOAD_AFTER = 800

/**
 * Computed once per load, so a route added to the table later would not appear.
 */
const topMenus = getMenus('top', leftMenuRouters)
const bottomMenus = getMenus('bottom', leftMenuRouters)

interface LeftMenuProps {
  expanded: boolean
  /** Given where the menu lies over the page. */
  onFold?: () => void
}

/**
 * The presence of `onFold` switches the layout: without it the menu is a column that takes width
 * from the page, with it the menu is positioned absolutely over the page.
 */
export function LeftMenu({ expanded, onFold }: LeftMenuProps) {
  // Waits 800 ms after mounting, so that the preload does not compete with the first render.
  // Unmounting earlier cancels it.
  useEffect(() => {
    const timer = setTimeout(preloadAiSessionPage, PRELOAD_AFTER)
    return () => clearTimeout(timer)
  }, [])
  // Escape folds the menu only while it is open as an overlay. The listener sits on the window,
  // where bubbling ends, so an inner handler that used the key and called `preventDefault` keeps
  // the menu open.
  useEffect(() => {
    if (!expanded || !onFold) return
    const foldOnEscape = ({ key, defaultPrevented }: KeyboardEvent) => {
      if (key === 'Escape' && !defaultPrevented) onFold()
    }
    window.addEventListener('keydown', foldOnEscape)
    return () => window.removeEventListener('keydown', foldOnEscape)
  }, [expanded, onFold])
  // Folding shrinks the nav instead of unmounting it, which lets width and opacity animate.
  // `inert` then keeps focus and clicks out of the invisible buttons. The inner column keeps its
  // full width, so labels are clipped and do not rewrap during the animation.
  const menu = (
    <nav
      aria-label="主导航"
      inert={!expanded}
      className={cn(
        'window-drag shrink-0 overflow-hidden transition-[width,opacity] duration-180 ease-out',
        expanded ? 'w-45' : 'w-0 opacity-0',
        onFold && 'absolute inset-y-0 left-0 z-(--z-panel) overflow-y-auto rounded-r-xl bg-chrome shadow-layer',
      )}
    >
      <div className="flex h-full w-45 flex-col px-2 pb-2">
        <div role="img" aria-label="Korvane" className="flex h-11 items-center gap-2 px-2">
          <img src={logo} alt="" width={24} height={24} draggable={false} />
          <span className="font-semibold text-base">Korvane</span>
        </div>
        <MenuGroup menus={topMenus} />
        <div className="flex-1" />
        <MenuGroup menus={bottomMenus} />
        <AccountPopover />
      </div>
    </nav>
  )
  return (
    <>
      {menu}
      {expanded && onFold && <div className="absolute inset-0 z-(--z-panel)" onPointerDown={onFold} />}
    </>
  )
}

function MenuGroup({ menus }: { menus: MenuPlace[] }) {
  const navigate = useNavigate()
  const selected = getSelectedMenuKey(useLocation().pathname)
  return (
    <div className="flex flex-col gap-0.5 py-1 empty:hidden">
      {menus.map(({ key, path, parentPath, name, icon }) => {
        // Undefined for other routes, which leaves their hover and focus handlers unset.
        const preload = isAiSessionRoute(path, parentPath) ? preloadAiSessionPage : undefined
        return (
          <button
            key={key}
            type="button"
            aria-current={key === selected ? 'page' : undefined}
            onPointerEnter={preload}
            onFocus={preload}
            onClick={() => {
              preload?.()
              // Keys double as addresses. `/discover` alone would land on its index route, which
              // redirects to the partners page, so the click goes there directly.
              void navigate(key === '/discover' ? '/discover/partners' : key)
            }}
            className="flex h-8 select-none items-center gap-2.5 rounded-md px-2.5 text-left transition-colors hover:bg-hover active:bg-pressed aria-[current=page]:bg-background aria-[current=page]:font-medium aria-[current=page]:shadow-card [&>svg]:size-4 [&>svg]:shrink-0 [&>svg]:text-muted-foreground aria-[current=page]:[&>svg]:text-brand"
          >
            {icon}
            <span className="truncate">{name}</span>
          </button>
        )
      })}
    </div>
  )
}
