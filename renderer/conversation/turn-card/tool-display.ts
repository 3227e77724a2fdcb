/*
 * Turns a tool call into the short texts of its row: a name with an optional icon, the input in
 * one line, a file name and counts of changed lines. The input is untyped, so texts are read
 * through `toText` and `getChanges`, which turn values of a wrong type into empty ones. An edit
 * may come flat, with a path and an old and a new text, or as an array `changes` of paths and
 * diffs, and the functions here handle both. The one thing kept between calls is the cache of
 * counts.
 */
import { diffArrays } from 'diff'
import { isRecord } from '../../../common/is-record'
import { type DiffStats, getUnifiedDiffStats } from '../../rich-content/blocks/diff-stats'
import { t } from '../../shell/i18n'
import { getVisibleText } from '../model/short-text'
import { isTodoToolName } from '../model/todos'
import { localizeToolDisplayName } from '../model/tool-names'
import { getFileName, stripSessionFolderPath } from './session-paths'
import type { TurnActivity } from './types'

const LABELS = new Map([
  ['TodoWrite', 'Todo List Updated'],
  ['set_session_labels', 'Set Session Labels'],
  ['set_session_status', 'Set Session Status'],
  ['get_session_info', 'Get Session Info'],
  ['list_sessions', 'List Sessions'],
])

export const LLM_CALL = 'mcp__session__call_llm'

export function getToolDisplayName(name: string): string {
  // "mcp__session__list_sessions" loses its prefix and becomes "List Sessions". A name without an
  // entry in `LABELS` is returned as it is left after the cut.
  const ownName = name.replace(/^mcp__[^_]+__/, '')
  return LABELS.get(ownName) ?? ownName
}

export interface ToolDisplay {
  name: string
  icon?: string
}

/**
 * The first case that fits decides, so the order matters: a tool of a source comes before Bash,
 * Bash before a skill, and the general fallback last. Without display data the name comes from the
 * skill, the title or the bare tool name, in that order.
 */
export function formatToolDisplay({ toolName, toolInput, displayName, toolDisplayMeta }: TurnActivity): ToolDisplay {
  if (toolDisplayMeta) {
    const { displayName: metaName, iconDataUrl: icon, category } = toolDisplayMeta
    // The empty array stands in for a failed match, so that `sourceTool` is undefined instead of
    // the destructuring throwing.
    const [, sourceTool] = /^mcp__[^_]+__([\s\S]+)$/.exec(toolName ?? '') ?? []
    if (sourceTool && category === 'source') return { name: `${metaName}: ${sourceTool}`, icon }
    if (toolName === 'Bash' && displayName) {
      // "git status" under the name "Git" gives the action "status" and the row "Git: status". For
      // the terminal the action stands alone, as its name would tell nothing more.
      const action = extractActionFromDisplayName(metaName, displayName)
      return { name: metaName.toLowerCase() === 'terminal' ? action : `${metaName}: ${action}`, icon }
    }
    if (category === 'skill') return { name: metaName, icon }
    // A title counts here only for native tools. An empty one falls through to the localized name,
    // and then to the name in the display data.
    return { name: (category === 'native' && displayName) || localizeToolDisplayName(toolName) || metaName, icon }
  }
  const skill = toolName === 'Skill' && toolInput?.skill
  // "documents:pdf-reader"
  if (skill && typeof skill === 'string') return { name: skill.replace(/^[^:]+:/, '') }
  // The tests are for truth, not for undefined, so an empty title or tool name also leads on to
  // the next choice.
  return { name: displayName || (toolName && getToolDisplayName(toolName)) || t('turnCard.processing') }
}

/** "Git status" of the program "git" is "status". */
export const extractActionFromDisplayName = (iconName: string, displayName: string): string =>
  displayName.toLowerCase().startsWith(`${iconName.toLowerCase()} `)
    ? displayName.slice(iconName.length + 1).trim()
    : displayName

/** A command may hold a whole file; a row shows no more than this. */
const SUMMARY_LIMIT = 300
const isFileChange = (toolName: string | undefined) => toolName === 'Edit' || toolName === 'Write'

