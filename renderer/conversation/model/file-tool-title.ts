/*
 * Finds the words under which a tool call is shown. Tools that write or edit workspace files come
 * first: their output is unwrapped down to a plain record, which counts only when it has the full
 * shape of a saved revision. For other tools a localized name is tried, then a Chinese name that
 * came with the call, then a generic label.
 */
import { isRecord } from '../../../common/is-record'
import { normalizeOptionalText } from '../../shell/cloud/read-fields'
import { hasCjkText, localizeToolDisplayName, normalizeToolKey } from './tool-names'

/**
 * Each parsed text, joined list and opened content takes one level, so deeply nested wrapping ends
 * in undefined.
 */
const MAX_DEPTH = 5

interface ToolTitleParts {
  displayName?: string
  canonicalToolName?: string
  fallback?: string
  output?: string
}

/** What a tool call is called in the conversation. */
export function formatToolDisplayTitle({ displayName, canonicalToolName, fallback, output }: ToolTitleParts): string {
  return (
    workspaceFileToolTitle(canonicalToolName || displayName, output) ??
    localizeToolDisplayName(canonicalToolName) ??
    localizeToolDisplayName(displayName) ??
    [displayName, fallback].map(name => name?.trim()).find(name => name && hasCjkText(name)) ??
    '工具调用'
  )
}

/** The tools that write workspace files say only in their result whether the file is new. */
export function workspaceFileToolTitle(toolName: string | undefined, output: unknown): string | undefined {
  // Without a match the operation is undefined, and the caller goes on to its next source of a
  // name.
  const [, operation] = /content (write|edit)$/.exec(normalizeToolKey(toolName ?? '')) ?? []
  if (!operation) return undefined
  const action = confirmedAction(unwrapStructuredValue(output))
  if (action) return action === 'created' ? '创建文件' : '修改文件'
  // With no confirmed action only the tool's name is left to go by. A write may create or replace,
  // so its wording leaves that open.
  return operation === 'edit' ? '修改文件' : '写入文件'
}

function confirmedAction(result: Record<string, unknown> | undefined): 'created' | 'updated' | undefined {
  if (result?.saved !== true || result.versioned !== true) return undefined
  const { diff, changes, action } = result
  if (!hasTexts(result, 'path', 'worksetId', 'revisionId') || !isRecord(diff)) return undefined
  // Only the type is checked, so a count of 0 passes.
  const hasCounts = ['filesChanged', 'additions', 'deletions'].every(name => typeof diff[name] === 'number')
  const isDiff = typeof diff.truncated === 'boolean' && Array.isArray(diff.files)
  if (!hasTexts(diff, 'worksetId', 'toRevisionId') || !hasCounts || !isDiff) return undefined
  if (action === 'created' || action === 'updated') return action
  // A missing changes record counts as 0 and a missing entry as NaN, and neither is greater than
  // 0.
  const count = (name: string) => Number(isRecord(changes) && changes[name])
  if (count('created') > 0) return 'created'
  return count('replaced') > 0 || count('patched') > 0 ? 'updated' : undefined
}

const hasTexts = (record: Record<string, unknown>, ...names: string[]): boolean =>
  names.every(name => normalizeOptionalText(record[name]))

/** The record that a tool has returned, out of the JSON texts and text parts in which it is wrapped. */
export function unwrapStructuredValue(value: unknown, depth = 0): Record<string, unknown> | undefined {
  if (depth > MAX_DEPTH) return undefined
  if (typeof value === 'string') return unwrapStructuredValue(parseJson(value), depth + 1)
  if (Array.isArray(value)) {
    const texts = value.flatMap(part => (isTextPart(part) && part.text.trim() ? [part.text.trim()] : []))
    return texts.length > 0 ? unwrapStructuredValue(texts.join('\n'), depth + 1) : undefined
  }
  if (!isRecord(value)) return undefined
  // This has to come before the return of the record, or the wrapper would be taken for the
  // result.
  if (Array.isArray(value.content)) return unwrapStructuredValue(value.content, depth + 1)
  return isTextPart(value) ? unwrapStructuredValue(value.text, depth + 1) : value
}

const isTextPart = (part: unknown): part is { type: 'text'; text: string } =>
  isRecord(part) && part.type === 'text' && typeof part.text === 'string'

/** Some tools say a sentence before or after the record. */
function parseJson(text: string): unknown {
  // For "Saved: {...}" the first candidate fails and the second starts at the brace.
  for (const candidate of [text.trim(), text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)]) {
    try {
      return JSON.parse(candidate)
    } catch {
      // The next candidate, or nothing.
    }
  }
  return undefined
}
