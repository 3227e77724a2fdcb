/*
 * Checks which packages are read, how, and which are refused, mostly through a fixture that is
 * opened anew for each test. Archives come ready-made from other packers, from the project's own
 * writer, or from that writer with bytes changed afterwards, for claims it wouldn't make itself. A
 * refused archive must leave neither temporary folders nor revisions behind. The remaining tests
 * cover names per platform, other spellings in the JSON files, and links in folder packages.
 */
import { existsSync, readFileSync, symlinkSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { loadTemplate } from './template-loader'
import { openRoles, type PackageFiles, type Roles, skillText, smallestPackage, zipOfFiles } from './testing'
import { normalizeZipEntryName } from './zip-entries'

const MIB = 1024 * 1024

let fixture: Roles
// Each test starts with its own fixture, so counts of leftovers and revisions don't depend on the
// tests before it.
beforeEach(async () => {
  fixture = await openRoles()
})
afterEach(() => fixture.remove())

const packedBy = (packer: string) => join(import.meta.dirname, 'archives', `${packer}.zip`)

describe('an archive of another packer', () => {
  it.each(['zip', 'streamed', 'python', 'bsdtar', 'gbk'])('loads with its Chinese names: %s', async packer => {
    // Arrays inside toMatchObject must agree in length and order, so this pins the sorting too.
    // The names stand by their pinyin (ding, gui, kong, tu); by code point, 图片 would come first.
    expect(await fixture.roles.inspectLocalTemplate(packedBy(packer))).toMatchObject({
      manifest: { name: '小模板' },
      knowledgeFiles: ['定价.md', '规则.md', '空.md', '图片.md'],
    })
    expect(fixture.leftovers()).toEqual([])
  })

  it('brings a link as a text file', async () => {
    // A zip keeps a link's target as the data of its entry. Getting that path as the role text
    // shows that the data went into a plain file and nothing was read through the link.
    expect((await loadTemplate(packedBy('link'))).rolePrompt).toBe('/etc/passwd')
  })
})

/** Our writer takes no unsafe name, so a harmless one of the same length is replaced afterwards. */
async function withEntry(name: string): Promise<Buffer> {
  // The length must stay equal because the headers store it and the directory stores offsets:
  // '../x' replaces '####' without moving a byte. Latin-1 maps each byte to one character and
  // back, so the binary parts survive.
  const placeholder = '#'.repeat(name.length)
  const archive = await zipOfFiles({ ...smallestPackage(), [placeholder]: 'x' })
  return Buffer.from(archive.toString('latin1').replaceAll(placeholder, name), 'latin1')
}

/** Changes what the directory claims about the last entry, by the offsets of its fields. */
async function claiming(files: PackageFiles, fields: Record<number, number>): Promise<Buffer> {
  const archive = await zipOfFiles(files)
  // The last signature of a directory entry marks the last file. Counted from there, the checksum
  // is at 16, the packed size at 20, the unpacked size at 24 and the position of the local header
  // at 42, four bytes each. Object keys arrive as strings, hence the Number() before adding.
  const header = archive.lastIndexOf('PK\x01\x02')
  for (const [offset, value] of Object.entries(fields)) archive.writeUInt32LE(value, header + Number(offset))
  return archive
}

/**
 * Contents may be archives themselves. The row with a.zip and b.zip uses this: one unpacks to 1
 * byte and the other claims 256 MiB, so only their sum is over the limit.
 */
const withSkills = (skills: PackageFiles) =>
  zipOfFiles({
    ...smallestPackage(),
    ...Object.fromEntries(Object.entries(skills).map(([name, content]) => [`resources/skills/${name}`, content])),
  })

/**
 * many(3) gives f0, f1 and f2, all empty. The row below asks for 2001, one more than the limit.
 */
const many = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, index) => [`f${index}`, '']))

