/*
 * Runs the skill functions of a partner against a real skill store in a new folder for each test.
 * The store is put behind the port before each test, so imports, lists and deletions go through
 * the same path as in the program. The remaining tests cover the choice of skills by scope and the
 * making of slugs, which need no stored skill.
 */
import { join } from 'node:path'
import { beforeEach, describe, expect, it } from 'vitest'
import { FilesystemSkillStore } from '../config/skills/filesystem-skill-store'
import { configureSkillApplicationPort } from '../config/skills/skill-port'
import { makeFolder, writeSkill } from '../config/skills/testing'
import {
  deleteDigitalHumanSkillAsset,
  importDigitalHumanSkillAsset,
  importDigitalHumanSkillAssetAsync,
  listDigitalHumanSkillAssetMetadata,
  listDigitalHumanSkillSlugs,
  normalizeDigitalHumanSkillSlug,
  selectDigitalHumanSkillsForScope,
} from './skill-assets'

let skillsDir: string
beforeEach(() => {
  skillsDir = makeFolder()
  configureSkillApplicationPort(new FilesystemSkillStore(() => skillsDir))
})

describe("a partner's skills", () => {
  it('are imported under a slug made from their name, replaced, listed and deleted', async () => {
    const folder = writeSkill(makeFolder(), 'Data Report', { fields: 'description: Old\nname_zh: 报告' })
    const imported = importDigitalHumanSkillAsset('partner', { sourcePath: folder })
    expect(imported).toMatchObject({
      slug: 'data-report',
      name: 'Data Report',
      name_zh: '报告',
      path: join(skillsDir, 'data-report'),
    })

    writeSkill(join(folder, '..'), 'Data Report', { fields: 'description: New' })
    // The path of SKILL.md stands for its folder, so the slug is the same as before and the first
    // import is replaced.
    await importDigitalHumanSkillAssetAsync('partner', { sourcePath: join(folder, 'SKILL.md') })
    // A slug without any usable character becomes one made from a hash.
    await importDigitalHumanSkillAssetAsync('partner', { sourcePath: folder, slug: ' 技能 ' })
    const [first, ...others] = listDigitalHumanSkillAssetMetadata('partner')
    expect(first).toMatchObject({ slug: 'data-report', description: 'New' })
    expect(first).not.toHaveProperty('content')
    // The match also checks the length, so the second import has added no further skill.
    expect(others).toMatchObject([{ slug: 'skill-99aea2f913' }])

    expect(deleteDigitalHumanSkillAsset('partner', 'data-report').skill).toMatchObject({ description: 'New' })
    // Deleting a skill that is gone is no error.
    expect(deleteDigitalHumanSkillAsset('partner', 'data-report')).toEqual({ slug: 'data-report', skill: null })
    expect(listDigitalHumanSkillSlugs('partner')).toEqual(['skill-99aea2f913'])
  })

  it('are enabled in the order of the scope, and never without one', () => {
    const skills = [{ slug: 'a' }, { slug: 'b' }]
    expect(selectDigitalHumanSkillsForScope(skills, [' b ', 'a', 'b', 'x'])).toEqual([{ slug: 'b' }, { slug: 'a' }])
    expect(selectDigitalHumanSkillsForScope(skills, undefined)).toEqual([])
  })
})

it.each([
  [' My_Skill.v2 ', 'my_skill.v2'],
  [' My Skill! ', 'my-skill'],
  ['---', 'skill-5d8ec6f620'],
  ['PDF合并', 'skill-5d8ec6f620'],
  ['skill-5d8ec6f620', 'skill-5d8ec6f620'],
  // The skill store takes no hyphen at the end, and a scope has to name the skill as it is stored.
  [`${'a'.repeat(63)} b`, 'a'.repeat(63)],
])('makes a slug of "%s"', (name, slug) => {
  // The seed is fixed, so every name that gives no slug ends in the same hash.
  expect(normalizeDigitalHumanSkillSlug(name, '数据分析')).toBe(slug)
})
