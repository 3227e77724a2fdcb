// What the chat and partner pages use of the markets. Whatever is large or has a library behind it comes by `import()`.
import { lazyDialog, lazyView } from './lazy-view'

export { getDigitalHumanLoadingProgressPercent } from './discover/install-progress'
export { FilterBar } from './lists/filter-bar'
export { RefreshButton } from './lists/list-page'
export { useSearchText } from './lists/search-text'
export { loadRunTemplate, parseRunParams } from './run-params/run-template'
export { TaskEditModal } from './schedules/lazy-task-editor'
export { type ScheduledTaskEditorData, toScheduledTaskEditorData, toScheduledTaskInput } from './schedules/task-records'
export { tellOfNewTask } from './schedules/tell-of-new-task'
export { ALL_CATEGORY, CATEGORY_OPTIONS } from './skills/skill-categories'
export { SkillList } from './skills/skill-list'
export { type MarketSkill, SkillMarketStore } from './skills/skill-market-store'

/**
 * The caller's `open` decides whether the dialog is mounted at all, so its code is first asked for
 * at the first opening, and its state is gone after closing.
 */
export const AppRunParams = lazyDialog(async () => (await import('./run-params/app-run-params')).AppRunParams)
/**
 * No placeholder is given: the place stays empty until the code has come. A failed fetch is thrown
 * while drawing, so it reaches the nearest error boundary.
 */
export const DigitalHumanInstallPanel = lazyView(
  async () => (await import('./discover/install-panel')).DigitalHumanInstallPanel,
)
/**
 * Like `AppRunParams`, it needs `open` from its caller.
 */
export const RunnableAgentRunModal = lazyDialog(
  async () => (await import('./agents/run-agent-dialog')).RunnableAgentRunModal,
)
