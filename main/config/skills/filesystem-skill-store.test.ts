/*
 * Runs the skill store on real folders, since its work is copying, renaming and following links.
 * Both ways to import go through the same cases for replacing, refusing and linked skill files.
 * The remaining tests use the synchronous import to set up what they list, delete or refuse.
 * Several also look at the folders themselves, to see that nothing is left over and the source is
 * unchanged.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { FilesystemSkillStore } from './filesystem-skill-store'
import { makeFolder, writeSkill } from './testing'

/**
 * Knows one workspace, "ws". Its skills folder is not created here, so a test can tell whether an
 * import got as far as making it.
 */
function setUp() {
  const folder = makeFolder()
  const skillsDir = join(folder, 'workspace', 'skills')
  const store = new FilesystemSkillStore(locator => {
    if (locator !== 'ws') throw new Error(`Workspace not found: ${locator}`)
    return skillsDir
  })
  return { folder, skillsDir, store }
}

// Awaiting works for both, as a plain value passes through `await` unchanged.
describe.each(['importFromPath', 'importFromPathAsync'] as const)('%s', method => {
  it('installs a copy and replaces the skill of that slug', async () => {
    const { folder, skillsDir, store } = setUp()
    const source = writeSkill(folder, 'My Skill!', { name: 'First' })
    writeFileSync(join(source, 'old.txt'), '')
    // The spaces around the locator are trimmed by the store, and the slug comes from the folder's
    // name.
    await store[method](' ws ', source)
    const next = writeSkill(folder, 'next', { name: 'Second' })
    symlinkSync('SKILL.md', join(next, 'link.md'))
    // Here the file itself is chosen, and the requested slug wins over the folder name "next".
    const skill = await store[method]('ws', join(next, 'SKILL.md'), 'my-skill')

    expect(skill).toMatchObject({ slug: 'my-skill', source: 'workspace', metadata: { name: 'Second' } })
    expect(store.list('ws')).toEqual([skill])
    // One entry means that neither the staging folder nor the backup stayed behind.
    expect(readdirSync(skillsDir)).toEqual(['my-skill'])
    // The missing old.txt shows that the folder was replaced and not merged.
    expect(readdirSync(skill.path).sort()).toEqual(['SKILL.md', 'link.md'])
    // The installed folder imported once more is already in its place.
    await expect(Promise.resolve(store[method]('ws', skill.path))).resolves.toEqual(skill)
  })

  it('leaves the installed skill alone when the new one has no description', async () => {
    const { folder, skillsDir, store } = setUp()
    const installed = store.importFromPath('ws', writeSkill(folder, 'pdf'))
    const bad = writeSkill(join(folder, 'bad'), 'pdf', { fields: '' })
    // The synchronous method throws at once. The async function around it turns that into a
    // rejection, so one expectation fits both methods.
    await expect(async () => store[method]('ws', bad)).rejects.toThrow(
      `SKILL.md 缺少可加载的 name 或 description: ${join(bad, 'SKILL.md')}`,
    )
    expect(store.get('ws', 'pdf')).toEqual(installed)
    expect(readdirSync(skillsDir)).toEqual(['pdf'])
  })

  it('copies a SKILL.md that is a link to a file elsewhere', async () => {
    const { folder, store } = setUp()
    const source = writeSkill(folder, 'pdf')
    renameSync(join(source, 'SKILL.md'), join(folder, 'AGENTS.md'))
    // The target is relative. Copied as a link, it would point to an AGENTS.md beside the
    // installed skill, where there is none.
    symlinkSync('../AGENTS.md', join(source, 'SKILL.md'))
    await store[method]('ws', source)
    // With the original gone, the skill loads only if its text was copied.
    rmSync(join(folder, 'AGENTS.md'))
    expect(store.get('ws', 'pdf')?.metadata.name).toBe('pdf')
  })
})

