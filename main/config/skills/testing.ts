/*
 * Puts skills on disk for tests: one function makes a temporary root that goes away with the test,
 * the other writes a skill's folder into it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

export function makeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-skills-'))
  // Needs a running test, so call `makeFolder` inside one and not while tests are being collected.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

export interface SkillOfTest {
  name?: string
  /** Further lines of the front matter. */
  fields?: string
  fileName?: string
}

/** Answers the path of the skill's folder. */
export function writeSkill(skillsDir: string, slug: string, skill: SkillOfTest = {}): string {
  const { name = slug, fields = 'description: Does it', fileName = 'SKILL.md' } = skill
  const path = join(skillsDir, slug)
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, fileName), `---\nname: ${name}\n${fields}\n---\nInstructions of ${name}\n`)
  return path
}
