/*
 * Rewrites tool input into the form the tools can use and refuses calls that name a foreign skill
 * or would break a configuration file. The functions don't call each other and keep no state. A
 * rewrite returns a changed copy with `modified: true`, otherwise the very object it was given, so
 * callers may compare by identity. `onDebug` only hears what happened and has no say in the
 * result.
 */
import { basename } from 'node:path'
import { resolveRealPath } from '../../../platform/real-path'
import { SKILL_FILE_NAME } from '../../config/skills/skill-file'
import { findSkillLoss } from '../../config/skills/skill-refusal'
import { detectConfigFileType, validateConfigFileContent } from '../../config/validators/config-file-guard'
import { formatValidationResult } from '../../config/validators/format-validation-result'
import { readJudgedFileSync } from '../../store/path-containment'
import { expandPath } from '../../store/paths'
import { FILE_PATH_TOOLS } from '../modes/tool-names'
import type { DebugCallback, RewrittenInput, ToolInput } from './check-types'

/**
 * `field` is the key in the input; `label` appears only in the debug message.
 */
const PATH_FIELDS = [
  { field: 'file_path', label: 'path' },
  { field: 'notebook_path', label: 'notebook path' },
  { field: 'path', label: 'search path' },
] as const

/** Puts the home folder in the place of a leading "~", which file tools don't know. */
export function expandToolPaths(
  toolName: string,
  input: ToolInput,
  toolCwd?: string,
  onDebug?: DebugCallback,
): RewrittenInput {
  if (!FILE_PATH_TOOLS.has(toolName)) return { modified: false, input }
  const expanded = PATH_FIELDS.flatMap(({ field, label }) => {
    const path = input[field]
    // "~other/a" gets past this test too and is left to `expandPath`, which resolves it against
    // `toolCwd` when one is given.
    if (typeof path !== 'string' || !path.startsWith('~')) return []
    const target = expandPath(path, toolCwd)
    onDebug?.(`Expanding ${label}: ${path} → ${target}`)
    return [[field, target]]
  })
  if (expanded.length === 0) return { modified: false, input }
  // The expanded paths are spread last so that they win over the originals. The object passed in
  // stays as it was.
  return { modified: true, input: { ...input, ...Object.fromEntries(expanded) } }
}

/** The plugin that holds the skills of a turn. */
const RUNTIME_SKILL_PLUGIN_NAME = 'korvane-runtime'

/**
 * `slug` is the bare name, while `input.skill` carries the plugin prefix: `notes` and
 * `korvane-runtime:notes`.
 */
export type SkillAuthorization = { allowed: false; reason: string } | ({ allowed: true; slug: string } & RewrittenInput)

/** Admits only the turn's own skills, and always from their plugin, whatever prefix the model wrote. */
export function authorizeRuntimeSkillName(
  input: ToolInput,
  allowedSlugs: readonly string[],
  onDebug?: DebugCallback,
): SkillAuthorization {
  const requested = typeof input.skill === 'string' ? input.skill.trim() : ''
  // For " other: notes " the first trim gives "other: notes", the cut after the last colon "
  // notes", and the second trim "notes". Without a colon `lastIndexOf` gives -1, so the cut starts
  // at 0 and keeps the whole name. "other:" ends up empty and is refused below.
  const slug = requested.slice(requested.lastIndexOf(':') + 1).trim()
  if (!slug) {
    return { allowed: false, reason: 'SKILL_INVALID_INPUT: Skill invocation requires a non-empty skill slug.' }
  }
  // The comparison is exact, so a slug that differs only in case is refused.
  if (!allowedSlugs.includes(slug)) {
    onDebug?.(`Skill "${slug}" is outside the runtime skill catalog`)
    const reason = `SKILL_NOT_IN_RUNTIME_SCOPE: Skill "${slug}" is not available to the current Digital Human.`
    return { allowed: false, reason }
  }
  const skill = `${RUNTIME_SKILL_PLUGIN_NAME}:${slug}`
  // This compares with the name as it was written: with blanks around it, even the right name is
  // rewritten.
  if (input.skill === skill) return { allowed: true, slug, modified: false, input }
  return { allowed: true, slug, modified: true, input: { ...input, skill } }
}

/** Removes what the model adds to a call for the people who watch it. */
export function stripToolMetadata(toolName: string, input: ToolInput, onDebug?: DebugCallback): RewrittenInput {
  // `in` looks at the keys, so metadata with an empty value is removed as well.
  if (!('_intent' in input || '_displayName' in input)) return { modified: false, input }
  const { _intent, _displayName, ...rest } = input
  // Only whether each field held something is reported, not its text.
  onDebug?.(
    `Stripped tool metadata from ${toolName}: _intent=${Boolean(_intent)}, _displayName=${Boolean(_displayName)}`,
  )
  return { modified: true, input: rest }
}

/**
 * `valid: true` also covers calls that were not judged at all, such as other tools, ordinary files
 * and edits whose result is unknown.
 */
export type ConfigWriteCheck = { valid: true } | { valid: false; error: string }

/** Refuses a write that would leave a configuration file of the workspace invalid, or break a skill. */
export function validateConfigWrite(
  toolName: string,
  input: ToolInput,
  workspaceRootPath: string,
  onDebug?: DebugCallback,
): ConfigWriteCheck {
  const filePath = input.file_path
  if ((toolName !== 'Write' && toolName !== 'Edit') || typeof filePath !== 'string') return { valid: true }
  const isSkill = basename(filePath) === SKILL_FILE_NAME
  // A skill file never gets a detection. Past the next line, a missing `detection` therefore means
  // a skill, and the branch on `!detection` relies on that.
  const detection = isSkill ? undefined : detectConfigFileType(filePath, workspaceRootPath)
  if (!isSkill && !detection) return { valid: true }
  // An edit carries only a fragment, so the whole text it would leave has to be worked out before
  // it can be judged.
  const content = toolName === 'Write' ? input.content : getEditedText(filePath, input)
  // An edit that couldn't be worked out arrives here as undefined and passes, as does a text that
  // would be empty.
  if (typeof content !== 'string' || content === '') return { valid: true }
  if (!detection) {
    const loss = findSkillLoss(filePath, content)
    return loss ? { valid: false, error: `The skill could no longer be used. ${loss}` } : { valid: true }
  }
  const result = validateConfigFileContent(detection, content)
  if (result.valid) return { valid: true }
  const { displayFile } = detection
  onDebug?.(`Config validation blocked ${toolName} to ${displayFile}: ${result.errors.length} errors`)
  const error = [
    `Cannot write invalid config to ${displayFile}.`,
    '',
    formatValidationResult(result),
    '',
    'Fix the errors above and try again.',
  ].join('\n')
  return { valid: false, error }
}

/**
 * Gives the text the file would have after the edit, or undefined when the edit is malformed or
 * the file can't be read.
 */
function getEditedText(filePath: string, edit: ToolInput): string | undefined {
  const { old_string: oldText, new_string: newText, replace_all: replacesAll } = edit
  if (typeof oldText !== 'string' || typeof newText !== 'string') return undefined
  try {
    // A command may have put a pipe there, which would hold the whole program.
    const text = readJudgedFileSync(resolveRealPath(filePath)).toString()
    // The replacement is a function because `replace` gives `$&` and the like in a string a
    // special meaning. Without `replace_all` only the first match changes. When the old text
    // doesn't occur, the file's present text comes back and is judged as it stands.
    return replacesAll === true ? text.replaceAll(oldText, () => newText) : text.replace(oldText, () => newText)
  } catch {
    // A missing file and a refused read end here alike, and the caller then lets the edit through.
    return undefined
  }
}
