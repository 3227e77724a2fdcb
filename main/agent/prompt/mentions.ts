// The composer writes what the user picked from its menus into the message, as tokens like "[skill:pdf]".
// The model reads them as plain words.

const SKILL_TOKEN = /\[skill:(?:[A-Za-z0-9_ .-]+:)?([A-Za-z0-9_.-]+)\]/g
const SOURCE_TOKEN = /\[source:([A-Za-z0-9_-]+)\]/g
const PATH_TOKEN = /\[(file|folder):([^\]]+)\]/g
/** Paths of Windows too: a drive or a network share stands on its own. */
const STANDS_ALONE = /^(?:[/~]|\\\\|[A-Za-z]:[\\/])/

export interface ParsedMentions {
  skills: string[]
  /** Mentioned, but not available. */
  invalidSkills: string[]
}

/** The skills that a text mentions, each once, in the order of their first mention. */
export function parseMentions(text: string, availableSkills: readonly string[]): ParsedMentions {
  const mentioned = new Set([...text.matchAll(SKILL_TOKEN)].map(([, slug = '']) => slug))
  const isAvailable = (slug: string) => availableSkills.includes(slug)
  return {
    skills: [...mentioned].filter(isAvailable),
    invalidSkills: [...mentioned].filter(slug => !isAvailable(slug)),
  }
}

/** Skills are often picked before the text is written. */
export function withoutLeadingSkills(text: string): string {
  let start = 0
  for (const { index, 0: token } of text.matchAll(SKILL_TOKEN)) {
    if (text.slice(start, index).trim()) break
    start = index + token.length
  }
  return text.slice(start)
}

/** Whether a text says nothing beside the skills that it mentions. */
export const holdsOnlySkillMentions = (text: string): boolean => text.replace(SKILL_TOKEN, '').trim() === ''

export const resolveSkillMentions = (text: string, nameOfSkill: ReadonlyMap<string, string>): string =>
  text.replace(
    SKILL_TOKEN,
    (_token, slug: string) => `[Mentioned skill: ${nameOfSkill.get(slug) ?? slug} (slug: ${slug})]`,
  )

export const resolveSourceMentions = (text: string): string => text.replace(SOURCE_TOKEN, '[Mentioned source: $1]')

export const resolveFileMentions = (text: string, workingDirectory: string): string =>
  text.replace(PATH_TOKEN, (_token, kind: string, path: string) => {
    const name = path.slice(path.lastIndexOf('/') + 1) || path
    const fullPath = STANDS_ALONE.test(path) ? path : joinPath(workingDirectory, path)
    return `[Mentioned ${kind}: ${name} (at ${fullPath})]`
  })

/** Keeps to the separator of the folder, which may come from another platform than this one. */
function joinPath(folder: string, path: string): string {
  const separator = folder.includes('\\') ? '\\' : '/'
  return folder.endsWith(separator) ? folder + path : folder + separator + path
}
