/*
 * Checks how the text of a SKILL.md becomes a skill and how a folder of skill folders is listed.
 * The first group hands bare text to `parseSkillFile`; the second writes real folders and goes
 * through `loadSkillsFromDir`, which passes each folder name on to `loadSkillFromDir`. Faulty
 * input is expected to end in null or an empty list, not in an exception.
 */
import { execFileSync, spawn } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished } from 'vitest'
import { loadSkillFromDir, loadSkillsFromDir, parseSkillFile } from './skill-file'
import { makeFolder, writeSkill } from './testing'

/**
 * Name and description are always valid here, so a case turns on its own lines alone.
 */
const parse = (fields: string) => parseSkillFile(`---\nname: PDF\ndescription: Reads\n${fields}\n---\nBody`)?.metadata

describe('a SKILL.md file', () => {
  // A blank `name_zh` still wins over `name_cn`, because `??` passes over null and undefined only:
  // " " is trimmed to "" and ends as undefined.
  it.each([
    ['name_zh: " "\nname_cn: 文档', { name_zh: undefined }],
    ['name_cn: " 文档 "', { name_zh: '文档' }],
    ['requiredSources: mail', { requiredSources: ['mail'] }],
    ['requiredSources: [mail, " mail ", "", 3]', { requiredSources: ['mail'] }],
    ['requiredSources: []', { requiredSources: undefined }],
    ['icon: ./icon.png', { icon: undefined }],
    ['icon: 🚀\nglobs: ["*.pdf"]', { icon: '🚀', globs: ['*.pdf'] }],
  ])('with %j', (fields, expected) => {
    expect(parse(fields)).toMatchObject(expected)
  })

  it.each([
    'No front matter',
    '---\nname: PDF\n---\nNo description',
    '---\nname: ""\ndescription: Reads\n---\n',
    '---\nname: [\n---\n',
  ])('is no skill: %j', text => {
    expect(parseSkillFile(text)).toBeNull()
  })
})

describe('a skills folder', () => {
  it('gives the skills of its folders and passes over everything else', () => {
    const folder = makeFolder()
    const path = writeSkill(folder, 'pdf')
    writeFileSync(join(path, 'icon.png'), '')
    writeFileSync(join(path, 'icon.svg'), '')
    // Empty `fields` leave out the description, so this folder is read but yields null.
    writeSkill(folder, 'broken', { fields: '' })
    writeFileSync(join(folder, 'SKILL.md'), '---\nname: a\ndescription: b\n---\n')

    expect(loadSkillsFromDir(folder, 'global')).toEqual([
      expect.objectContaining({
        slug: 'pdf',
        content: 'Instructions of pdf\n',
        iconPath: join(path, 'icon.svg'),
        source: 'global',
        updatedAt: expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/),
      }),
    ])
    // Listing `SKILL.md` fails because it is a file, and that counts as an empty folder too.
    for (const name of ['missing', 'SKILL.md']) expect(loadSkillsFromDir(join(folder, name), 'global')).toEqual([])
    expect(['..', '', '.', 'pdf/../pdf'].map(slug => loadSkillFromDir(folder, slug, 'global'))).toEqual(
      Array(4).fill(null),
    )
  })

  it.skipIf(process.platform === 'win32')('is not held up by a pipe in the place of a skill', () => {
    const folder = makeFolder()
    const pipe = join(folder, 'endless/SKILL.md')
    mkdirSync(join(folder, 'endless'))
    execFileSync('mkfifo', [pipe])
    // Whoever reads the pipe gets a skill from it.
    const writer = spawn('sh', ['-c', 'printf -- "---\\nname: a\\ndescription: b\\n---\\n" > "$0"', pipe])
    // Opening a pipe for writing blocks until someone reads it. Nobody should here, so the shell
    // would outlive the test unless it is killed.
    onTestFinished(() => {
      writer.kill()
    })
    expect(loadSkillsFromDir(folder, 'global')).toEqual([])
  })
})
