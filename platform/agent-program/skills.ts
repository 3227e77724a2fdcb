import { readdir, readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProgramSettings } from '../agent-sdk/types'
import type { PluginSkill } from './tools/tool-types'

/** The skills of all plugin folders. What cannot be read is told on the error output and left out. */
export async function loadPluginSkills(plugins: ProgramSettings['plugins'] = []): Promise<PluginSkill[]> {
  const skills = await Promise.all(plugins.map(({ path }) => loadPlugin(path)))
  return skills.flat()
}

async function loadPlugin(folder: string): Promise<PluginSkill[]> {
  try {
    const { name } = JSON.parse(await readFile(join(folder, '.claude-plugin', 'plugin.json'), 'utf8'))
    if (typeof name !== 'string' || !name) throw new Error('plugin.json gives no name')
    const slugs = await readdir(join(folder, 'skills')).catch(() => [])
    const skills = await Promise.all(slugs.sort().map(slug => loadSkill(folder, name, slug)))
    return skills.filter(skill => skill !== undefined)
  } catch (error) {
    console.error(`The plugin ${folder} was left out:`, error instanceof Error ? error.message : error)
    return []
  }
}

async function loadSkill(plugin: string, pluginName: string, slug: string): Promise<PluginSkill | undefined> {
  try {
    const folder = await realpath(join(plugin, 'skills', slug))
    const text = await readFile(join(folder, 'SKILL.md'), 'utf8')
    const description = await descriptionIn(/^\uFEFF?---[ \t]*\r?\n([\s\S]*?)\r?\n---/.exec(text)?.[1] ?? '')
    return { qualifiedName: `${pluginName}:${slug}`, slug, description, folder }
  } catch (error) {
    // Other files may lie beside the skills.
    if (!['ENOENT', 'ENOTDIR'].includes(String((error as NodeJS.ErrnoException).code))) {
      console.error(`The skill ${slug} was left out:`, error instanceof Error ? error.message : error)
    }
    return undefined
  }
}

/** A text on one line, without anything that has a meaning in YAML, and not continued on the next line. */
const PLAIN_DESCRIPTION = /^description:[ \t]+([\p{L}\p{N}](?:(?!:\s| #).)*)$(?!\n[ \t])/mu

async function descriptionIn(frontMatter: string): Promise<string> {
  const plain = PLAIN_DESCRIPTION.exec(frontMatter)?.[1]
  if (plain) return plain.trim()
  // Every start of the program would have to wait for the library, and most skills do without.
  const { parse } = await import('yaml')
  const description = parse(frontMatter, { logLevel: 'error' })?.description
  if (typeof description !== 'string') throw new Error('SKILL.md gives no description')
  return description.trim()
}

/** The list at the end of what the model is told about the `Skill` tool. */
export const listSkills = (skills: readonly PluginSkill[]): string =>
  skills.map(({ qualifiedName, description }) => `- ${qualifiedName}: ${description.replace(/\s+/g, ' ')}`).join('\n')
