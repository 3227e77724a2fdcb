/*
 * Checks how the built-in skills folder is chosen and how a path is judged to lie in a skill. Both
 * tests work on real folders and links, because the answers depend on what exists on disk.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { describe, expect, it } from 'vitest'
import { BUILTIN_SKILLS_DIR_ENV, isPathInsideSkillPackage, resolveBuiltinSkillsRoot } from './builtin-skills-root'
import { makeFolder } from './testing'

describe('resolveBuiltinSkillsRoot', () => {
  it('takes a given folder as it is, else the first that exists', () => {
    const folder = makeFolder()
    const resourcesPath = join(folder, 'resources')
    const appRootPath = join(folder, 'app')
    const environment = { [BUILTIN_SKILLS_DIR_ENV]: 'missing' }
    expect(resolveBuiltinSkillsRoot({ explicitRoot: '/given' }, environment)).toBe('/given')
    // A blank root counts as none given, so the environment decides, even though its folder does
    // not exist.
    expect(resolveBuiltinSkillsRoot({ explicitRoot: ' ' }, environment)).toBe(resolve('missing'))

    const packaged = { isPackaged: true, resourcesPath, appRootPath }
    // Neither folder made by this test exists yet, so the first candidate is the answer.
    expect(resolveBuiltinSkillsRoot(packaged, {})).toBe(join(resourcesPath, 'bundled-skills'))
    mkdirSync(join(appRootPath, 'bundled-skills'), { recursive: true })
    expect(resolveBuiltinSkillsRoot(packaged, {})).toBe(join(appRootPath, 'bundled-skills'))
  })
})

describe('isPathInsideSkillPackage', () => {
  it('follows links and knows missing files', () => {
    const folder = makeFolder()
    const root = join(folder, 'pdf')
    mkdirSync(root)
    // Its path starts with the same text as the root's, which a plain prefix check would accept.
    mkdirSync(join(folder, 'pdf-2'))
    symlinkSync(folder, join(root, 'outside'))
    symlinkSync(join(folder, 'nowhere'), join(root, 'dangling'))
    symlinkSync(root, join(folder, 'alias'))

    const inside = ['pdf', 'pdf/new/file.md', 'pdf/..data', 'alias/SKILL.md']
    // The dangling link exists but has no real path, and the empty path is the root's own parent.
    const outside = ['pdf-2', 'pdf/outside/other.md', 'pdf/dangling', '']
    const check = (path: string) => isPathInsideSkillPackage(root, join(folder, path))
    expect(inside.filter(check)).toEqual(inside)
    expect(outside.filter(check)).toEqual([])
    expect(isPathInsideSkillPackage(join(folder, 'missing'), join(folder, 'missing/file'))).toBe(false)
  })
})
