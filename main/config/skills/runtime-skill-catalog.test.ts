/*
 * Checks which skills a run gets and how they are laid out on disk for the agent program. The
 * setup puts "pdf" in both the built-in and the workspace folder, so the source shows which copy
 * won. "private" exists only in the workspace and is never allowed.
 */
import { readdirSync, readFileSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { FilesystemSkillStore } from './filesystem-skill-store'
import { loadRuntimeSkillCatalog } from './runtime-skill-catalog'
import { createRuntimeSkillPluginProjection } from './runtime-skill-plugin'
import { configureSkillApplicationPort } from './skill-port'
import { makeFolder, writeSkill } from './testing'

function setUp() {
  const folder = makeFolder()
  const builtinSkillsDir = join(folder, 'builtin')
  writeSkill(builtinSkillsDir, 'web')
  writeSkill(builtinSkillsDir, 'pdf')
  const workspaceSkills = join(folder, 'workspace')
  writeSkill(workspaceSkills, 'pdf')
  writeSkill(workspaceSkills, 'private')
  configureSkillApplicationPort(new FilesystemSkillStore(() => workspaceSkills))
  const load = (...allowedWorkspaceSkillSlugs: string[]) =>
    loadRuntimeSkillCatalog({ workspaceRoot: 'ws', allowedWorkspaceSkillSlugs, builtinSkillsDir })
  return { folder, builtinSkillsDir, workspaceSkills, load }
}

it('gives a run the built-in skills and the workspace skills it is allowed', () => {
  const { load } = setUp()
  // The workspace has its own "pdf", but nothing was allowed, so the built-in one stays. "web" was
  // written first, which shows that the order comes from the slug.
  expect(load().skills.map(({ slug, source }) => [slug, source])).toEqual([
    ['pdf', 'builtin'],
    ['web', 'builtin'],
  ])
  // The prefix is dropped and the store lowers the case. The missing skill and ".." are passed
  // over without an error.
  const catalog = load('korvane-runtime:PDF', 'missing', '..')
  expect(catalog.slugs).toEqual(['pdf', 'web'])
  for (const name of ['korvane-runtime:pdf', ' pdf ']) expect(catalog.resolve(name)?.source).toBe('workspace')
  // "private" exists but was not allowed, and "plugin:" leaves no slug after the colon.
  for (const name of ['private', '..', '', 'plugin:']) expect(catalog.resolve(name)).toBeUndefined()
})

it('lays the skills out as a plugin, in a folder of its own for each catalog', () => {
  const { folder, builtinSkillsDir, workspaceSkills, load } = setUp()
  const plugin = createRuntimeSkillPluginProjection(load(), folder)
  // Has the same slugs as the first catalog, but its "pdf" comes from another folder, so the
  // plugin needs a path of its own.
  const other = createRuntimeSkillPluginProjection(load('pdf'), folder)
  // The second call finds the folder already filled and must accept the links in it.
  expect(createRuntimeSkillPluginProjection(load(), folder)).toEqual(plugin)

  expect(plugin).toMatchObject({ type: 'local', name: 'korvane-runtime', skillSlugs: ['pdf', 'web'] })
  expect(readdirSync(join(plugin.path, 'skills'))).toEqual(['pdf', 'web'])
  const pdfOf = ({ path }: { path: string }) => realpathSync(join(path, 'skills/pdf'))
  expect([pdfOf(plugin), pdfOf(other)]).toEqual([join(builtinSkillsDir, 'pdf'), join(workspaceSkills, 'pdf')])
  expect(JSON.parse(readFileSync(join(plugin.path, '.claude-plugin/plugin.json'), 'utf8'))).toEqual({
    name: 'korvane-runtime',
    version: '1.0.0',
    description: 'Runtime-authorized Korvane Skills',
  })
})
