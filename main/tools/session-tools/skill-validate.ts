/*
 * Finds the skill file that belongs to one slug and reports whether its front matter and body are
 * usable. handleSkillValidate judges the slug first, gets the candidate paths from skillPlaces in
 * order of precedence, reads the first one that exists and hands its text to
 * validateSkillMarkdown. A bad slug, a missing file and a failed read each end the call early with
 * an error text for the model.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { splitFrontMatter } from '../../../platform/front-matter'
import { BUILTIN_SKILLS_DIR_ENV, resolveBuiltinSkillsRoot } from '../../config/skills/builtin-skills-root'
import { GLOBAL_AGENT_SKILLS_DIR } from '../../config/skills/merged-skills'
import { SKILL_FILE_NAME } from '../../config/skills/skill-file'
import { loadSkill } from '../../config/skills/skill-port'
import { readFileInside } from '../../store/path-containment'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { SkillValidateSchema } from '../session-server/session-tool-schemas'
import { errorResponse, failureReason, reportResponse, type SessionToolResult } from '../tool-result'
import {
  formatSessionValidationResult,
  invalidResult,
  mergeResults,
  type SessionValidationResult,
  singleErrorResult,
  validateSlug,
  validResult,
} from '../validation-result'

/**
 * The empty first entry turns into a blank line once the note is joined to a report with newlines.
 */
const PROJECT_SKILLS_NOTE = [
  '',
  'Note: Project-level skills (.agents/skills/) were not checked — working directory could not be resolved.',
]

/**
 * Loose, so keys that are not listed pass without an issue. The optional ones may be absent, but
 * globs given as a single string instead of a list is still an issue.
 */
const SessionSkillMetadataSchema = z.looseObject({
  name: z.string().min(1, "Add a 'name' field with a human-readable title"),
  description: z.string().min(1, "Add a 'description' field explaining what this skill does"),
  globs: z.array(z.string()).optional(),
  alwaysAllow: z.array(z.string()).optional(),
  icon: z.string().optional(),
  requiredSources: z.array(z.string()).optional(),
})

export async function handleSkillValidate(
  context: SessionToolContext,
  { skillSlug: slug }: z.output<typeof SkillValidateSchema>,
): Promise<SessionToolResult> {
  // The slug becomes a folder name in the paths below, so it has to be judged before skillPlaces
  // joins it.
  const slugResult = validateSlug(slug)
  if (!slugResult.valid) return reportResponse(formatSessionValidationResult(slugResult), true)

  // Without a working directory skillPlaces leaves the project tier out, and both the not-found
  // text and the final report have to say so.
  const note = context.workingDirectory ? [] : PROJECT_SKILLS_NOTE
  const places = skillPlaces(context, slug)
  // Only the first hit is validated: a slug that exists in the project and in the global folder is
  // judged by the project's file alone.
  const found = places.find(({ path }) => existsSync(path))
  if (!found) {
    const searched = places.map(({ tier, path }) => `  - ${path} (${tier})`)
    const head = `${SKILL_FILE_NAME} not found for skill "${slug}". Searched:`
    return errorResponse([head, ...searched, ...note, '', 'Create it with YAML frontmatter.'].join('\n'))
  }

  let text: string
  try {
    // A place with a folder is read through readFileInside, which is bound to that folder; the
    // others are read directly.
    const { folder } = found
    text = await (folder ? readFileInside(folder, found.path) : readFile(found.path, 'utf8'))
  } catch (error) {
    return errorResponse(`Cannot read file: ${failureReason(error)}`)
  }
  const result = validateSkillMarkdown(text, slug)
  const head = `Validated from ${found.tier} tier: ${found.path}`
  return reportResponse([head, '', formatSessionValidationResult(result), ...note].join('\n'), !result.valid)
}

interface SkillPlace {
  tier: 'project' | 'workspace' | 'global' | 'builtin'
  path: string
  /** Where commands write: nothing outside of it is read. */
  folder?: string
}

/**
 * The order of the returned list is the precedence: project, workspace, global, builtin. There is
 * one workspace entry at most times two sources: the workspace's own file if it exists, else an
 * installed skill. If neither is there, the workspace path stays in the list, so that the
 * not-found text names it.
 */
function skillPlaces({ workingDirectory, workspacePath, runtimeEnv }: SessionToolContext, slug: string): SkillPlace[] {
  const fileIn = (folder: string) => join(folder, slug, SKILL_FILE_NAME)
  const workspaceFile = fileIn(join(workspacePath, 'skills'))
  // Skills that were installed lie in the workspace's content folder, outside the workspace itself.
  const installed = existsSync(workspaceFile) ? null : loadSkill(workspacePath, slug)
  const builtinRoot = resolveBuiltinSkillsRoot({ explicitRoot: runtimeEnv[BUILTIN_SKILLS_DIR_ENV] }, runtimeEnv)
  return [
    ...(workingDirectory
      ? [
          {
            tier: 'project' as const,
            path: fileIn(join(workingDirectory, '.agents', 'skills')),
            folder: workingDirectory,
          },
        ]
      : []),
    installed
      ? { tier: 'workspace', path: join(installed.path, SKILL_FILE_NAME) }
      : { tier: 'workspace', path: workspaceFile, folder: workspacePath },
    { tier: 'global', path: fileIn(GLOBAL_AGENT_SKILLS_DIR) },
    { tier: 'builtin', path: fileIn(builtinRoot) },
  ]
}

function validateSkillMarkdown(text: string, slug: string): SessionValidationResult {
  // Broken YAML ends the check here with one error, since there are no fields to judge. Otherwise
  // the issues of fields and body are gathered and reported together.
  let file: ReturnType<typeof splitFrontMatter>
  try {
    file = splitFrontMatter(text)
  } catch (error) {
    return singleErrorResult(
      'frontmatter',
      `Invalid YAML frontmatter: ${failureReason(error)}`,
      'Check YAML syntax in frontmatter section',
    )
  }
  const issues = SessionSkillMetadataSchema.safeParse(file.frontMatter).error?.issues ?? []
  // A wrong second entry of globs has the path globs, 1 and is shown as globs.1. An issue with the
  // front matter as a whole has an empty path and is shown under the file's name.
  const fields = issues.map(({ path, message }) => ({ path: path.join('.') || SKILL_FILE_NAME, message }))
  const body = file.body.trim()
    ? validResult()
    : singleErrorResult(
        'content',
        'Skill content is empty (nothing after frontmatter)',
        'Add instructions after the frontmatter describing what the skill should do',
      )
  return mergeResults(validateSlug(slug), invalidResult(fields), body)
}
