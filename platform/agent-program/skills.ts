import { readdir, readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { parse } from 'yaml'
import { z } from 'zod'
import type { ProgramSettings } from '../agent-sdk/types'
import type { PluginSkill } from './tools/tool-types'

const pluginSchema = z.object({ name: z.string().min(1) })
const frontMatterSchema = z.object({ description: z.string() })

/** The skills of all plugin folders. What cannot be read is told on the error output and left out. */
export async function loadPluginSkills(plugins: NonNullable<ProgramSettings['plugins']>): Promise<PluginSkill[]> {
  const skills = await Promise.all(plugins.map(({ path }) => loadPlugin(path)))
  return skills.flat()
}

async function loadPlugin(folder: string): Promise<PluginSkill[]> {
  try {
    const text = await readFile(join(folder, '.claude-plugin', 'plugin.json'), 'utf8')
    const { name } = pluginSchema.parse(JSON.parse(text))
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
    const fields = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)\r?\n---/.exec(text)?.[1] ?? ''
    const { description } = frontMatterSchema.parse(parse(fields, { logLevel: 'error' }))
    return { qualifiedName: `${pluginName}:${slug}`, slug, description: description.trim(), folder }
  } catch (error) {
    // Other files may lie beside the skills.
    if (!['ENOENT', 'ENOTDIR'].includes(String((error as NodeJS.ErrnoException).code))) {
      console.error(`The skill ${slug} was left out:`, error instanceof Error ? error.message : error)
    }
    return undefined
  }
}
