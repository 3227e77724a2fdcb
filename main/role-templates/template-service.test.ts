/*
 * Puts the role service of `openRoles` through whole journeys: packages are written to disk, hired
 * into a partner, exported and hired again, and the outcome is read back from the tasks, the
 * knowledge and the folders. The helpers describe a package as a map from path to content, so that
 * a test spreads `smallestPackage` and adds what it is about. `fixture` is opened anew before a
 * test and removed after it. Within a test the order of the steps counts, because a later hire
 * meets what an earlier one left behind.
 */
import { chmodSync, existsSync, readFileSync, symlinkSync, truncateSync } from 'node:fs'
import { basename, join } from 'node:path'
import { unzipSync } from 'fflate'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { isKnowledgeSourceSearchable } from '../knowledge/base/manifest'
import { answerKnowledgeQuery, callKnowledgeThread } from '../knowledge/knowledge-base'
import { makeTemporaryFolder, removeAbandonedTemporaryFolders } from './folders'
import { openRoles, type PackageFiles, type Roles, skillText, smallestPackage } from './testing'

const json = JSON.stringify

/**
 * The helpers read this when they are called, so they work inside a test but not while the module
 * loads.
 */
let fixture: Roles
beforeEach(async () => {
  fixture = await openRoles()
})
afterEach(async () => {
  // Awaited before the removal, so that the flush still finds the folders of the fixture.
  await callKnowledgeThread('flushSearchIndexes')
  fixture.remove()
})

/**
 * Writes to the same folder at each call, and `write` deletes nothing: a second hire in one test
 * also brings the files of the first, unless it overwrites them. `more` is spread last and can
 * replace the partner or the path.
 */
const hire = (files: PackageFiles, more: object = {}) =>
  fixture.roles.instantiateLocalTemplate({ wkpCode: 'W1', templatePath: fixture.write('package', files), ...more })

const tasksOf = (wkpCode: string) => fixture.scheduledTasks.listTasks({ wkpCode }).data

/**
 * The folder is called `any` but the slug is `report`, which shows that the slug is taken from the
 * manifest.
 */
const agentFiles = (description: string) => ({
  'agents/any/agent.manifest.json': json({
    schemaVersion: 1,
    slug: 'report',
    name: 'Report',
    description,
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    inputSchema: { type: 'object' },
  }),
  'agents/any/SKILL.md': skillText('report'),
})

/**
 * Of the run configuration `outputFormat` alone isn't a path, so it is what a hire keeps. The
 * password stands in both `value` and `defaultValue`, so clearing one of them wouldn't be enough.
 */
const runParams = (secret: string) => ({
  runConfig: {
    outputFormat: 'csv',
    browserPath: '/home/ann/browser',
    userDir: '/home/ann/profile',
    savePath: '/home/ann',
  },
  globalParams: [
    { id: 'p', name: '密码', value: secret, defaultValue: secret, inputConfig: { controlType: 'password' } },
    { id: 'u', name: '账号', value: 'ann' },
  ],
})

/**
 * The id is fixed, so hires with different app codes, even from different templates, meet the same
 * task.
 */
const appSchedule = (appCode: string) =>
  json([{ id: 'login', name: '登录', cron: '0 9 * * *', target: { type: 'app', appCode }, params: runParams('') }])

it('writes nothing for a partner that lacks an app which the package or the store names', async () => {
  const files = { ...smallestPackage(), 'apps.json': json([{ appCode: 'X' }, { appCode: 'A1' }]) }
  // The message lists the missing app of the package and that of the store together, without A1,
  // which W1 has.
  await expect(hire(files, { requiredAppCodes: ['Y'] })).rejects.toThrow('（未绑定/无权限：X、Y）')
  expect(fixture.countRevisions()).toBe(0)
})

