// This file is loaded with the first page. Whatever is large or has a library behind it comes by `import()`.
import { lazyDialog, lazyView } from './lazy-view'

export { getDigitalHumanLoadingProgressPercent, type TemplateStats } from './discover/install-progress'
export { FilterBar } from './lists/filter-bar'
export { RefreshButton } from './lists/list-page'
export { PagedList } from './lists/paged-list'
export { useSearchText } from './lists/search-text'
export { loadRunTemplate, parseRunParams, type RunTemplate } from './run-params/run-template'
export { describeCron, formatScheduledTime } from './schedules/cron-form'
export { TaskEditModal } from './schedules/lazy-task-editor'
export { type ScheduledTaskEditorData, toScheduledTaskEditorData, toScheduledTaskInput } from './schedules/task-records'
export { SkillCard } from './skills/skill-card'
export { ALL_CATEGORY, CATEGORIES, CATEGORY_OPTIONS, categoryLabel } from './skills/skill-categories'
export { SkillList } from './skills/skill-list'
export {
  getSkillMarketDownload,
  getSkillMarketList,
  SKILL_PAGE_SIZE,
  type SkillMarketItem,
} from './skills/skill-market-client'
export { type MarketSkill, SkillMarketStore } from './skills/skill-market-store'

export const AppRunParams = lazyDialog(async () => (await import('./run-params/app-run-params')).AppRunParams)
export const DigitalHumanInstallPanel = lazyView(
  async () => (await import('./discover/install-panel')).DigitalHumanInstallPanel,
)

export const Discover = lazyView(async () => (await import('./discover/discover')).Discover)
export const DigitalHumanShop = lazyView(async () => (await import('./discover/partner-market')).DigitalHumanShop)
export const AppShop = lazyView(async () => (await import('./apps/app-shop')).AppShop)
export const SkillMarket = lazyView(async () => (await import('./skills/skill-market')).SkillMarket)
export const AppManage = lazyView(async () => (await import('./apps/app-manage')).AppManage)
export const ScheduledTaskPage = lazyView(
  async () => (await import('./schedules/scheduled-task-page')).ScheduledTaskPage,
)
export const RunLog = lazyView(async () => (await import('./run-log/run-log')).RunLog)
export const RunnableAgentRunModal = lazyDialog(
  async () => (await import('./agents/run-agent-dialog')).RunnableAgentRunModal,
)
export { AgentLibraryPage } from './agents/lazy-agent-library'
