/*
 * Runs the skill and download paths of the roles end to end, on real folders and real HTTP. Before
 * each test a fixture is opened and partner W1 is given a runtime, since skills can only be turned
 * on for a partner that has a role; the fixture is removed after each test. Skills come in by
 * folder import, from a market archive served by a local server, or inside a template package.
 * Many cases end by comparing `fixture.leftovers()` with an empty list, so a path that fails must
 * also clear up after itself.
 */
import { once } from 'node:events'
import { readFileSync, truncateSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { splitFrontMatter } from '../../platform/front-matter'
import { sha256 } from '../../platform/sha256'
import { downloadFile } from './download-file'
import { openRoles, type PackageFiles, type Roles, skillText, smallestPackage, zipOfFiles } from './testing'

let fixture: Roles
beforeEach(async () => {
  fixture = await openRoles()
  fixture.roles.ensurePartnerRuntime('W1')
})
afterEach(() => fixture.remove())

/**
 * The name serves both as the source folder and, unless a text is given, as the name inside
 * SKILL.md. Passing another text under the same name therefore aims at a skill that is already
 * there.
 */
const importSkill = (name: string, text: string | Uint8Array = skillText(name)) =>
  fixture.roles.importSkill({ wkpCode: 'W1', sourcePath: fixture.write(name, { 'SKILL.md': text }) })

const installed = (slug: string) =>
  readFileSync(join(fixture.service.getWorkspacePath('W1'), 'skills', slug, 'SKILL.md'), 'utf8')

async function serve(listener: RequestListener): Promise<string> {
  // Port 0 lets the system pick a free port, which is why the address is read only after
  // `listening`.
  const server = createServer(listener).listen(0, '127.0.0.1')
  // `close` by itself waits for open connections, and some listeners here never finish their
  // response, so those connections are cut as well.
  onTestFinished(() => void server.close().closeAllConnections())
  await once(server, 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

/**
 * Digest and size are worked out from the archive that is served, so the install succeeds unless
 * `changes`, which is spread last, spoils a field. The digest is sent in upper case, so the
 * comparison must not depend on case.
 */
async function fromMarket(files: PackageFiles, changes: object = {}) {
  const archive = await zipOfFiles(files)
  return fixture.roles.installMarketSkill({
    wkpCode: 'W1',
    skillId: 7,
    slug: 'pdf',
    version: '1.10',
    nameCn: '文档',
    downloadUrl: await serve((_request, response) => response.end(archive)),
    sha256: sha256(archive).toUpperCase(),
    size: archive.length,
    ...changes,
  })
}

it('keeps skills with similar names apart, and loses no change that is made meanwhile', async () => {
  const { roles } = fixture
  // All four imports are started without waiting, and the app scope is saved while they are under
  // way. If a change wrote back a role it had read too early, a skill or the app scope would be
  // missing below.
  const imports = Promise.all(['pdf', 'PDF合并', 'PDF转图片', '周报.技能'].map(name => importSkill(name)))
  await roles.saveAppScope({ wkpCode: 'W1', appIds: ['A2'] })
  const [pdf = '', merge, ...others] = (await imports).map(({ skill }) => skill.slug)
  // The order is that in which the imports were started, because changes of one partner take
  // turns.
  expect(roles.listEnabledSkillSlugs('W1')).toEqual([pdf, merge, ...others])
  expect(fixture.service.policy.getRuntimeRoleProfile('W1')?.toolScope?.apps).toEqual(['A2'])

  const { deleted, snapshot } = await roles.deleteSkill({ wkpCode: 'W1', slug: 'PDF合并' })
  expect([deleted, snapshot.assets.enabledSkillSlugs]).toEqual([true, [pdf, ...others]])
  expect((await roles.deleteSkill({ wkpCode: 'W1', slug: 'PDF合并' })).deleted).toBe(false)
  // `gone` names no skill, and ` pdf ` and `pdf` are one skill after trimming, so three entries
  // come down to one.
  expect(await roles.setEnabledSkillSlugs('W1', ['gone', ' pdf ', 'pdf'])).toEqual(['pdf'])
  // No runtime was set up for W2, so there is no role to write the list into.
  await expect(roles.setEnabledSkillSlugs('W2', [])).rejects.toThrow('数字伙伴运行环境尚未准备好')
})

it('copies nothing of a folder that is too large for a skill', async () => {
  const downloads = fixture.write('Downloads', { 'SKILL.md': skillText('one'), 'film.mp4': '' })
  // `truncateSync` extends the empty file to its full length without writing the content. The film
  // alone reaches 256MB exactly, and the few bytes of SKILL.md take the sum over it.
  truncateSync(join(downloads, 'film.mp4'), 256 * 1024 * 1024)
  // The source is the SKILL.md itself, yet the message names the folder around it, since that is
  // what would be copied.
  await expect(fixture.roles.importSkill({ wkpCode: 'W1', sourcePath: join(downloads, 'SKILL.md') })).rejects.toThrow(
    `超过 256MB 限制: ${downloads}`,
  )
})

it.each([
  [skillText('a', 'description: Use when: the user asks'), '第 3 行的 YAML 有误'],
  [skillText('a', 'description: b\nargument-hint: [file] [mode]'), '第 4 行的 YAML 有误'],
  [skillText('a', 'description: b\nglobs: *.ts'), '第 4 行的 YAML 有误'],
  [skillText('12306'), 'name 必须是文本'],
  [`\n${skillText('a')}`, '文件必须是 UTF-8'],
  [Buffer.from(`\uFEFF${skillText('a')}`, 'utf16le'), '文件必须是 UTF-8'],
])(
  'says what is wrong with skill %#, wherever it comes from, and keeps the one that is there',
  async (text, reason) => {
    // A good skill is installed first, so that the last line can show that none of the three
    // refused attempts replaced it.
    await importSkill('pdf')
    await expect(importSkill('pdf', text)).rejects.toThrow(`SKILL.md（${reason}`)
    // The market and the template name the skill in their message, because the user didn't pick
    // that file by hand.
    const named = `SKILL.md 缺少可加载的 name 或 description: pdf（${reason}`
    await expect(fromMarket({ 'SKILL.md': text })).rejects.toThrow(named)
    const templatePath = fixture.write('package', { ...smallestPackage(), 'resources/skills/pdf/SKILL.md': text })
    await expect(fixture.roles.instantiateLocalTemplate({ wkpCode: 'W1', templatePath })).rejects.toThrow(named)
    expect([installed('pdf'), fixture.leftovers()]).toEqual([skillText('pdf'), []])
  },
)

describe('a skill of the market', () => {
  const good = { 'SKILL.md': skillText('pdf') }

  it('is stamped, with what its author wrote left as it is', async () => {
    // The author's text has a comment, an own `skill_id` and an own `name_zh`. The comment and the
    // Chinese name must survive, the latter over the market's `nameCn`, while `skill_id` must end
    // up as the market's 7, written as text.
    const text = skillText('pdf', '# Mine\ndescription: Does it\nskill_id: 1\nname_zh: 合并')
    // The skill lies one folder down and its file name is in lower case; both are accepted.
    const { skill, snapshot } = await fromMarket({ 'pdf-main/skill.md': text, 'README.md': '' })
    expect([skill.name_zh, snapshot.assets.enabledSkillSlugs]).toEqual(['合并', ['pdf']])
    expect(installed('pdf')).toMatch(/^---\nname: pdf\n# Mine\n.*\n---\nDo it\.\n$/s)
    expect(splitFrontMatter(installed('pdf')).frontMatter).toMatchObject({
      install_source: 'market',
      skill_id: '7',
      version: '1.10',
    })
    expect(fixture.leftovers()).toEqual([])
  })

  // A digest of 63 characters is malformed, while one of 64 is well formed but belongs to other
  // content, hence two different complaints. A size of 0 counts as a stated size and not as a
  // missing one.
  it.each<[PackageFiles, object, string]>([
    [good, { sha256: 'a'.repeat(63) }, '市场 Skill 下载摘要无效'],
    [good, { sha256: 'a'.repeat(64) }, 'SHA-256 不匹配'],
    [good, { size: 0 }, '期望 0 bytes'],
    [{ 'README.md': '' }, {}, '市场 Skill ZIP 缺少 SKILL.md'],
    [{ ...good, 'more/SKILL.md': '' }, {}, '只能包含一个 SKILL.md'],
    [{ 'SKILL.md': skillText('pdf', 'description: " "') }, {}, 'frontmatter 缺少 description'],
  ])('changes nothing when it is refused (%#)', async (files, changes, complaint) => {
    await expect(fromMarket(files, changes)).rejects.toThrow(complaint)
    expect([fixture.roles.listEnabledSkillSlugs('W1'), fixture.leftovers()]).toEqual([[], []])
  })
})

describe('a download', () => {
  // Any address but `/here` is redirected, so the location `/` leads back to itself without end,
  // while `here` is relative and has to be resolved against the first address.
  const redirect =
    (location: string): RequestListener =>
    (request, response) =>
      request.url === '/here' ? response.end('zip') : response.writeHead(302, { location }).end()

  it('follows a redirect, and keeps its folder until the page has it removed', async () => {
    const downloadUrl = await serve(redirect('here'))
    // The slash and the run of spaces each become one hyphen and the extension goes to lower case,
    // which keeps the file directly inside `tempDir`.
    const result = await fixture.roles.downloadStoreTemplate({ id: 'a', downloadUrl, fileName: '../My  role.ZIP' })
    expect(result).toMatchObject({ bytes: 3, templatePath: join(result.tempDir, '..-My-role.zip') })
    await fixture.roles.cleanupTempTemplate(result)
    expect(fixture.leftovers()).toEqual([])
  })

  // In the last case 9 bytes are announced and the connection is destroyed after 1, so a short
  // body must not pass for a complete one.
  it.each<[string, RequestListener]>([
    ['仅支持 http/https', redirect('file:///etc/passwd')],
    ['重定向次数过多', redirect('/')],
    ['HTTP 404', (_request, response) => response.writeHead(404).end()],
    [
      '连接中断',
      (_request, response) => response.writeHead(200, { 'content-length': 9 }).write('a', () => response.destroy()),
    ],
  ])('fails with “%s” and leaves nothing', async (complaint, listener) => {
    const downloadUrl = await serve(listener)
    await expect(fixture.roles.downloadStoreTemplate({ id: 'a', downloadUrl })).rejects.toThrow(complaint)
    expect(fixture.leftovers()).toEqual([])
  })

  // The first server doesn't even send headers; the second sends them with one byte and then
  // stalls. The time limit has to cover both phases.
  it.each<RequestListener>([() => {}, (_request, response) => response.write('a')])(
    'gives up on a server that falls silent (%#)',
    async listener => {
      const download = downloadFile(await serve(listener), join(fixture.folder, 'a.zip'), 200)
      await expect(download).rejects.toThrow('下载数字人模板超时')
    },
  )
})
