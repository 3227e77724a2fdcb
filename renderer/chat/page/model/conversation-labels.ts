/*
 * Turns raw conversation data into the short texts, chips and icons that the page shows. Titles
 * and questions may contain bracketed tokens: leading ones can be split off as chips, and those
 * left in a question are replaced by readable names before it is shortened. Status, time and
 * preparation each map to a fixed label. The functions keep no state, and the skill names are
 * passed in by the caller.
 */
import { CircleCheck, CirclePause, CircleX, Clock, LoaderCircle, type LucideIcon } from 'lucide-react'
import { cutText } from '../../../../common/cut-text'
import { decodeTokenPart as decodeTagPart } from '../../../../common/mentions'
import type { ConversationTimelineView } from '../../../conversation/model/timeline-types'
import type { OutgoingMessage } from '../../../conversation/store/outbox'
import type { AITask } from '../../../shell/bridge/task-records'
import { formatMentionsForDisplay, getArtifactTitle } from '../../../shell/mention-names'

/** The names of the partner's skills, by slug. */
export type SkillNames = ReadonlyMap<string, string>

export interface CapabilityTag {
  /**
   * Unique within one list, even when the same token occurs twice.
   */
  key: string
  label: string
}

export interface ConversationStatusMeta {
  label: string
  className: 'queued' | 'running' | 'failed' | 'cancelled' | 'interrupted' | 'completed'
  icon: LucideIcon
}

/** What a message waits for that hasn't been sent yet. */
export function describePreparation({ shown, copiedFiles }: Pick<OutgoingMessage, 'shown' | 'copiedFiles'>): string {
  // No attachments count as 0, so the file text is skipped. With 1 of 3 files copied it reads
  // "正在添加文件 1/3", and after the third it changes to "正在准备".
  const count = shown.attachments?.length ?? 0
  return copiedFiles < count ? `正在添加文件 ${copiedFiles}/${count}` : '正在准备'
}

const MINUTE = 60_000
const MAX_TAGS = 6
const MAX_QUESTION = 36
/**
 * Anchored to the start and case-sensitive. It takes the spaces around the token along, so the
 * next token can follow directly, and it allows an empty body.
 */
const LEADING_CAPABILITY_TAG_PATTERN = /^\s*\[(skill|app|agent|artifact):([^\]]*)\]\s*/

/**
 * Units round down: 119 minutes are still 1 hour. Times in the future count as just now, and from
 * 24 hours on the local date is given without a year.
 */
export function formatRelativeTime(timestamp: string, now = Date.now()): string {
  const date = new Date(timestamp)
  const minutes = Math.floor((now - date.getTime()) / MINUTE)
  if (minutes < 1) return '刚刚'
  if (minutes < 60) return `${minutes} 分钟前`
  if (minutes < 24 * 60) return `${Math.floor(minutes / 60)} 小时前`
  return `${date.getMonth() + 1}月${date.getDate()}日`
}

const STATUS: Readonly<Record<ConversationStatusMeta['className'], [label: string, icon: LucideIcon]>> = {
  queued: ['排队中', Clock],
  running: ['运行中', LoaderCircle],
  failed: ['失败', CircleX],
  cancelled: ['已取消', CirclePause],
  interrupted: ['已中断', CirclePause],
  completed: ['可继续', CircleCheck],
}

/**
 * Looks at own keys only, so a status such as "toString" doesn't pass by way of the object's
 * prototype.
 */
const isKnownStatus = (status: string): status is ConversationStatusMeta['className'] => Object.hasOwn(STATUS, status)

export function getConversationStatusMeta(status = ''): ConversationStatusMeta {
  // A missing or unknown status is shown as completed, which is labelled as ready to continue.
  const className = isKnownStatus(status) ? status : 'completed'
  const [label, icon] = STATUS[className]
  return { label, className, icon }
}

/** Which chat channel a conversation came in by. */
export const getTaskSourceMeta = ({ source, labels }: Pick<AITask, 'source' | 'labels'>) =>
  source === 'dingtalk' || labels.includes('source::dingtalk') ? { label: '钉钉', className: 'dingtalk' } : undefined

/** Parts a title into the tokens at its very start, as chips, and the words behind them. */
export function splitLeadingCapabilityTags(raw: string, skillNames: SkillNames): [tags: CapabilityTag[], rest: string] {
  const tags: CapabilityTag[] = []
  let rest = raw
  for (let count = 0; count < MAX_TAGS; count += 1) {
    // Without a match `exec` gives null, the empty array leaves `matched` undefined, and the loop
    // ends. Tokens past the sixth stay in the text.
    const [matched, type = '', body = ''] = LEADING_CAPABILITY_TAG_PATTERN.exec(rest) ?? []
    if (!matched) break
    const label = humanizeCapabilityTag(type, body, skillNames)
    // A token without a label gives no chip but is still cut off below. The number of tags so far
    // keeps the keys of equal tokens apart.
    if (label) tags.push({ key: `${type}:${body}:${tags.length}`, label })
    rest = rest.slice(matched.length)
  }
  return [tags, rest.trim()]
}

/**
 * For an app, "A1|name=%E5%AF%B9|icon=x" gives "对"; without a name the whole body is decoded. An
 * unknown skill shows its slug, and an agent shows its body as it is.
 */
export function humanizeCapabilityTag(type: string, body: string, skillNames: SkillNames): string {
  if (type === 'skill') return skillNames.get(body) ?? body
  if (type === 'app') return decodeTagPart(/\|name=([^|]*)/.exec(body)?.[1] ?? body)
  return type === 'artifact' ? getArtifactTitle(body) : body
}

export function getLastUserQuestionText(items: readonly ConversationTimelineView[], skillNames: SkillNames): string {
  const textOf = ({ kind, content = '' }: ConversationTimelineView) =>
    kind === 'user' ? toShortLine(content, skillNames) : ''
  // An empty string is falsy, so entries of other kinds and questions that come out blank are
  // passed over. After "第一" and " " the result is "第一".
  const last = items.findLast(textOf)
  return last ? textOf(last) : ''
}

/** In one line of at most 36 characters. */
export function toShortLine(text: string, skillNames: SkillNames): string {
  // Tokens become names before the length is measured, so a long token with a short name isn't cut
  // needlessly. The ellipsis is added on top of the limit.
  const line = formatMentionsForDisplay(text, skillNames).replace(/\s+/g, ' ').trim()
  return line.length > MAX_QUESTION ? `${cutText(line, MAX_QUESTION)}…` : line
}