describe('FilesystemSkillStore', () => {
  it('finds a skill file in small letters, also behind a link, and leaves the source as it was', () => {
    const { folder, store } = setUp()
    const source = writeSkill(folder, 'small', { fileName: 'skill.md' })
    symlinkSync(source, join(folder, 'linked'))
    expect(store.importFromPath('ws', join(source, 'skill.md')).slug).toBe('small')
    // The slug comes from the name of the link, while the files come from the folder behind it.
    expect(store.importFromPath('ws', join(folder, 'linked')).slug).toBe('linked')
    expect(readdirSync(source)).toEqual(['skill.md'])
    expect(store.list('ws').map(({ slug }) => slug)).toEqual(['linked', 'small'])
  })

  it.each([
    ['a file of another name', 'pdf/README.md', '请选择包含 SKILL.md 的技能目录，或直接选择 SKILL.md 文件'],
    ['an unusable folder name', '_tmp', 'Invalid skill slug: _tmp'],
    ['a missing folder', 'missing', 'ENOENT'],
    ['a folder without a skill file', 'empty', 'ENOENT'],
    ['a file in the older Chinese encoding', 'gbk', '文件不是 UTF-8 编码'],
    ['one that no model could take in', 'huge', 'huge/SKILL.md'],
  ])('refuses %s', (_case, path, message) => {
    // Every source is prepared for every case, so that the cases differ only in the path they
    // import.
    const { folder, skillsDir, store } = setUp()
    writeFileSync(join(writeSkill(folder, 'pdf'), 'README.md'), '')
    writeSkill(folder, '_tmp')
    mkdirSync(join(folder, 'empty'))
    // The description alone has 1,048,576 characters, and the rest of the file comes on top.
    writeSkill(folder, 'huge', { fields: `description: ${'x'.repeat(2 ** 20)}` })
    // Latin-1 maps each byte to one character and back, so these bytes reach the file unchanged.
    // They are not valid UTF-8, as 0xc3 needs a following byte between 0x80 and 0xbf.
    const chineseName = Buffer.from([0xc3, 0xfb, 0xd7, 0xd6]).toString('latin1')
    writeFileSync(
      join(writeSkill(folder, 'gbk'), 'SKILL.md'),
      `---\nname: ${chineseName}\ndescription: x\n---\n`,
      'latin1',
    )
    expect(() => store.importFromPath('ws', join(folder, path))).toThrow(message)
    // The source is checked before the skills folder is made, so a refusal leaves no trace.
    expect(existsSync(skillsDir)).toBe(false)
  })

  it('leaves one out that has grown too large', () => {
    const { folder, store } = setUp()
    const { path } = store.importFromPath('ws', writeSkill(folder, 'pdf'))
    // Truncating to a greater length extends the file, here to 1 GiB, without the test having to
    // write that much.
    truncateSync(join(path, 'SKILL.md'), 2 ** 30)
    expect(store.list('ws')).toEqual([])
  })

  it('deletes a skill once and asks for a workspace', () => {
    const { folder, store } = setUp()
    store.importFromPath('ws', writeSkill(folder, 'pdf'))
    // "PDF" and "pdf" lead to the same folder, so the second call finds nothing to delete.
    expect([store.delete('ws', 'PDF'), store.delete('ws', 'pdf')]).toEqual([true, false])
    expect(readFileSync(join(folder, 'pdf/SKILL.md'), 'utf8')).toContain('pdf')
    expect(() => store.list(' ')).toThrow('Workspace locator is required')
    expect(() => store.get('other', 'pdf')).toThrow('Workspace not found: other')
    // Refused before a path is built; joined to the skills folder, it would name the parent.
    expect(() => store.delete('ws', '..')).toThrow('Invalid skill slug: ..')
  })

  it('lists the files of a skill with folders first and links unfollowed', () => {
    const { folder, store } = setUp()
    const source = writeSkill(folder, 'pdf')
    mkdirSync(join(source, 'scripts/empty'), { recursive: true })
    writeFileSync(join(source, 'scripts/run.py'), 'print()')
    symlinkSync('scripts', join(source, 'also'))
    store.importFromPath('ws', source)
    // The empty folder is left out. The link counts as a file whose size is the length of its
    // target's text, and it comes after the folder although "also" sorts before "scripts".
    expect(store.listFiles('ws', 'pdf')).toEqual([
      { name: 'scripts', type: 'directory', children: [{ name: 'run.py', type: 'file', size: 7 }] },
      { name: 'also', type: 'file', size: 'scripts'.length },
      { name: 'SKILL.md', type: 'file', size: expect.any(Number) },
    ])
    expect(store.listFiles('ws', 'other')).toEqual([])
  })
})
