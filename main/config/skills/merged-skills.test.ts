/*
 * Follows one workspace through importing and deleting, and checks after each step which skills it
 * sees and where they come from. The steps build on each other and on settings shared by the
 * modules, so their order matters.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { FilesystemSkillStore } from './filesystem-skill-store'
import { loadAllSkills, loadSkillBySlug } from './merged-skills'
import { configureSkillApplicationPort, deleteSkill, importSkillFromPath, importSkillFromPathAsync } from './skill-port'
import { makeFolder, writeSkill } from './testing'

it('lists the skills of all three places; the nearest one wins, and a change shows at once', async () => {
  const folder = makeFolder()
  const folders = { builtinSkillsDir: join(folder, 'builtin'), globalSkillsDir: join(folder, 'global') }
  writeSkill(folders.builtinSkillsDir, 'pdf')
  writeSkill(folders.globalSkillsDir, 'mail')
  const source = writeSkill(folder, 'pdf')
  const all = () => loadAllSkills('ws', folders).map(skill => `${skill.source} ${skill.slug}`)

  expect(all()).toEqual(['builtin pdf', 'global mail'])
  // Has to run before the port is configured below.
  await expect(importSkillFromPathAsync('ws', source)).rejects.toThrow('Skill application gateway is not configured')

  configureSkillApplicationPort(new FilesystemSkillStore(() => join(folder, 'workspace')))
  await importSkillFromPathAsync('ws', source)
  // The workspace skill takes over the place of the built-in one, as a map keeps a key's first
  // position.
  expect(all()).toEqual(['workspace pdf', 'global mail'])

  rmSync(folders.globalSkillsDir, { recursive: true })
  // The global folder was removed without the port, so the cached list still shows "mail".
  expect(all()).toEqual(['workspace pdf', 'global mail'])
  importSkillFromPath('ws', source, 'copy')
  // The import emptied the cache, so the folders are read again.
  expect(all()).toEqual(['workspace pdf', 'workspace copy'])

  const sourceOf = (slug: string) => loadSkillBySlug('ws', slug, folders)?.source
  expect(sourceOf('pdf')).toBe('workspace')
  expect(deleteSkill('ws', 'pdf')).toBe(true)
  expect(all()).toEqual(['builtin pdf', 'workspace copy'])
  // Joined to the workspace folder, the second slug would lead to a real skill, but it is no
  // folder name.
  expect([sourceOf('pdf'), sourceOf('../workspace/copy')]).toEqual(['builtin', undefined])
})