it('leaves everything once when a package is hired again after a failure', async () => {
  const { roles, agents, scheduledTasks } = fixture
  // Neither schedule has an id, and the cron isn't part of the derived one, so the index, 0 or 1,
  // tells them apart. `enabled` is left out too. The tasks still come out as 1, though
  // `toTaskInput` would turn a missing value into 0, so the default is filled in before that.
  const files = (description: string) => ({
    ...smallestPackage(),
    ...agentFiles(description),
    'resources/skills/周报/SKILL.md': skillText('周报'),
    'resources/knowledge/raw/定价.md': '蓝莓礼盒每盒八十八元。',
    'schedules.json': json(
      ['0 9 * * *', '0 10 * * *'].map(time => ({
        name: '提醒',
        cron: time,
        target: { type: 'prompt' },
        params: { prompt: 'Hi' },
      })),
    ),
  })
  roles.ensurePartnerRuntime('W1')
  // Fails once, at the first schedule; later calls reach the real method. By then the agent of the
  // first hire is installed, but no task exists.
  vi.spyOn(scheduledTasks, 'createTask').mockImplementationOnce(() => {
    throw new Error('磁盘已满')
  })
  await expect(hire(files('First'))).rejects.toThrow('磁盘已满')
  const { imported, steps } = await hire(files('Second'))

  expect(steps).toHaveLength(9)
  // Sorted as text, which puts `0 10` before `0 9`.
  expect(
    tasksOf('W1')
      .map(({ cronExpr, enabled }) => `${cronExpr} ${enabled}`)
      .sort(),
  ).toEqual(['0 10 * * * 1', '0 9 * * * 1'])
  // The second hire finds the agent `report` and leaves it as it is, so the first description
  // stays.
  expect(agents.listAgents()).toMatchObject([{ manifest: { description: 'First' } }])
  expect(await roles.getBuilderSnapshot('W1')).toMatchObject({
    runtime: { digitalHumanInstanceId: 'dh-w1-seller' },
    systemPrompt: { content: '' },
    assets: {
      agentSlugs: ['report'],
      enabledSkillSlugs: imported.skills,
      sourceSlugs: ['workspace-knowledge'],
      knowledgeCount: 1,
    },
  })
})

