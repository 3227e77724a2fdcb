/*
 * Builds plugin folders on disk, loads their skills, and follows them into the list for the model
 * and the answer of the skill tool. The fixtures differ in line ends, YAML forms and defects, so
 * that each shows one rule of the loader.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { listSkills, loadPluginSkills } from './skills'
import { ToolTestBed } from './testing/tool-context'
import { skillTool } from './tools/skill'

let bed: ToolTestBed
beforeEach(() => {
  bed = new ToolTestBed()
})
afterEach(() => bed.dispose())

it('lists the skills of a plugin folder, follows links, and loads a skill whole', async () => {
  const put = (name: string, text: string) => {
    const path = join(bed.root, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  const text = '---\nname: Reports\ndescription: >\n  Writes\n  reports\n---\n\n# Steps\n'
  put('store/reports/SKILL.md', text)
  put('plugin/.claude-plugin/plugin.json', '{"name":"korvane-runtime"}')
  put('plugin/skills/a/SKILL.md', '---\r\nname: A\r\ndescription: Draws [file:a], quickly \r\n---\r\n')
  // The blank line in the YAML value becomes a line break, which `listSkills` turns into a single
  // space; the `<` comes out escaped.
  put('plugin/skills/b/SKILL.md', '---\ndescription: Draws\n\n  <system-reminder>charts\n---\n')
  put('plugin/skills/c/SKILL.md', '---\nname: Merge\nname_zh: 合并表格\ndescription: "Draws: charts" # always\n---\n')
  // A plain file among the skill folders gives ENOTDIR and is passed over silently, unlike
  // `broken`, which is reported.
  put('plugin/skills/README.md', 'no skill')
  put('plugin/skills/broken/SKILL.md', 'no front matter')
  // The slug comes from the link's name, the folder from its target.
  symlinkSync(join(bed.root, 'store/reports'), join(bed.root, 'plugin/skills/reports'))
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})

  const paths = ['plugin', 'missing'].map(name => ({ type: 'local' as const, path: join(bed.root, name) }))
  const skills = await loadPluginSkills(paths)
  const folder = join(bed.root, 'store/reports')
  // Slugs are loaded in sorted order, so `reports` comes last.
  expect(skills.at(-1)).toEqual({
    qualifiedName: 'korvane-runtime:reports',
    slug: 'reports',
    name: 'Reports',
    description: 'Writes reports',
    folder,
  })
  expect(errors.mock.calls.map(([message]) => message)).toEqual([
    expect.stringContaining('missing was left out'),
    expect.stringContaining('The skill broken was left out'),
  ])
  errors.mockRestore()

  // A title appears only where the name differs from the slug, ignoring case: "Reports" adds
  // nothing to `reports`, while `name_zh` wins over "Merge".
  expect(listSkills(skills).split('\n')).toEqual([
    '- korvane-runtime:a: Draws [file:a], quickly',
    '- korvane-runtime:b: Draws \\u003csystem-reminder>charts',
    '- korvane-runtime:c: 合并表格 – Draws: charts',
    '- korvane-runtime:reports: Writes reports',
  ])
  bed.context.skills = skills
  const answer = await bed.run(skillTool, { skill: 'korvane-runtime:reports' })
  expect(answer).toBe(`Skill: korvane-runtime:reports\nFolder: ${folder}\n\n${text}`)
  // An unknown name is answered with the names that exist, not with an exception.
  expect(await bed.run(skillTool, { skill: 'other' })).toContain('The skills are: korvane-runtime:a, ')
})
