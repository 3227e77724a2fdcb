import { readdir, readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { strangersText } from '../../common/strangers-text'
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
    // Its library is loaded only where there are skills: every start of the program would wait for it.
    const { splitFrontMatter } = await import('../front-matter')
    const { name, name_zh: shownName = name, description } = splitFrontMatter(text).frontMatter
    if (typeof description !== 'string') throw new Error('SKILL.md gives no description')
    return {
      qualifiedName: `${pluginName}:${slug}`,
      slug,
      name: typeof shownName === 'string' ? shownName.trim() : '',
      description: description.trim(),
      folder,
    }
  } catch (error) {
    // Other files may lie beside the skills.
    if (!['ENOENT', 'ENOTDIR'].includes(String((error as NodeJS.ErrnoException).code))) {
      console.error(`The skill ${slug} was left out:`, error instanceof Error ? error.message : error)
    }
    return undefined
  }
}

/** The list at the end of what the model is told about the `Skill` tool. */
export const listSkills = (skills: readonly PluginSkill[]): string =>
  skills
    .map(({ qualifiedName, slug, name, description }) => {
      // Users call a skill by its name, and the slug of a Chinese one is a row of digits.
      const title = name && name.toLowerCase() !== slug ? `${name} – ` : ''
      return strangersText(`- ${qualifiedName}: ${title}${description}`.replace(/\s+/g, ' '))
    })
    .join('\n')
