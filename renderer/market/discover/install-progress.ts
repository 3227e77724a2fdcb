/*
 * Turns the state of an install into a percentage and into the texts around it. These are pure
 * functions of the steps and figures passed in, so the panel can call them on every render.
 */
import type { InstallDisplayStep } from '../../shell/partner-creation/install-steps'

/** What a template brings. A figure that is missing is not shown. */
export interface TemplateStats {
  appCount?: number
  agentCount?: number
  scheduleCount?: number
  knowledgeCount?: number
}

/** How much of a row counts while it runs. */
const RUNNING_SHARE = 0.55

/**
 * With four rows, one done and one running, (1 + 0.55) / 4 gives 38.75 and so 39. Several running
 * rows still count as one share, and a row in error adds nothing. An empty list divides 0 by 0,
 * which clampPercent turns into 0.
 */
export function getDigitalHumanLoadingProgressPercent(steps: readonly InstallDisplayStep[]): number {
  const done = steps.filter(({ status }) => status === 'done').length
  const running = steps.some(({ status }) => status === 'running') ? RUNNING_SHARE : 0
  return clampPercent(((done + running) / steps.length) * 100)
}

export const clampPercent = (percent: number): number =>
  Number.isFinite(percent) ? Math.min(100, Math.max(0, Math.round(percent))) : 0

/**
 * A pending or failed row keeps its plain title, as does one without a special title for its
 * status.
 */
export const getStepTitle = (step: InstallDisplayStep): string =>
  (step.status === 'done' && step.doneTitle) || (step.status === 'running' && step.runningTitle) || step.title

export const getStepDescription = (step: InstallDisplayStep): string =>
  (step.status === 'done' && step.doneDescription) ||
  (step.status === 'running' && step.runningDescription) ||
  step.description

/**
 * Only undefined is dropped, so a count of 0 still gets its badge.
 */
export const getStatBadges = (stats: TemplateStats = {}) =>
  [
    { key: 'app', label: 'APP', count: stats.appCount },
    { key: 'agent', label: '智能体', count: stats.agentCount },
    { key: 'schedule', label: '定时', count: stats.scheduleCount },
    { key: 'knowledge', label: '知识', count: stats.knowledgeCount },
  ].filter(({ count }) => count !== undefined)

export function getFooterText(
  steps: readonly InstallDisplayStep[],
  { running, hasError, estimatedSecondsLeft }: { running?: boolean; hasError?: boolean; estimatedSecondsLeft?: number },
): string {
  if (hasError) return '已中断，关闭面板后可重试'
  // A work that takes longer than it should has no time left that would be true.
  if (running) return estimatedSecondsLeft ? `预计剩余 ${estimatedSecondsLeft} 秒` : '正在执行…'
  // The length is checked because every() is true for an empty list, which would then read as
  // finished.
  return steps.length > 0 && steps.every(({ status }) => status === 'done')
    ? '全部步骤已完成'
    : `共 ${steps.length} 个步骤`
}
