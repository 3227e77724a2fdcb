// The pages of the left menu. Apart from `index.ts`, since the first script would hold all that stands there.
import { lazyView } from './lazy-view'

/**
 * `lazyView` gets a function, so the import starts only when the page is drawn. These calls must
 * stay at module level: within a component each render would make a new component type, and the
 * page would lose its state.
 */
export const Discover = lazyView(async () => (await import('./discover/discover')).Discover)
export const DigitalHumanShop = lazyView(async () => (await import('./discover/partner-market')).DigitalHumanShop)
export const AppShop = lazyView(async () => (await import('./apps/app-shop')).AppShop)
export const SkillMarket = lazyView(async () => (await import('./skills/skill-market')).SkillMarket)
export const AppManage = lazyView(async () => (await import('./apps/app-manage')).AppManage)
export const ScheduledTaskPage = lazyView(
  async () => (await import('./schedules/scheduled-task-page')).ScheduledTaskPage,
)
export const RunLog = lazyView(async () => (await import('./run-log/run-log')).RunLog)

/**
 * The placeholder stands until the code is there; the pages above stay blank meanwhile.
 */
export const AgentLibraryPage = lazyView(
  async () => (await import('./agents/agent-library-page')).AgentLibraryPage,
  <p role="status" className="py-24 text-center text-muted-foreground">
    正在加载智能体…
  </p>,
)
