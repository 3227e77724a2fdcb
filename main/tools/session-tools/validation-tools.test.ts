/*
 * Runs the validation tools and the preference update against a configuration that is opened
 * before each test and closed after it. The handlers are called directly with a context made for
 * tests, and mostly the text is checked, since that is what the model gets to read. The skill test
 * also lays out folders of its own, to show which of several places a skill is taken from.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { loadPreferences, savePreferences } from '../../config/preferences'
import { FilesystemSkillStore } from '../../config/skills/filesystem-skill-store'
import { configureSkillApplicationPort } from '../../config/skills/skill-port'
import { writeSkill } from '../../config/skills/testing'
import { type ConfigurationOfTest, openConfiguration } from '../../config/testing'
import { textOf, toolContextOfTest } from '../testing'
import { validateSlug } from '../validation-result'
import { handleConfigValidate } from './config-validate'
import { handleMermaidValidate } from './mermaid-validate'
import { handleSkillValidate } from './skill-validate'
import { handleUpdatePreferences } from './update-preferences'

let configuration: ConfigurationOfTest
beforeEach(() => {
  configuration = openConfiguration()
})
// Closed after a failed test as well, so the next one starts with its own configuration.
afterEach(() => configuration.close())

it('remembers what it was told about the user and keeps the rest', () => {
  savePreferences({ name: 'Ann', location: { city: 'Bonn', country: 'Germany' } })
  const update = (input: Parameters<typeof handleUpdatePreferences>[1]) =>
    textOf(handleUpdatePreferences(toolContextOfTest(), input))

  // The empty name is missing from the answer, while `false` counts as a given value.
  expect(update({ timezone: 'Europe/Berlin', name: '', city: 'Berlin', includeCoAuthoredBy: false })).toBe(
    'Updated user preferences: timezone, includeCoAuthoredBy, location.city',
  )
  // The location is merged field by field: the city changes from Bonn to Berlin and the country
  // stays.
  expect(loadPreferences()).toMatchObject({
    name: 'Ann',
    timezone: 'Europe/Berlin',
    includeCoAuthoredBy: false,
    location: { city: 'Berlin', country: 'Germany' },
  })
  // With nothing left after filtering, the answer says so and is no error.
  expect(update({ name: '' })).toBe('No preferences were updated (no valid fields provided)')
})

it('reports findings about the configuration as its answer', () => {
  const result = handleConfigValidate(toolContextOfTest(), { target: 'config' })
  expect(result.isError).toBe(false)
  expect(textOf(result)).toMatch(/^✗ Validation failed\n\nErrors:\n {2}- : Application configuration .*\n {4}→ Run/)
})

it.each([
  ['a--b', undefined],
  ['a', undefined],
  ['My Skill!', 'my-skill'],
  ['-a', 'a'],
  ['___', 'valid-slug-name'],
])('suggests a slug for %s', (slug, suggestion) => {
  const { errors } = validateSlug(slug)
  // Where the row has undefined, the expected value is undefined too: the row asks that no
  // suggestion is made, and doesn't tell whether the slug is valid.
  expect(errors[0]?.suggestion).toBe(suggestion && `Suggested: '${suggestion}'`)
})

it("finds a skill where the session's agent would, and says what is wrong with it", async () => {
  const workspacePath = join(configuration.folder, 'workspace')
  const builtinSkills = join(configuration.folder, 'builtin')
  const installedSkills = join(configuration.folder, 'content')
  // Installed skills are found through this port, so it is set before the first validation.
  configureSkillApplicationPort(new FilesystemSkillStore(() => installedSkills))
  const context = toolContextOfTest({ workspacePath, runtimeEnv: { KORVANE_BUILTIN_SKILLS_DIR: builtinSkills } })
  const validate = async (skillSlug: string) => {
    const result = await handleSkillValidate(context, { skillSlug })
    return { isError: result.isError, text: textOf(result) }
  }
  // The same slug goes into both folders, so that the check below shows which one wins: the
  // installed skill, reported as the workspace tier.
  writeSkill(builtinSkills, 'review')
  writeSkill(installedSkills, 'review')
  writeSkill(builtinSkills, 'built-in')
  mkdirSync(join(workspacePath, 'skills', 'draft'), { recursive: true })
  // Breaks three rules at once: the name is empty, the description is missing and the body is only
  // white space. Each must show up as a finding of its own.
  writeFileSync(join(workspacePath, 'skills', 'draft', 'SKILL.md'), "---\nname: ''\n---\n \n")

  const review = await validate('review')
  expect(review.isError).toBe(false)
  expect(review.text).toContain(`Validated from workspace tier: ${installedSkills}`)
  expect((await validate('built-in')).text).toContain('Validated from builtin tier')

  const draft = await validate('draft')
  expect(draft).toMatchObject({ isError: true, text: expect.stringMatching(/^Validated from workspace tier/) })
  for (const path of ['name', 'description', 'content']) expect(draft.text).toContain(`\n  - ${path}: `)

  // A slug that lies nowhere is answered with the places that were searched, the builtin folder
  // among them.
  const missing = await validate('missing')
  expect(missing.text).toMatch(/^\[ERROR\] SKILL\.md not found for skill "missing"\. Searched:\n/)
  expect(missing.text).toContain(`  - ${join(builtinSkills, 'missing', 'SKILL.md')} (builtin)`)
})

// The second diagram never closes its bracket, so it has to fail in the parser.
it.each([
  ['flowchart LR\n  A[Start now] -->|yes| B{Done?}', true],
  ['flowchart LR\n  A[Start --> B', false],
])('checks a diagram without a browser', async (code, valid) => {
  const result = await handleMermaidValidate(toolContextOfTest(), { code })
  // The verdict is given twice, as the error flag and within the JSON text, and both must agree.
  expect(result.isError).toBe(!valid)
  expect(JSON.parse(textOf(result))).toMatchObject({ valid })
})