it('lets no package reach the knowledge or the other files of the partner', async () => {
  const { service, knowledge, write } = fixture
  const root = service.getWorkspacePath('W1')
  await knowledge.importKnowledgeFiles('W1', [join(write('own', { '价目.md': '蓝莓礼盒每盒八十八元。' }), '价目.md')])
  // The import returns before the search can answer, hence the polling.
  await expect.poll(async () => (await answerKnowledgeQuery(root, { question: '蓝莓礼盒' })).status).toBe('ok')
  // The default is evaluated if the list is empty, and then fails the test with a clear message.
  const [own = expect.fail('Nothing was imported.')] = (await knowledge.listKnowledgeFiles('W1')).sources
  // Turns `knowledge/raw/general/a.md`, for example, into `knowledge/raw/../../general/a.md`,
  // which steps out of `knowledge` altogether.
  const climbing = (path: string) => path.replace(/^knowledge\/(\w+)\//, 'knowledge/$1/../../')
  const trap = {
    sourceId: 'trap',
    title: 'Trap',
    rawPath: climbing(own.rawPath),
    wikiPath: climbing(own.wikiPath),
    originalSourcePath: '../../../secret',
  }
  // The template id is a step upwards as well, in case a folder is named after it.
  await hire({ ...smallestPackage('..'), 'resources/knowledge/manifests/knowledge.json': json({ sources: [trap] }) })

  const listed = (await knowledge.listKnowledgeFiles('W1')).sources.find(({ title }) => title === 'Trap')
  // The source itself is taken in, but its original path isn't.
  expect(listed?.originalSourcePath).toBeUndefined()
  // Deleting a source is the moment when its recorded paths would reach foreign files, so the
  // checks below look for the partner's own entry and both of its files.
  await knowledge.deleteKnowledgeSource('W1', listed?.id ?? '')
  expect((await knowledge.listKnowledgeFiles('W1')).sources).toEqual([own])
  expect([own.rawPath, own.wikiPath].map(path => existsSync(join(root, path)))).toEqual([true, true])
})

it('drops the paths of a schedule, and keeps an entered password for its own app only', async () => {
  const paramsOfTask = () => JSON.parse(tasksOf('W1')[0]?.paramsJson ?? '')
  await hire({ ...smallestPackage(), 'schedules.json': appSchedule('A1') })
  expect(paramsOfTask().runConfig).toEqual({ outputFormat: 'csv' })
  // Stands for somebody entering the password, and the paths, in the app.
  fixture.scheduledTasks.updateTask(tasksOf('W1')[0]?.id ?? '', { paramsJson: json(runParams('hunter2')) })
  // The package brings an empty password. As the task still targets A1, the entered one is put
  // back in, while the new parameters count otherwise.
  await hire({ ...smallestPackage(), 'schedules.json': appSchedule('A1') })
  expect(paramsOfTask().globalParams).toEqual(runParams('hunter2').globalParams)
  // Another template names the same schedule id, so the same task is updated, now for A2. The
  // target differs, so `toTaskInput` starts from no entered values. Had a second task been made,
  // the first would still hold the password and the check over the whole list would fail.
  await hire({ ...smallestPackage('other'), 'schedules.json': appSchedule('A2') })
  expect(json(tasksOf('W1'))).not.toContain('hunter2')
})

it('exports a partner without its passwords and paths, into a package that another one can be', async () => {
  const { roles, service, scheduledTasks, write, folder } = fixture
  await expect(roles.exportTempTemplate({ wkpCode: 'W1' })).rejects.toThrow('请先初始化构建资产')
  // A failed export clears away its temporary folder.
  expect(fixture.leftovers()).toEqual([])
  await hire({ ...smallestPackage(), ...agentFiles('Writes'), 'resources/docs/手册.md': '手册' })
  // The names share their Latin letters, so slugs made from those alone would clash. The count of
  // 2 for W2 shows that both skills arrive.
  for (const name of ['PDF合并', 'PDF转图片']) {
    await roles.importSkill({ wkpCode: 'W1', sourcePath: write(name, { 'SKILL.md': skillText(name), 'a/run.py': '' }) })
  }
  const task = { wkpCode: 'W1', cronExpr: '0 9 * * *', paramsJson: json(runParams('hunter2')) }
  // A2 stays outside the app scope saved below, so its task must not travel.
  for (const targetId of ['A1', 'A2']) scheduledTasks.createTask({ ...task, targetId, enabled: 1 })
  const root = service.getWorkspacePath('W1')
  const desk = write('desk', { '价目.md': '蓝莓礼盒每盒八十八元。', '合同.bin': '' })
  await callKnowledgeThread('ingestKnowledgeSource', root, { sourcePath: '价目.md' }, desk)
  await callKnowledgeThread('ingestKnowledgeSource', root, { sourcePath: '合同.bin' }, desk)
  await roles.saveAppScope({ wkpCode: 'W1', appIds: ['A1'] })
  // W2 gets A1 as well. Otherwise `registerSchedules` would switch the task off for want of the
  // app, and the 0 at the end would say nothing about the password.
  await fixture.cache.syncAppInstances(
    ['W1', 'W2'].map(wkpCode => ({ appCode: 'A1', wkpCode, appName: 'First', source: 0 })),
  )

  const result = await roles.exportTempTemplate({ wkpCode: 'W1', manifest: { id: 'My Role', name: '我的 伙伴' } })
  // The id and the file name are normalised separately: `My Role` becomes `my-role`, while the
  // name keeps its Chinese characters and its space becomes a hyphen.
  expect(result).toMatchObject({ outputPath: join(result.tempDir, '我的-伙伴@1.0.zip'), manifest: { id: 'my-role' } })
  const archive = readFileSync(result.outputPath)
  // The manual was hired from `resources/docs`. It must leave once, as a knowledge upload, and not
  // a second time under `docs`.
  const manuals = Object.keys(unzipSync(archive)).filter(name => /(docs|uploads)\/手册\.md$/.test(name))
  expect(manuals).toEqual(['resources/knowledge/raw/uploads/手册.md'])
  // Searches the bytes of the archive, entry names included. The second argument of `expect` tells
  // which text was found.
  for (const secret of ['hunter2', 'sealed:', '/home/ann', folder, '../'])
    expect(archive.includes(secret), secret).toBe(false)

  await roles.instantiateLocalTemplate({ wkpCode: 'W2', templatePath: result.outputPath })
  const { rolePrompt, assets } = await roles.getBuilderSnapshot('W2')
  expect([rolePrompt.content, assets.agentSlugs, assets.enabledSkillSlugs.length]).toEqual([
    '你是销售。',
    ['report'],
    2,
  ])
  expect((await fixture.knowledge.listKnowledgeFiles('W2')).sources.map(({ title }) => title)).not.toContain('log')
  // One task, so that of A2 stayed behind. The one of A1 was switched on in W1, but needs a
  // password and therefore waits.
  expect(tasksOf('W2')).toMatchObject([{ targetId: 'A1', enabled: 0 }])
  expect(json(await answerKnowledgeQuery(service.getWorkspacePath('W2'), { question: '蓝莓礼盒' }))).toContain(
    '八十八元',
  )
})

it('reads the documents of a package, and the originals of those that were being read when it was made', async () => {
  const { knowledge, write } = fixture
  const upload = 'knowledge/raw/uploads/价目.txt'
  // A record whose reading hadn't ended: the package holds the upload but no file at `rawPath`, so
  // the text has to be read from the original again.
  const unread = {
    sourceId: 'src_1',
    title: '价目',
    sourcePath: upload,
    originalSourcePath: upload,
    rawPath: 'knowledge/raw/general/价目.md',
    wikiPath: 'knowledge/wiki/summaries/价目.md',
    extractionStatus: 'processing',
    labels: ['零售'],
  }
  // The warranty comes twice with the same text, under `docs` and under `raw`, and counts as one
  // source. The film can't be searched, which yields a warning instead of a failure.
  const { warnings } = await hire({
    ...smallestPackage(),
    'resources/docs/保修.md': '保修期三十六个月。',
    'resources/knowledge/raw/保修.md': '保修期三十六个月。',
    'resources/docs/介绍.mp4': 'film',
    'resources/knowledge/manifests/knowledge.json': json({ sources: [unread], pages: [] }),
    'resources/knowledge/raw/uploads/价目.txt': '蓝莓礼盒每盒八十八元。',
  })
  expect(warnings.join()).toMatch(/查询不到：介绍\.mp4$/)
  const sourcesOf = async () => (await knowledge.listKnowledgeFiles('W1')).sources
  // Two entries mean that the warranty wasn't doubled and that the film isn't listed as a source.
  await expect.poll(async () => (await sourcesOf()).map(isKnowledgeSourceSearchable)).toEqual([true, true])
  expect(await sourcesOf()).toEqual(
    expect.arrayContaining([expect.objectContaining({ title: '价目', labels: ['零售'] })]),
  )
  // The same name and text as the upload in the package, now from the user's own folder: it is
  // recognised and adds nothing.
  await knowledge.importKnowledgeFiles('W1', [join(write('own', { '价目.txt': '蓝莓礼盒每盒八十八元。' }), '价目.txt')])
  expect(await sourcesOf()).toHaveLength(2)
})

it('switches on no schedule that could only fail', async () => {
  // The app code stands in the schedule but not in `apps.json`, so the hire goes through where a
  // required app would have stopped it.
  await hire({ ...smallestPackage(), 'schedules.json': appSchedule('gone') })
  expect(tasksOf('W1')).toMatchObject([{ targetId: 'gone', enabled: 0 }])
})

it('hands on each document once, from partner to partner, and no trace of a deleted one', async () => {
  const { roles, service, knowledge, write } = fixture
  const texts = {
    '价目.txt': `${'这一行只是用来凑数。\n'.repeat(20)}蓝莓礼盒每盒八十八元。`,
    '裁员名单.txt': '这份名单不能外传。'.repeat(9),
  }
  const desk = write('desk', texts)
  const paths = Object.keys(texts).map(name => join(desk, name))
  const sourcesOf = async (code: string) => (await knowledge.listKnowledgeFiles(code)).sources
  await roles.saveAppScope({ wkpCode: 'W1', appIds: [] })
  await knowledge.importKnowledgeFiles('W1', paths, { labels: ['零售'] })
  const { id: docId } = await knowledge.createKnowledgeDocument('W1', { title: '班车' })
  await knowledge.syncKnowledgeDocument('W1', docId, { contentMarkdown: '七点发车' })
  // Hires the same archive twice, so that anything which isn't recognised the second time shows up
  // as a duplicate. Answers the bytes of the archive.
  const handOn = async (from: string, to: string) => {
    const { outputPath } = await roles.exportTempTemplate({ wkpCode: from })
    for (const _ of [1, 2]) await roles.instantiateLocalTemplate({ wkpCode: to, templatePath: outputPath })
    return readFileSync(outputPath)
  }

  await handOn('W1', 'W2')
  // Empties the giver. The copies in W2 must not depend on it, and what W1 holds later can only
  // have come back from W2.
  for (const { id } of await sourcesOf('W1')) await knowledge.deleteKnowledgeSource('W1', id)
  expect(await sourcesOf('W2')).toHaveLength(3)
  const { documents, uploaded } = await knowledge.listKnowledgeLibrary('W2')
  // The document written in the library arrives as a document again, not as a third upload.
  expect([documents, uploaded.sources.length]).toMatchObject([[{ title: '班车', status: 'synced' }], 2])
  const [{ id: copyId } = expect.fail('No document came along.')] = documents
  expect(knowledge.getKnowledgeDocument('W2', copyId).contentMarkdown).toBe('七点发车')
  await knowledge.deleteKnowledgeSource(
    'W2',
    (await sourcesOf('W2')).find(({ title }) => title === '裁员名单')?.id ?? '',
  )
  // Entry names are readable in the bytes of a zip, so this also covers a file left in the archive
  // under the deleted title.
  expect((await handOn('W2', 'W1')).toString()).not.toContain('名单')
  expect(await sourcesOf('W1')).toMatchObject([{ title: '价目', labels: ['零售'] }, { title: '班车' }])
  const titles = async () => (await sourcesOf('W2')).map(({ title }) => title).sort()
  const before = await titles()
  // The way back must recognise what W2 already has. The titles are sorted, so the order of the
  // sources doesn't matter.
  await handOn('W1', 'W2')
  expect(await titles()).toEqual(before)

  for (const { id, title } of await sourcesOf('W1'))
    if (title === '价目') await knowledge.deleteKnowledgeSource('W1', id)
  await knowledge.importKnowledgeFiles('W1', [
    join(write('desk', { '价目.txt': '蓝莓礼盒每盒九十九元。' }), '价目.txt'),
  ])
  // The new price has the same file name as the old one. A single match shows that it took the
  // place of the earlier copy in W2 instead of joining it.
  await handOn('W1', 'W2')
  const { matches } = await answerKnowledgeQuery(service.getWorkspacePath('W2'), { question: '蓝莓礼盒' })
  expect(matches.map(({ snippet }) => snippet)).toEqual([expect.stringContaining('九十九元')])
  expect(await titles()).toEqual(before)
  expect((await answerKnowledgeQuery(service.getWorkspacePath('W1'), { question: '蓝莓礼盒' })).citations).toHaveLength(
    1,
  )
  // Its maker replaces the list by one of another name.
  for (const { id, title } of await sourcesOf('W1'))
    if (title === '价目') await knowledge.deleteKnowledgeSource('W1', id)
  await knowledge.importKnowledgeFiles('W1', [join(write('desk', { '新价.txt': '蓝莓礼盒每盒一百元。' }), '新价.txt')])
  // Now the name differs too, so a match by title wouldn't find the old list, yet its price must
  // be gone from W2.
  await handOn('W1', 'W2')
  const { matches: updated } = await answerKnowledgeQuery(service.getWorkspacePath('W2'), { question: '蓝莓礼盒' })
  expect(updated.map(({ snippet }) => snippet)).toEqual([expect.stringContaining('一百元')])
})

it('refuses an export that no import would take, and leaves the earlier file whole', async () => {
  const { roles, service, write } = fixture
  await hire({ ...smallestPackage(), 'resources/docs/film.mp4': '' })
  // Lengthens the empty file without writing its content, which is quick. The film alone has
  // 268,435,456 bytes, so with the other files the package exceeds the limit.
  truncateSync(join(service.getWorkspacePath('W1'), 'knowledge/official/film.mp4'), 256 * 1024 * 1024)
  const outputPath = join(write('out', { 'role.ZIP': 'earlier' }), 'role.ZIP')
  await expect(roles.exportLocalTemplate({ wkpCode: 'W1', outputPath })).rejects.toThrow('超过 256MB 限制')
  // This partner is still too large, yet the complaint is about the ending: that check comes
  // first. So `role.ZIP` passed it above, whatever its case.
  await expect(roles.exportLocalTemplate({ wkpCode: 'W1', outputPath: `${outputPath}.tmp` })).rejects.toThrow(
    '.zip 文件',
  )
  expect(readFileSync(outputPath, 'utf8')).toBe('earlier')
})

it('removes the temporary folders of a killed program, and no others', async () => {
  const { write } = fixture
  // The folder name contains the id of the running process, which marks it as in use.
  const inUse = await makeTemporaryFolder('digital-human-template-publish-')
  // No system gives out this id.
  const ofKilled = basename(inUse).replace(String(process.pid), String(2 ** 31 - 1))
  const [abandoned, other] = [write(`tmp/${ofKilled}`, { 'role.zip': '' }), write('tmp/other', { file: '' })]
  // Holds the whole name of an abandoned folder after `my-`, so a match anywhere in the name would
  // delete a user's folder.
  const ofUser = write(`tmp/my-${ofKilled}`, { 'photo.jpg': '' })
  chmodSync(abandoned, 0o700)
  chmodSync(ofUser, 0o755)
  await removeAbandonedTemporaryFolders()
  expect([abandoned, inUse, other, ofUser].map(existsSync)).toEqual([false, true, true, true])
})

it('removes no folder but those that it has handed out', async () => {
  const { roles, write, temporaryFolder } = fixture
  const outside = write('home/digital-human-template-store-a', { file: '' })
  // `link` has a fitting name in the right place but leads outside. `door` leads to the parent of
  // `outside`, so a path through it begins with the temporary folder as text while its real place
  // is elsewhere.
  const [link, door] = [join(temporaryFolder, 'digital-human-template-store-b'), join(temporaryFolder, 'door')]
  symlinkSync(outside, link)
  symlinkSync(join(outside, '..'), door)
  const other = write('tmp/other', { file: '' })
  // In turn: nothing, the temporary folder itself, a foreign name, a fitting name in another
  // place, a link, and a path through a link.
  for (const tempDir of ['', temporaryFolder, other, outside, link, join(door, 'digital-human-template-store-a')]) {
    await expect(roles.cleanupTempTemplate({ tempDir })).rejects.toThrow('临时模板目录不在允许清理范围内')
  }
  expect(existsSync(join(outside, 'file'))).toBe(true)
  // A folder that is already gone is no error, so cleaning up twice does no harm.
  await roles.cleanupTempTemplate({ tempDir: join(temporaryFolder, 'digital-human-template-publish-gone') })
})
