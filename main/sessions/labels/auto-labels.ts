/*
 * Finds labels in a message by the regex rules of the workspace's label tree and adds the new ones
 * to the session. The message first loses its code, then the rules of the flattened tree run over
 * it in order, and their matches gather in a map that drops repeats and stops at a limit. A value
 * is taken from the match and, for number labels, brought to a plain number. What remains is
 * compared with the session's labels before anything is set.
 */
import { listLabels } from '../../config/metadata/label-config'
import { VALUE_SEPARATOR } from '../../config/metadata/label-entry'
import { flattenLabels } from '../../config/metadata/label-tree'
import { matchAllInTime } from '../../config/regex-safety'
import type { AutoLabelRule, LabelDefinition } from '../../config/schemas/label-schema'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { SessionPreferences } from '../settings/session-preferences'

const MAX_MATCHES_PER_MESSAGE = 10
const MAGNITUDES: Readonly<Record<string, number>> = { k: 1e3, m: 1e6, b: 1e9 }

export interface AutoLabelMatch {
  labelId: string
  value: string
  matchedText: string
}

/** Puts the labels on the session that the workspace's rules find in a message. A failure costs only the labels. */
export function labelByMessage(
  session: ManagedSession,
  message: string,
  { preferences }: { preferences: SessionPreferences },
): void {
  try {
    const labels = session.labels ?? []
    // Whole entries are compared, value included. A session that has "issue::1" therefore still
    // gets "issue::2" beside it, if "::" is the separator.
    const found = evaluateAutoLabels(message, listLabels(session.workspace.rootPath))
      .map(({ labelId, value }) => labelId + VALUE_SEPARATOR + value)
      .filter(entry => !labels.includes(entry))
    // The setter gets the old labels too, since the list it is given stands for the whole set.
    if (found.length > 0) preferences.setSessionLabels(session.id, [...labels, ...found])
  } catch (error) {
    sessionLog.warn(`Auto-label evaluation failed for session ${session.id}:`, error)
  }
}

/** The labels that the rules of a label tree find in a message, each value once. */
export function evaluateAutoLabels(message: string, labels: readonly LabelDefinition[]): AutoLabelMatch[] {
  const text = stripCodeBlocks(message)
  const matches = new Map<string, AutoLabelMatch>()
  for (const label of flattenLabels(labels)) {
    for (const rule of label.autoRules ?? []) {
      for (const match of evaluateRegexRule(text, label, rule)) {
        // The limit counts distinct entries over the rules of the whole tree, so labels early in
        // the tree can use it up before later ones are tried.
        if (matches.size >= MAX_MATCHES_PER_MESSAGE) return [...matches.values()]
        const key = match.labelId + VALUE_SEPARATOR + match.value
        if (!matches.has(key)) matches.set(key, match)
      }
    }
  }
  return [...matches.values()]
}

/**
 * Fenced blocks have to go first. Taken the other way round, "```a `b` c```" would lose "`a `" and
 * "` c`" as inline code and leave the b to be matched.
 */
const stripCodeBlocks = (text: string): string => text.replace(/```[\s\S]*?```/g, '').replace(/`[^`]+`/g, '')

function evaluateRegexRule(text: string, label: LabelDefinition, rule: AutoLabelRule): AutoLabelMatch[] {
  // Flags given by a rule replace "gi" as a whole. With "m" the search becomes "mg", which is
  // case-sensitive.
  const flags = rule.flags || 'gi'
  let matches: (string | null)[][]
  // A pattern that can't be run costs its own rule alone; the other rules still get their turn.
  try {
    matches = matchAllInTime(rule.pattern, flags.includes('g') ? flags : `${flags}g`, text)
  } catch {
    console.warn(`[AutoLabel] Invalid regex for label "${label.id}": ${rule.pattern}`)
    return []
  }
  return matches.map(match => {
    const matchedText = match[0] ?? ''
    // The template wins, then the first group, then the whole match. For "ABC-12" and the pattern
    // "([a-z]+)-(\d+)", the template "$2/$1" gives "12/ABC". A group that is absent or took no
    // part adds nothing.
    const raw =
      rule.valueTemplate?.replace(/\$(\d+)/g, (_, group) => match[Number(group)] ?? '') ?? match[1] ?? matchedText
    const value = label.valueType === 'number' ? normalizeNumber(raw) : raw
    return { labelId: label.id, value, matchedText }
  })
}

/** "$1.5k" reads 1500. A text without a number stays as it is. */
export function normalizeNumber(raw: string): string {
  const text = raw.replace(/^[$€£¥]/, '').replaceAll(',', '')
  // The magnitude has to end the text. "1.5k" splits into 1.5 and k, while "1.5kg" doesn't fit and
  // is read below as 1.5.
  const [, digits, magnitude = ''] = /^(-?\d+(?:\.\d*)?)\s*([kmb])$/i.exec(text) ?? []
  if (digits) {
    const product = Number(digits) * (MAGNITUDES[magnitude.toLowerCase()] ?? 1)
    // Two decimals hide the rounding of floating point: 1.005 times 1000 falls just short of 1005
    // and comes out as "1005.00".
    return Number.isInteger(product) ? String(product) : product.toFixed(2)
  }
  // Reads a leading number and ignores what follows it, so "12.50" becomes "12.5".
  const number = Number.parseFloat(text)
  return Number.isFinite(number) ? String(number) : text
}
