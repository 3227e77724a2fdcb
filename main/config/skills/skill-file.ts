import { existsSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import type { LoadedSkill, SkillMetadata, SkillSource } from '../../../common/config/skill'
import { errorText } from '../../../common/error-text'
import { uniqueStrings } from '../../../common/unique-strings'
import { splitFrontMatter } from '../../../platform/front-matter'
import { resolveRealPath } from '../../../platform/real-path'
import { log } from '../../logging/product-log'
import { readJudgedFileSync } from '../../store/path-containment'
import { findIconFile, validateIconValue } from '../files/icons'

export const SKILL_FILE_NAME = 'SKILL.md'

const MAX_SKILL_BYTES = 1024 * 1024

const TextListSchema = z.array(z.string()).optional().catch(undefined)

const FrontMatterSchema = z.object({
  name: z.string().min(1),
  description: z.string().min(1),
  name_zh: z.unknown().optional(),
  name_cn: z.unknown().optional(),
  globs: TextListSchema,
  alwaysAllow: TextListSchema,
  icon: z.unknown().optional(),
  requiredSources: z.unknown().optional(),
})

/** Null for a text without readable front matter, or one without a name or a description. */
export function parseSkillFile(text: string): { metadata: SkillMetadata; body: string } | null {
  const file = readFrontMatter(text)
  const fields = FrontMatterSchema.safeParse(file?.frontMatter)
  if (!file || !fields.success) return null
  const { name, description, name_zh, name_cn, globs, alwaysAllow, icon, requiredSources } = fields.data
  const chineseName = name_zh ?? name_cn
  const metadata = {
    name,
    name_zh: typeof chineseName === 'string' ? chineseName.trim() || undefined : undefined,
    description,
    globs,
    alwaysAllow,
    icon: validateIconValue(icon, 'Skills'),
    requiredSources: normalizeRequiredSources(requiredSources),
  }
  return { metadata, body: file.body }
}

/** The slugs of the sources a skill needs, each once. One slug may stand without a list. */
export function normalizeRequiredSources(value: unknown): string[] | undefined {
  const entries: unknown[] = Array.isArray(value) ? value : [value]
  const slugs = uniqueStrings(entries.filter(entry => typeof entry === 'string'))
  return slugs.length > 0 ? slugs : undefined
}

/** The label names the skill for the user. */
export function assertSkillSize(bytes: number, label: string): void {
  if (bytes > MAX_SKILL_BYTES) throw new Error(`SKILL.md 超过 1 MB，不能作为技能使用: ${label}`)
}

/**
 * Fails for anything but a file of a usual size: a pipe or a device may have no end, and reading it, or instructions that
 * no model could take in, would hold the whole program.
 */
export function readSkillFile(path: string): string {
  const file = statSync(path)
  if (!file.isFile()) throw new Error(`Not a file: ${path}`)
  assertSkillSize(file.size, path)
  return readJudgedFileSync(resolveRealPath(path)).toString()
}

/** A slug is the name of a folder; anything that leads elsewhere names no skill. */
export const isSkillFolderName = (slug: string): boolean => /^[^/\\]+$/.test(slug) && slug !== '.' && slug !== '..'

/** The skill in the folder of that name, or null when there is none that can be loaded. */
export function loadSkillFromDir(
  skillsDir: string,
  slug: string,
  source: SkillSource,
  parse = parseSkillFile,
): LoadedSkill | null {
  if (!isSkillFolderName(slug)) return null
  const path = join(skillsDir, slug)
  const skillFile = join(path, SKILL_FILE_NAME)
  try {
    const parsed = parse(readSkillFile(skillFile))
    if (!parsed) return null
    return {
      slug,
      metadata: parsed.metadata,
      content: parsed.body,
      iconPath: findIconFile(path),
      path,
      source,
      updatedAt: statSync(skillFile).mtime.toISOString(),
    }
  } catch (error) {
    if (existsSync(skillFile)) log.warn(`[skills] ${errorText(error)}`)
    return null
  }
}

type ParsedByText = Map<string, ReturnType<typeof parseSkillFile>>

/** What each folder of skills held when it was last listed. */
const lastParsed = new Map<string, ParsedByText>()

/** Each turn and each entry of a partner lists its skills. All files are read, but only changed texts are parsed. */
export function loadSkillsFromDir(skillsDir: string, source: SkillSource): LoadedSkill[] {
  const before = lastParsed.get(skillsDir)
  const now: ParsedByText = new Map()
  lastParsed.set(skillsDir, now)
  const parse = (text: string) => {
    const parsed = before?.get(text) ?? parseSkillFile(text)
    now.set(text, parsed)
    return parsed
  }
  return listFolders(skillsDir)
    .map(name => loadSkillFromDir(skillsDir, name, source, parse))
    .filter(skill => skill !== null)
}

/** A folder that is missing or can't be read is an empty one: it must not hide the skills of other places. */
function listFolders(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap(entry => (entry.isDirectory() ? [entry.name] : []))
  } catch {
    return []
  }
}

function readFrontMatter(text: string) {
  try {
    return splitFrontMatter(text)
  } catch {
    return undefined
  }
}