/** With what a tool was called, in one line. */
export function formatToolInput(
  input: Record<string, unknown> | undefined,
  toolName: string | undefined,
  sessionFolderPath?: string,
): string {
  // An empty text means that there is nothing to show for these calls, whatever their input holds.
  if (!input || toolName === LLM_CALL || isTodoToolName(toolName)) return ''
  // Of several changed files the first one alone is named. If it has no path the summary is empty,
  // even if a later change has one.
  if (isFileChange(toolName) && Array.isArray(input.changes)) {
    const path = getChanges(input)[0]?.path
    return path ? stripSessionFolderPath(path, sessionFolderPath) : ''
  }
  // For a file change `file_path` alone passes, which keeps the old and new texts out of the row.
  // Other tools show what they have except the two fields that describe the call in words.
  const isShown = ([field, value]: [string, unknown]) =>
    value !== undefined &&
    value !== null &&
    (isFileChange(toolName) ? field === 'file_path' : field !== '_intent' && field !== 'description')
  // Filtering comes before slicing, so hidden and empty fields don't use up the two places. `{
  // file_path: '/a.txt', limit: null, offset: 10, more: 1 }` gives "/a.txt" and 10, and the
  // summary "/a.txt 10".
  const values = Object.entries(input)
    .filter(isShown)
    .slice(0, 2)
    .map(([, value]) => {
      if (typeof value !== 'string') return JSON.stringify(value)
      return isFileChange(toolName) ? stripSessionFolderPath(value, sessionFolderPath) : value
    })
  // Each value is cut before the joining, so a huge command never gets into the joined text. The
  // second cut is needed because two values within the limit may exceed it together.
  return getVisibleText(values.map(value => getVisibleText(value, SUMMARY_LIMIT) ?? '').join(' '), SUMMARY_LIMIT) ?? ''
}

interface FileChange {
  path?: string
  diff?: string
}

/**
 * A malformed change becomes an entry without path and diff instead of being dropped, so index 0
 * still means the first change of the input.
 */
const getChanges = ({ changes }: Record<string, unknown>): FileChange[] =>
  (Array.isArray(changes) ? changes : []).map((change: unknown) => {
    const { path, diff } = isRecord(change) ? change : {}
    return { path: toText(path) || undefined, diff: toText(diff) || undefined }
  })

const toText = (value: unknown): string => (typeof value === 'string' ? value : '')

/** The name of the file that a call reads or changes. */
export function getToolFileName(input: Record<string, unknown> | undefined): string | undefined {
  // An empty or missing `file_path` leads on to the path of the first change.
  const path = toText(input?.file_path) || (input && getChanges(input)[0]?.path)
  return path ? getFileName(path) : undefined
}

/**
 * Null means "counted, and nothing to show", since undefined is what `get` returns for an input
 * not yet seen. The key is the input object itself: it must not be changed in place after the
 * first count, and its entry can be collected along with it.
 */
const knownStats = new WeakMap<object, DiffStats | null>()

/** How many lines an edit or a write adds and removes. Each call is counted once. */
export function computeEditWriteDiffStats(
  toolName: string | undefined,
  toolInput: Record<string, unknown> | undefined,
): DiffStats | undefined {
  if (!toolInput || !isFileChange(toolName)) return undefined
  let stats = knownStats.get(toolInput)
  if (stats === undefined) {
    stats = (toolName === 'Edit' ? countEdit(toolInput) : countWrite(toolInput)) ?? null
    knownStats.set(toolInput, stats)
  }
  return stats ?? undefined
}

function countEdit(input: Record<string, unknown>): DiffStats | undefined {
  // Without an array of changes the input is the flat form, and a missing text counts as empty.
  if (!Array.isArray(input.changes)) return countReplacement(toText(input.old_string), toText(input.new_string))
  const sum = { additions: 0, deletions: 0 }
  for (const { diff, path } of getChanges(input)) {
    const stats = getUnifiedDiffStats(diff, path)
    sum.additions += stats?.additions ?? 0
    sum.deletions += stats?.deletions ?? 0
  }
  // Diffs that yield no changed line give no counts at all, unlike two equal texts in the flat
  // form, which give +0 -0.
  return sum.additions + sum.deletions > 0 ? sum : undefined
}

/**
 * The input doesn't hold what the file contained before, so all lines count as added: "a\nb\n" is
 * +2 -0.
 */
function countWrite({ content }: Record<string, unknown>): DiffStats | undefined {
  const text = toText(content)
  return text ? { additions: toLines(text).length, deletions: 0 } : undefined
}

/** Two texts that have little in common would keep the page busy for seconds. */
const MAX_DIFFERENCES = 2_000

function countReplacement(oldText: string, newText: string): DiffStats | undefined {
  if (!oldText && !newText) return undefined
  const [before, after] = [toLines(oldText), toLines(newText)]
  // Beyond the maximum `diffArrays` gives up and returns undefined. The texts then count as wholly
  // replaced: two texts of 3,000 lines with none in common would need 6,000 edits and are shown as
  // +3000 -3000.
  const parts = diffArrays(before, after, { maxEditLength: MAX_DIFFERENCES })
  if (!parts) return { additions: after.length, deletions: before.length }
  // `count` of a part is its number of lines. From a, b, c to a, x, y, c one part removes b and
  // another adds x and y, which makes +2 -1.
  const count = (kind: 'added' | 'removed') => parts.reduce((sum, part) => sum + (part[kind] ? part.count : 0), 0)
  return { additions: count('added'), deletions: count('removed') }
}

/** The break at the end begins no further line. */
const toLines = (text: string): string[] => (text ? text.replace(/\r?\n$/, '').split(/\r?\n/) : [])