// Each row pairs a part of the expected message with a function, so an archive is built only when
// its row runs. A file 'a' beside 'a/b' is tried in both orders, since the clash shows at
// whichever comes second. The text of 11 characters claims to have 10. The two prices are equally
// long, so only the checksum tells them apart. 'my skill' and 'My-Skill.ZIP' lead to the same
// slug. The cron row asks for 30 February, a day that never comes.
it.each<[string, () => Buffer | Promise<Buffer>]>([
  ...['../x', '/x', 'C:x', 'a\\..\\b', 'a\0b', 'n'.repeat(256)].map((name): [string, () => Promise<Buffer>] => [
    `zip 包包含不安全路径: ${name}`,
    () => withEntry(name),
  ]),
  ['zip 包包含不安全路径: a/b', () => zipOfFiles({ a: '', 'a/b': '' })],
  ['zip 包包含不安全路径: a', () => zipOfFiles({ 'a/b': '', a: '' })],
  ['不安全路径: resources/docs/a/b', () => zipOfFiles({ 'resources/docs/a': '', 'resources/docs/a/b': '' })],
  ['不安全路径: resources/docs/a', () => zipOfFiles({ 'resources/docs/a/b': '', 'resources/docs/a': '' })],
  ['zip 包解压大小校验失败: a', () => claiming({ a: '11 letters.' }, { 24: 10 })],
  ['zip 包条目过多，最多支持 2000 个文件', () => zipOfFiles(many(2_001))],
  ['超过 256MB 限制', () => claiming({ a: 'x', b: '' }, { 24: 256 * MIB })],
  ['中央目录损坏', () => claiming({ a: 'x'.repeat(900), b: '' }, { 20: 900, 24: 900, 42: 0 })],
  ['本地文件头损坏 a', () => claiming({ a: '' }, { 42: 9_999 })],
  ['压缩数据损坏 a', () => claiming({ a: 'price: 900' }, { 16: crc32('price: 100') })],
  [
    '解压后过大',
    async () =>
      withSkills({ 'a.zip': await zipOfFiles({ a: 'x' }), 'b.zip': await claiming({ b: '' }, { 24: 256 * MIB }) }),
  ],
  ['未找到中央目录', async () => (await zipOfFiles(smallestPackage())).subarray(0, 200)],
  [
    '或只包含一个带 dh.manifest.json 的模板目录',
    () => zipOfFiles({ 'a/dh.manifest.json': '', 'b/dh.manifest.json': '' }),
  ],
  ['zip 包条目已加密，无法导入: p/', () => readFileSync(packedBy('encrypted'))],
  ['暂不支持 Zip64 模板包', () => readFileSync(packedBy('zip64'))],
  ['暂不支持的压缩方式: p/role.md', () => readFileSync(packedBy('bzip2'))],
  ['模板包含重复 SKILL: My-Skill', () => withSkills({ 'my skill/SKILL.md': '', 'My-Skill.ZIP': '' })],
  ['apps.json 不是有效的 JSON', () => zipOfFiles({ ...smallestPackage(), 'apps.json': '{' })],
  [
    'slug 必须是文本',
    () => zipOfFiles({ ...smallestPackage(), 'agents/a/SKILL.md': '', 'agents/a/agent.manifest.json': '{"slug":[]}' }),
  ],
  [
    '智能体 a无法使用：Invalid runnable agent slug',
    () => zipOfFiles({ ...smallestPackage(), 'agents/a/SKILL.md': '', 'agents/a/agent.manifest.json': '{"slug":"a"}' }),
  ],
  [
    '定时任务“晨报”无法使用：Cron 表达式不合法',
    () =>
      zipOfFiles({
        ...smallestPackage(),
        'schedules.json': '[{"name":"晨报","cron":"0 0 30 2 *","target":{"type":"prompt"},"params":{"prompt":"Hi"}}]',
      }),
  ],
  ['缺少可加载的 name 或 description: pdf', () => withSkills({ 'pdf/README.md': '' })],
])('refuses an archive with %j and leaves everything as it was', async (complaint, pack) => {
  const templatePath = fixture.writeArchive(await pack())
  await expect(fixture.roles.inspectLocalTemplate(templatePath)).rejects.toThrow(complaint)
  // Both ways in must refuse with the same complaint; the last check then covers what either of
  // them left behind.
  await expect(fixture.roles.instantiateLocalTemplate({ wkpCode: 'W1', templatePath })).rejects.toThrow(complaint)
  expect([fixture.leftovers(), fixture.countRevisions()]).toEqual([[], 0])
})

it('refuses an overlong archive without reading it', async () => {
  const path = fixture.writeArchive(Buffer.alloc(0))
  // Lengthens the empty file to 3000 MiB without building a buffer of that size. The size alone
  // has to bring up the message about the limit.
  truncateSync(path, 3_000 * MIB)
  await expect(fixture.roles.inspectLocalTemplate(path)).rejects.toThrow('超过 256MB 限制')
})

// Windows takes a colon for a drive or stream, NUL and COM1 for devices even with an extension,
// and drops a dot or space at the end of a name. The platform is an argument, so the test runs on
// any system.
it.each(['a:b/../c', 'docs/a:b', 'NUL', 'docs/com1.txt', 'name.', 'name /a'])('refuses “%s” on Windows', name => {
  expect(() => normalizeZipEntryName(name, 'win32')).toThrow('zip 包包含不安全路径')
})

