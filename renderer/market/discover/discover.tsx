/*
 * Frames the three markets with a tab bar whose selected tab is worked out from the URL and not
 * held in state. Choosing a tab only navigates; the router then fills the outlet, and the new path
 * marks the tab.
 */
import { Bot } from 'lucide-react'
import { Outlet, useLocation, useNavigate } from 'react-router'
import { Button, Tabs } from '../../ui'

const DISCOVER_TABS = [
  { label: '伙伴市场', value: '/discover/partners' },
  { label: '应用商店', value: '/discover/apps' },
  { label: '技能市场', value: '/discover/skills' },
]

/**
 * Matching by prefix keeps a tab selected on deeper paths: '/discover/apps/12' gives
 * '/discover/apps'. A path that fits no tab selects the partners.
 */
const resolveDiscoverTab = (pathname: string): string =>
  DISCOVER_TABS.find(({ value }) => pathname.startsWith(value))?.value ?? '/discover/partners'

/** The capability centre: a tab for each of the three markets. */
export function Discover() {
  const navigate = useNavigate()
  const { pathname } = useLocation()
  return (
    <div className="relative h-full">
      <Button
        variant="ghost"
        size="sm"
        icon={<Bot />}
        onClick={() => navigate('/ai-agents')}
        className="absolute top-2 right-4 font-normal text-muted-foreground"
      >
        智能体库
      </Button>
      <Tabs
        label="能力中心"
        items={DISCOVER_TABS}
        value={resolveDiscoverTab(pathname)}
        onValueChange={path => navigate(path)}
        className="flex h-full flex-col [&>[role=tablist]]:px-6 [&>[role=tablist]]:pt-2"
        panelClassName="min-h-0 flex-1"
      >
        <Outlet />
      </Tabs>
    </div>
  )
}
