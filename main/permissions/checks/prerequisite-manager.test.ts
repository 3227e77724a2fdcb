/*
 * Follows a PrerequisiteManager, new for each test, through what it remembers: files read,
 * refusals made and skill packages opened. Guides, packages and links are real files in a
 * workspace that is removed afterwards. Asking is not free of effects, since each refusal is
 * counted, so the expectations hold only in the order written.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getSourceGuidePath } from '../../config/sources/sources'
import { openSourceWorkspace } from '../../sources/testing'
import { PrerequisiteManager } from './prerequisite-manager'

let workspace: ReturnType<typeof openSourceWorkspace>
let manager: PrerequisiteManager

beforeEach(() => {
  workspace = openSourceWorkspace()
  manager = new PrerequisiteManager({ workspaceRootPath: workspace.root })
})
afterEach(() => workspace.remove())

const refusal = (toolName: string) => {
  const check = manager.checkPrerequisites(toolName)
  return check.allowed ? undefined : check.blockReason
}

it("asks once for a source's guide", () => {
  // The guide does not exist yet, and a missing file is not demanded.
  expect(refusal('mcp__crm__list')).toBeUndefined()
  const guide = getSourceGuidePath(workspace.root, 'crm')
  mkdirSync(join(guide, '..'), { recursive: true })
  writeFileSync(guide, '# CRM')

  expect(refusal('mcp__crm__list')).toContain(`Please read the file at ${guide} first`)
  // Still unread, but the one refusal is used up.
  expect(refusal('mcp__crm__list')).toBeUndefined()
  manager.resetReadState()
  // The reset also forgot the refusal. The api_ name leads to the same guide.
  expect(refusal('api_crm')).toContain(guide)
  manager.resetReadState()
  manager.trackReadTool({ file_path: guide })
  expect(refusal('mcp__crm__list')).toBeUndefined()
  expect(refusal('mcp__session__call_llm')).toBeUndefined()
})

it("asks once for a skill's instructions", () => {
  const [first, second] = [join(homedir(), 'a/SKILL.md'), '/skills/b/SKILL.md']
  manager.registerSkillPrerequisites(['~/a/SKILL.md', second])
  // Read is exempt and uses up no refusal, or the files could not be read.
  expect(refusal('Read')).toBeUndefined()
  expect(refusal('Glob')).toMatch(new RegExp(`to read: ${first}, ${second}$`))
  expect(manager.trackBashSkillRead({ command: `cat ${first}` })).toBe(true)
  expect(manager.trackBashSkillRead({ command: `cat ${first}` })).toBe(false)
  // Refusals are counted per list of pending files. With the first file read the list is a new
  // one, so Glob is refused again.
  expect(refusal('Glob')).toContain(second)
  expect(refusal('Glob')).toBeUndefined()
})

it('opens the package of a registered skill', () => {
  const skill = join(workspace.folder, 'skill')
  mkdirSync(skill)
  expect(manager.isRegisteredSkillPackagePath(join(skill, 'notes.md'))).toBe(false)
  manager.registerSkillPrerequisites([join(skill, 'SKILL.md')])
  manager.markSkillInstructionsLoaded([join(skill, 'SKILL.md')])
  expect(refusal('Glob')).toBeUndefined()
  // Reading the instructions ends the demand, but the package stays open.
  expect(manager.isRegisteredSkillPackagePath(join(skill, 'notes.md'))).toBe(true)
  expect(manager.isRegisteredSkillPackagePath(join(skill, '../other.md'))).toBe(false)
  expect(manager.isBuiltinSkillPath(skill)).toBe(false)
})

it('opens the package itself, not what its link leads to later', () => {
  const [skill, link] = [join(workspace.folder, 'skill'), join(workspace.folder, 'link')]
  mkdirSync(skill)
  symlinkSync(skill, link)
  manager.registerSkillPrerequisites([join(link, 'SKILL.md')])
  // The link's target was resolved at registration, so pointing it at the home folder now opens
  // nothing there.
  rmSync(link)
  symlinkSync(homedir(), link)
  expect(manager.isRegisteredSkillPackagePath(join(link, 'notes.md'))).toBe(false)
  expect(manager.isRegisteredSkillPackagePath(join(skill, 'notes.md'))).toBe(true)
})
