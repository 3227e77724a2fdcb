import { stripMarkdown } from '../turn-card/plain-text'
import { getVisibleText } from './short-text'
import type { ConversationTimelineView, TurnActivityView } from './timeline-types'
import { flattenHiddenProcessItems, getToolGroupName } from './tool-groups'

// One line stands for all steps of a turn: what the agent does while it runs, and what it did afterwards.

const COMPLETED_LIMIT = 46

export type RuntimePhase = 'complete' | 'streaming' | 'pending' | 'tool_active' | 'awaiting'

interface RuntimePreviewInput {
  /** The turn's activities. */
  items?: readonly TurnActivityView[]
  /** Whether the answer is being written and can be seen. */
  hasAssistantContent: boolean
  /** Whole seconds since the turn began. */
  elapsedSeconds: number
  isLoading: boolean
  /** The turn goes on when the user has answered. */
  isAsked?: boolean
  /** What the message waits for before it is sent. No model knows of it yet. */
  preparation?: string
}

/** Nothing is done meanwhile, however long it takes. */
export const WAITS_FOR_USER = '等待你的回应'

export interface RuntimePreviewState {
  phase: RuntimePhase
  /** The words, and the seconds where they are counted. */
  label: string
  /** The label without its seconds, which change while the words stay. */
  words: string
  /** Absent where no time is counted. */
  seconds?: number
  runningTools: string[]
}

type ActivityStatus = 'running' | 'error' | 'completed' | 'pending'

export function getActivityStatus(activity: TurnActivityView): ActivityStatus {
  if (activity.kind === 'tool_group') {
    const has = (status: string) => activity.items.some(item => item.status === status)
    return has('loading') ? 'running' : has('error') ? 'error' : 'completed'
  }
  const { status, reasoningLoading } = activity
  if (status === 'loading' || reasoningLoading) return 'running'
  if (status === 'error') return 'error'
  return status === 'success' ? 'completed' : 'pending'
}

export function getHiddenItemTitle(activity: TurnActivityView): string {
  switch (activity.kind) {
    case 'tool_group':
      return getToolGroupName(activity.prefix, activity.items.length)
    case 'reasoning':
      return '思考中'
    case 'thought':
      return '整理思路'
    case 'agent-run':
      return activity.agentRun?.name || activity.title || '智能体运行'
    default:
      return activity.title || activity.content || '处理中'
  }
}

/** What the agent is busy with, else its last step. */
export function getLatestHiddenItem(activities: readonly TurnActivityView[]): TurnActivityView | undefined {
  const running = activities.findLast(activity => getActivityStatus(activity) === 'running')
  if (running?.kind === 'tool_group') return running.items.findLast(({ status }) => status === 'loading')
  return running ?? activities.at(-1)
}

export const getRunningToolNames = (activities: readonly TurnActivityView[]): string[] =>
  flattenHiddenProcessItems(activities).flatMap(({ kind, status, title, description, agentRun }) => {
    if (kind === 'tool' && status === 'loading') return [title || description || '工具']
    return kind === 'agent-run' && agentRun?.status === 'running' ? [agentRun.name || title || 'Agent'] : []
  })

/** The first step says what the turn was about. */
export function getCompletedHiddenLayerLabel([first]: readonly TurnActivityView[]): string {
  if (!first) return '思考与工具调用'
  return getVisibleText(plainStart(getStepText(first)), COMPLETED_LIMIT) ?? getHiddenItemTitle(first)
}

/** More than a line can show. */
const plainStart = (text = ''): string => stripMarkdown(text.slice(0, 400))

function getStepText(activity: TurnActivityView): string | undefined {
  if (activity.kind !== 'tool_group') {
    const { kind, title, description, content } = activity
    return kind === 'reasoning' || kind === 'thought' ? content : title || description || content
  }
  const [tool] = activity.items
  return activity.prefix === 'workspace' ? undefined : tool?.title || tool?.description
}

export function deriveRuntimePhase(
  items: readonly TurnActivityView[],
  hasAssistantContent: boolean,
  isLoading: boolean,
): RuntimePhase {
  if (!isLoading) return 'complete'
  if (hasAssistantContent) return 'streaming'
  if (items.length === 0) return 'pending'
  return getRunningToolNames(items).length > 0 ? 'tool_active' : 'awaiting'
}

export function getPendingLabel(elapsedSeconds: number): string {
  if (elapsedSeconds < 2) return '启动中'
  if (elapsedSeconds < 6) return '连接模型'
  return elapsedSeconds < 12 ? '等待首个响应' : '仍在等待模型'
}

export function getRuntimePreviewState(input: RuntimePreviewInput): RuntimePreviewState {
  const { items = [], hasAssistantContent, elapsedSeconds, isLoading, isAsked, preparation } = input
  const phase = deriveRuntimePhase(items, hasAssistantContent, isLoading)
  const runningTools = getRunningToolNames(items)
  const [words, isTimed] =
    isLoading && preparation
      ? [preparation, true]
      : isLoading && isAsked
        ? [WAITS_FOR_USER, false]
        : describePhase(phase, items, runningTools, elapsedSeconds)
  if (!isTimed) return { phase, runningTools, words, label: words }
  return { phase, runningTools, words, seconds: elapsedSeconds, label: `${words} · ${elapsedSeconds}s` }
}

export const getRuntimePreviewLabel = (input: RuntimePreviewInput): string => getRuntimePreviewState(input).label

function describePhase(
  phase: RuntimePhase,
  items: readonly TurnActivityView[],
  runningTools: readonly string[],
  elapsedSeconds: number,
): [words: string, isTimed: boolean] {
  switch (phase) {
    case 'complete':
      return [getCompletedHiddenLayerLabel(items), false]
    case 'streaming':
      return ['回复中', true]
    case 'pending':
      return [getPendingLabel(elapsedSeconds), true]
    case 'tool_active':
      return [`正在执行：${runningTools.slice(0, 2).join('、')}`, true]
    case 'awaiting': {
      const latest = getLatestHiddenItem(items)
      if (latest?.kind === 'reasoning' || latest?.kind === 'thought') {
        const text = isBeingWritten(latest) ? undefined : getVisibleText(plainStart(latest.content))
        return text ? [`思考：${text}`, false] : ['思考中', true]
      }
      if (latest?.kind === 'system' && latest.content && getActivityStatus(latest) === 'running') {
        return [latest.content, true]
      }
      return [latest && getActivityStatus(latest) === 'completed' ? '准备下一步' : '等待模型下一步', true]
    }
  }
}

const isBeingWritten = ({ reasoningLoading, status, isPending }: ConversationTimelineView): boolean =>
  Boolean(reasoningLoading || status === 'loading' || isPending)
