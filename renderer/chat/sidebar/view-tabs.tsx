/*
 * Shows the sidebar's views as tabs with a marker that slides behind the active one, or as a plain
 * heading when there is just one view. The view shown comes from the parent, and a click is
 * reported through `onPick`.
 */
import { Activity, PackageOpen, Sparkles } from 'lucide-react'
import { Tabs } from 'radix-ui'

export type SidebarView = 'capability' | 'run' | 'outputs'

const SIDEBAR_VIEWS = {
  capability: { label: '能力', icon: <Sparkles /> },
  run: { label: '运行', icon: <Activity /> },
  outputs: { label: '产物', icon: <PackageOpen /> },
}

interface ViewTabsProps {
  views: readonly SidebarView[]
  view: SidebarView
  /**
   * Shown on the `run` tab when above 0. The badge is keyed by this number, so a new count mounts
   * a new badge and its entrance plays again.
   */
  runBadgeCount: number
  /** Also of the view that is shown already. */
  onPick: (view: SidebarView) => void
}

/**
 * Shares its width, `w-21`, with the sliding marker. The marker moves by percent of its own width,
 * so the two must stay equal and the tabs must have no gap between them.
 */
const TAB_LOOK = 'relative flex h-7 w-21 items-center justify-center gap-1.5 rounded-md [&>svg]:size-4'

/** Chooses what the sidebar shows, inside its `Tabs.Root`. */
export function ViewTabs({ views, view, runBadgeCount, onPick }: ViewTabsProps) {
  // A lone view needs no choice, and no `Tabs.List` is drawn for it.
  if (views.length === 1) {
    const { icon, label } = SIDEBAR_VIEWS[view]
    return (
      <p className={`${TAB_LOOK} font-medium`}>
        {icon}
        {label}
      </p>
    )
  }
  // `view` must be one of `views`: the third gives index 2 and moves the marker by 200%, but a
  // view that isn't listed gives -1 and moves it out to the left.
  return (
    <Tabs.List aria-label="侧栏视图" className="relative flex">
      <span
        aria-hidden
        className="absolute h-7 w-21 rounded-md bg-foreground-5 transition-transform duration-220 ease-out"
        style={{ transform: `translateX(${views.indexOf(view) * 100}%)` }}
      />
      {views.map(key => (
        <Tabs.Trigger
          key={key}
          value={key}
          onClick={() => onPick(key)}
          className={`${TAB_LOOK} text-muted-foreground transition-colors hover:text-foreground aria-selected:font-medium aria-selected:text-foreground`}
        >
          {SIDEBAR_VIEWS[key].icon}
          {SIDEBAR_VIEWS[key].label}
          {key === 'run' && runBadgeCount > 0 && (
            <span
              key={runBadgeCount}
              role="status"
              className="fade-in-0 zoom-in-60 min-w-4 animate-in rounded-full bg-brand px-1 font-medium text-[10px] text-brand-foreground leading-4 tabular-nums duration-200"
            >
              {runBadgeCount}
              <span className="sr-only">个问题等待处理</span>
            </span>
          )}
        </Tabs.Trigger>
      ))}
    </Tabs.List>
  )
}