it('skips what macOS adds, and takes the names of Windows elsewhere', () => {
  const names = ['__MACOSX/._a', 'a/.DS_Store', 'a//b\\', 'docs/NUL']
  // undefined means that an entry is skipped, not refused. In 'a//b\\' the empty part goes, the
  // backslash becomes a slash, and the slash at the end stays.
  expect(names.map(name => normalizeZipEntryName(name, 'linux'))).toEqual([undefined, undefined, 'a/b/', 'docs/NUL'])
})

it('reads the other spellings of a package, and drops what makes no sense', async () => {
  const json = JSON.stringify
  // The role file begins with a byte order mark, which JSON.parse alone would reject, and mixes
  // snake case with camel case. Among the valid entries are a repeated 'a', numbers where text or
  // an object belongs, an app without a code and a schedule without a time.
  const summary = await fixture.roles.inspectLocalTemplate(
    fixture.write('package', {
      ...smallestPackage(),
      'role.manifest.json': `\uFEFF${json({
        description: ' Sells ',
        stance: 'Calm',
        boundaries: { accepts: ['a', 'a', 1], refusalPolicy: 'never' },
        tool_scope: { apps: ['A2'], skills: ['My Skill'] },
        features: { material_library: false },
      })}`,
      'apps.json': json([{ app_code: 'A1', appName: 'First' }, { name: 'No code' }, 3]),
      'schedules.json': json([
        { name: 'Kept', cronExpr: '0 9 * * *', target: { type: 'app', app_code: 'A1' } },
        { name: 'No time', target: { type: 'prompt' } },
        { name: 'Chain', cron: '0 9 * * *', target: { type: 'workflow' } },
      ]),
      'resources/docs/a/规则.v2.md': '',
      'resources/skills/My Skill/SKILL.md': skillText('mine'),
    }),
  )
  // A2 comes from the role and A1 from the app list, in that order. The unknown refusal policy
  // falls back to 'strict', and '规则.v2.md' loses only its last extension. The skill is named by
  // the role and found as a folder, yet is listed once.
  expect(summary).toMatchObject({
    apps: [{ appCode: 'A1', name: 'First' }],
    schedules: [{ name: 'Kept', cron: '0 9 * * *', target: { appCode: 'A1' }, enabled: true }],
    hasSystemPrompt: false,
    roleProfile: {
      id: 'seller',
      positioning: 'Sells',
      professionalStance: 'Calm',
      tone: '专业、直接',
      boundaries: { inScope: ['a'], refusalPolicy: 'strict' },
      knowledge: { requiredResources: ['规则.v2'] },
      toolScope: { apps: ['A2', 'A1'], skills: ['my-skill'], sources: [] },
      capabilities: { materialLibrary: false },
    },
  })
})

it('takes nothing through the links of a folder package', async () => {
  const { roles, write, service } = fixture
  const secrets = write('secrets', { key: 'private', 'docs/key': 'private' })
  // role.md is left out so that a link can take its place. A linked one must count as missing,
  // although its target can be read.
  const { 'role.md': _role, ...withoutRole } = smallestPackage()
  const noRole = write('no-role', withoutRole)
  symlinkSync(join(secrets, 'key'), join(noRole, 'role.md'))
  await expect(roles.inspectLocalTemplate(noRole)).rejects.toThrow('本地职业模板缺少 role.md')

  const noResources = write('no-resources', smallestPackage())
  // The target does hold docs/key, so an empty document list shows that the linked folder wasn't
  // entered. system.md is optional, so its link is passed over without an error.
  symlinkSync(secrets, join(noResources, 'resources'))
  symlinkSync(join(secrets, 'key'), join(noResources, 'system.md'))
  expect(await roles.inspectLocalTemplate(noResources)).toMatchObject({ knowledgeFiles: [], hasSystemPrompt: false })

  const templatePath = write('package', { ...smallestPackage(), 'resources/skills/a/SKILL.md': skillText('a') })
  symlinkSync(join(secrets, 'key'), join(templatePath, 'resources/skills/a/notes.md'))
  expect((await roles.instantiateLocalTemplate({ wkpCode: 'W1', templatePath })).imported.skills).toEqual(['a'])
  // existsSync follows links and the target still exists, so false rules out both a copied file
  // and a copied link.
  expect(existsSync(join(service.getWorkspacePath('W1'), 'skills/a/notes.md'))).toBe(false)
})
