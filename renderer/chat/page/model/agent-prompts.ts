/*
 * Builds the texts sent on the user's behalf to start, create, edit or improve an agent or to
 * start an app. Most begin with bracketed tokens that name the skill, agent or app, followed by
 * the request in words. The page later recognizes its own creation and edit messages by comparing
 * their text, so the fixed strings serve as markers too.
 */
import { formatAppMentionToken } from '../../../../common/mentions'
import type { AgentRun, RunnableAgent } from '../../../../common/partners/runnable-agent'
import { isRenderableAppIcon } from '../../../shell/picture-address'

// The messages that the page writes in the user's place. The tokens at their beginning steer the partner.

type NamedAgent = { slug: string; manifest: Pick<RunnableAgent['manifest'], 'name'> }

export const buildWelcomeAgentPrompt = ({ slug, manifest }: NamedAgent): string =>
  `[agent:${slug}] 你好，我想使用「${manifest.name}」开始一个任务。请先问我需要处理的具体内容。`

export function buildWelcomeAppPrompt(app: { appCode: string; appName: string; appIcon?: string | null }): string {
  // A missing or undrawable icon is left out of the token, which then carries just code and name.
  const icon = isRenderableAppIcon(app.appIcon) ? app.appIcon : undefined
  return `${formatAppMentionToken(app.appCode, app.appName, icon)} 帮我开始处理一个任务，请先问我需要处理的具体内容。`
}

/**
 * Recognized only as a whole: with a single character added, `isWrittenByPage` would no longer
 * match it.
 */
export const AGENT_CREATION_PROMPT =
  '[skill:persist-agent] Create a new runnable agent. Confirm goal, inputs, and output only if needed; once enough info is available, persist with runnable_agent_create. Do not query docs/search or write files manually.'

/**
 * Stands in both edit prompts and is what `isWrittenByPage` searches for. A new edit prompt has to
 * contain it unchanged, or it would count as the user's own message.
 */
const EDIT_RULES =
  '最后使用 runnable_agent_update 持久化更新。不要查询文档、不要搜索，也不要手动写文件。请全程使用中文沟通；如果需要我补充信息，只问一个最关键的问题。'

/** With `feedback` on a run it asks for a better version. */
export function buildAgentEditPrompt(slug: string, feedback = ''): string {
  const tokens = `[skill:modify-agent] [agent:${slug}]`
  // Empty feedback counts as none and gives the plain edit request. Otherwise the feedback goes
  // last, after a blank line, so its length and line breaks don't disturb the instructions.
  return feedback
    ? `${tokens} 请用中文帮助我改进这个智能体。请先读取这个智能体，然后根据下面的运行反馈调整，${EDIT_RULES}\n\n${feedback}`
    : `${tokens} 请用中文帮助我修改这个智能体。请先读取这个智能体，确认当前定义后再修改，${EDIT_RULES}`
}

/** Nobody wants these in the composer. */
export const isWrittenByPage = (message: string): boolean =>
  message === AGENT_CREATION_PROMPT || message.includes(EDIT_RULES)

type JudgedRun = Pick<AgentRun, 'status' | 'error' | 'input' | 'output'>

/**
 * The error and output lines appear only when there is something to tell. A text output is
 * inserted as it is, since `JSON.stringify` would put it in quotes and escape its line breaks.
 */
export const buildRunFeedback = ({ status, error, input, output }: JudgedRun, agentName: string): string =>
  [
    `我想改进智能体「${agentName}」。`,
    '下面是一次不满意/失败的运行，请引导我说明期望行为，并基于反馈生成下一版本。',
    `运行状态：${status}`,
    ...(error ? [`错误：${error}`] : []),
    `输入：${JSON.stringify(input, null, 2)}`,
    ...(isEmpty(output) ? [] : [`输出：${typeof output === 'string' ? output : JSON.stringify(output, null, 2)}`]),
  ].join('\n')

/**
 * Narrower than a falsy check: 0 and false are real outputs and are reported.
 */
const isEmpty = (value: unknown): boolean => value === undefined || value === null || value === ''
