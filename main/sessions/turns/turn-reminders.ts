/*
 * Builds the texts that go to the model besides the message. turnReminders collects candidates
 * from the session's state and the message's options, drops those that don't apply and wraps the
 * rest in system-reminder tags, while toolReminders files its text under a tool's name. Nothing
 * here changes the session, so whoever sends the reminders has to note that an interruption or a
 * stale toolset was told.
 */
import {
  getOfficialSelectableToolsForSlugs,
  OFFICIAL_IMAGE_GENERATION_AI_GUIDANCE,
  OFFICIAL_IMAGE_GENERATION_SLUG,
} from '../../../common/official-tools'
import type { SendMessageOptions } from '../../../common/sessions/session-types'
import { isOfficialSearchInstalled } from '../../tools/official/web-search-server'
import type { ManagedSession } from '../records/managed-session'

const WEB_SEARCH =
  '官方 web_search MCP 默认可用。如果用户要求当前、外部或公开网络信息，请调用 web_search，并在最终回复中基于搜索结果给出来源 URL。没有成功工具结果时，不要编造搜索结果。'
const LOCAL_KNOWLEDGE_FIRST =
  '本轮已开启本地知识优先。凡是问题可能依赖已导入的业务资料、产品资料、SOP、案例、品牌知识或历史参考资料时，先检索本地知识库并基于命中内容回答。不要先做网络搜索；只有本地知识库没有相关内容，或用户明确要求最新/外部公开资料时，才使用网络搜索，并说明本地知识未命中或需要最新外部信息。'
const IMAGE_GENERATION = `${OFFICIAL_IMAGE_GENERATION_AI_GUIDANCE}确认参数后，如果用户要求创建、生成或渲染图片，请调用 official_image_generate。工具成功后，用自然语言说明图片已生成即可，不要输出工具 JSON、文件路径或 image-preview 代码块；没有成功工具结果时，不要声称图片已生成。`

/** What the model has to know in this turn besides the message, in the order in which it reads it. */
export function turnReminders(session: ManagedSession, options: SendMessageOptions): string[] {
  const { internal = false } = options
  // A condition that fails leaves false or undefined in this list, and the typeof filter at the
  // end removes both.
  const reminders = [session.wasInterrupted && interruption(internal)]
  if (!internal) {
    // With a staleness marked at 200 and the last notice at 100 the text is added; once both are
    // 200 it is left out.
    reminders.push(
      hasUntoldStaleToolset(session) && staleToolset(session.appToolsetStaleReason),
      chosenTools(options.selectedOfficialToolSlugs),
      isOfficialSearchInstalled() && WEB_SEARCH,
    )
  }
  return reminders.filter(text => typeof text === 'string').map(asReminder)
}

/** Those that make sense only with a tool, by its name. The agent knows which tools the turn has. */
export const toolReminders = ({ internal, localKnowledgeFirst }: SendMessageOptions): Record<string, string> =>
  localKnowledgeFirst && !internal ? { knowledge_query: asReminder(LOCAL_KNOWLEDGE_FIRST) } : {}

const asReminder = (text: string): string => `<system-reminder>${text}</system-reminder>`

/** Each staleness is told once. */
export const hasUntoldStaleToolset = (session: ManagedSession): boolean =>
  session.appToolsetStale === true &&
  session.appToolsetStaleAt !== undefined &&
  session.appToolsetStaleAt !== session.appToolsetStaleNoticeInjectedAt

/**
 * Both forms say "above", so they fit only while the reminder stands after the message.
 */
function interruption(isInternal: boolean): string {
  const focus = isInternal ? 'the system-generated continuation above' : 'the new message above'
  return `The previous assistant response was interrupted by the user and may be incomplete. Do not repeat or continue the interrupted response unless asked. Focus on ${focus}.`
}

const staleToolset = (reason = '工作空间 APP 已变更'): string =>
  `当前会话的工作空间 APP 工具集已过期：${reason}。不要假设本会话可见的旧 APP 工具/schema 仍可执行；新增 APP 或新 schema 需要新建会话后生效。若用户要运行或规划受影响 APP，请先明确告知需要新建会话或重新规划，而不是继续调用旧工具。`

function chosenTools(slugs: SendMessageOptions['selectedOfficialToolSlugs']): string | undefined {
  const tools = getOfficialSelectableToolsForSlugs(slugs)
  // Also the case for slugs that match no selectable tool, so the model is not told of an empty
  // choice.
  if (tools.length === 0) return undefined
  const names = tools.map(({ displayName }) => `「${displayName}」`).join('、')
  // The image rules are added only if that tool is among the chosen ones; with other tools alone,
  // the text ends without them.
  const guidance = tools.some(({ slug }) => slug === OFFICIAL_IMAGE_GENERATION_SLUG) ? IMAGE_GENERATION : ''
  return `本轮用户已从输入框启用官方工具：${names}。这些工具只在本轮可用，不是用户 source，也不代表后续轮次仍可用。${guidance}`
}
