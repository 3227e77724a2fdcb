/*
 * These tests run the delivery service against real files and a real database, and judge it by
 * what then lies in the folder "w1", in the kept copies and in the tables. Before every test a new
 * fixture is put into the shared "content", which all helpers read at the moment they are called.
 * Files reach the service as paths or names given by a chat, or as the outputs of a run that are
 * presented by name afterwards. Crashes are imitated by a step whose promise stays pending, after
 * which a new start has to finish or clear up the work. Full disks and files in use are imitated
 * by errors thrown from spied functions.
 */
import fs, {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sha256 } from '../../../platform/sha256'
import { SqliteExecutionRunRepository } from '../../digital-humans/runs/execution-run-repository'
import { type ContentOfTest, openContent } from '../testing'

let content: ContentOfTest
beforeEach(async () => {
  content = await openContent()
})
afterEach(() => {
  // The order matters: the spies are undone first, then the named exports of node:fs are brought
  // in line with the restored functions, and the fixture is removed last, with the real file
  // functions.
  vi.restoreAllMocks()
  syncBuiltinESMExports()
  content.remove()
})

const textAt = (path: string) => readFileSync(content.at(path), 'utf8')
/**
 * Takes a file as well as a folder, so that callers can pass either. The recursive listing gives
 * paths relative to the folder, and includes folders, hence the join and the second filter.
 */
const filesBelow = (path: string) =>
  statSync(path).isFile()
    ? [path]
    : readdirSync(path, { recursive: true })
        .map(name => join(path, String(name)))
        .filter(file => statSync(file).isFile())
const deliveries = () => content.service.listDeliveries({ workspaceId: 'w1' })
const count = (table: string) => content.column(`SELECT count(*) FROM ${table}`)[0]
/**
 * Gives the ids and not a number, so that a test can also compare them with the root run of its
 * outputs.
 */
const openRuns = () => content.column("SELECT id FROM execution_runs WHERE status IN ('queued', 'running')")
const fullDisk = () => Object.assign(new Error('no space left on device'), { code: 'ENOSPC' })
/**
 * The folder's name is also the operation id. Applying the same folder twice under one root run
 * would therefore give back the first outputs, so tests that need a new result use another folder.
 */
const applyFolder = (folder: string) =>
  content.service.applyExecutionOutputs({
    ...content.actor,
    operationId: folder,
    stagingOutputsPath: content.at(folder),
  })

it('copies a private result into the partner’s folder, and keeps a safe copy that cannot be saved into', async () => {
  const [file] = await content.present(content.write('data/报告.md', '# 一'))
  expect(file).toMatchObject({ displayName: '报告.md', deliveryPath: content.at('w1/报告.md'), replayed: false })
  // The size counts bytes: "#" and the blank take one each and "一" takes three in UTF-8, which
  // makes 5.
  expect(deliveries()).toMatchObject([
    { displayName: '报告.md', previewKind: 'markdown', size: 5, status: 'available' },
  ])
  // The mask 0o222 covers the write bits of owner, group and others, and none may be set on the
  // safe copy. The partner's copy must keep the owner's write bit, 0o200.
  const kept = statSync(content.at(`home/Korvane/published/${file?.artifactId}/_.md`))
  expect([kept.mode & 0o222, statSync(content.at('w1/报告.md')).mode & 0o200]).toEqual([0, 0o200])
  expect(openRuns()).toEqual([])
})

it('delivers a file whose name is as long as a name can be, also beside one of the user’s', async () => {
  // 84 characters of three bytes and ".md" make 255 bytes, the usual limit of a file name. The
  // ending " (2)" needs four more, so the name must be cut by whole characters: 82 × 3 + 4 + 3 =
  // 253, whereas 83 characters would give 256.
  const name = `${'长'.repeat(84)}.md`
  content.write(`w1/${name}`, 'mine')
  await content.present(content.write(`data/${name}`, 'new'))
  expect([textAt(`w1/${name}`), textAt(`w1/${'长'.repeat(82)} (2).md`)]).toEqual(['mine', 'new'])
})

it('delivers once, however often and at whatever moment a file is presented', async () => {
  content.write('w1/notes/a.txt')
  // Two calls overlap, and the second names the same file in two spellings. Three paths thus give
  // two results: one for each call, with only the first counted as new.
  const results = await Promise.all([content.present('notes/a.txt'), content.present('notes/a.txt', ' ./notes/a.txt')])
  expect(results.flat().map(file => [file.replayed, file.deliveryPath])).toEqual([
    [false, content.at('w1/notes/a.txt')],
    [true, content.at('w1/notes/a.txt')],
  ])
  // The file lay in the partner's folder already, so no copy may appear beside "notes".
  expect([count('artifacts'), count('workset_revisions'), readdirSync(content.at('w1'))]).toEqual([1, 1, ['notes']])
})

type Deliver = (name: string, text: string) => Promise<unknown>

const fromChat: Deliver = (name, text) =>
  content.service.presentFiles({ ...content.actor, ...content, paths: [content.write(`data/${name}`, text)] })
const fromRun =
  (origin: 'app' | 'workflow'): Deliver =>
  async (name, text) => {
    // Each delivery overwrites the same source file, so what was delivered before must not depend
    // on the source any more.
    const files = [{ displayName: name, sourcePath: content.write('run/1', text) }]
    // The text is part of the operation id. Without it, "new" after "old" under one name could
    // count as a repetition of the first operation.
    await content.service.applyDeclaredFiles({ ...content.actor, operationId: name + text, origin, files })
    await content.present(name)
  }
async function atNextStart(name: string, text: string) {
  const { projectToPath } = content.files
  await new Promise<void>(stopped => {
    // The copying into the partner's folder is entered but does not end, like a program that stops
    // there. Entering it settles the outer promise, so the test goes on exactly at that point.
    content.files.projectToPath = () => new Promise(() => stopped())
    void fromChat(name, text)
  })
  content.files.projectToPath = projectToPath
  // The services of the new start are written into the same object, so the helpers that read
  // "content" use them from here on.
  Object.assign(content, await content.start())
}

/** What lies where "x" is to be delivered, and what must lie there and beside it afterwards. */
const PLACES: [what: string, prepare: (name: string, earlier: Deliver) => unknown, there: string, beside?: string][] = [
  ['nothing', () => {}, 'new'],
  ['an earlier copy', (name, earlier) => earlier(name, 'old'), 'new'],
  [
    'an edited copy',
    async (name, earlier) => {
      await earlier(name, 'old')
      content.write(`w1/${name}`, 'mine')
    },
    'mine',
    'new',
  ],
  [
    'an old version that the user has put back',
    async (name, earlier) => {
      // The newest delivery is "middle" when the user puts "old" back. That the text equals some
      // earlier delivery must not be enough for replacing it.
      await earlier(name, 'old')
      content.write(`w1/${name}`, 'mine')
      await earlier(name, 'middle')
      content.write(`w1/${name}`, 'old')
    },
    'old',
    'new',
  ],
  [
    'an earlier copy that Windows keeps, since it is open',
    async (name, earlier) => {
      await earlier(name, 'old')
      const { renameSync: rename } = fs
      // Only a rename onto this one delivery path fails; others go to the real function, which was
      // taken out before the spy was set. The spy stays in force for the places that follow, and
      // leaves them alone because their names differ.
      vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
        if (to === content.at('w1', name)) throw Object.assign(new Error('in use'), { code: 'EPERM' })
        rename(from, to)
      })
      // Modules that import renameSync by name see the spy only after this call.
      syncBuiltinESMExports()
    },
    'old',
    'new',
  ],
  ['a file of the user’s', name => content.write(`w1/${name}`, 'mine'), 'mine', 'new'],
  ['a folder', name => content.write(`w1/${name}/file`), 'a folder', 'new'],
  ['a link', name => symlinkSync(content.write('elsewhere', 'linked'), content.at('w1', name)), 'linked', 'new'],
  [
    'a file that appears during the copying',
    name => {
      const { files } = content
      const { projectToPath } = files
      // Puts the original back at its first call, so the user's file appears once, just as the
      // copying begins. The original is called on its own object because it was taken off it as a
      // plain function.
      files.projectToPath = request => {
        files.projectToPath = projectToPath
        content.write(`w1/${name}`, 'mine')
        return projectToPath.call(files, request)
      }
    },
    'mine',
    'new',
  ],
]

it.each<[who: string, earlier: Deliver, deliver: Deliver]>([
  ['a chat', fromChat, fromChat],
  ['an app’s run', fromRun('app'), fromRun('app')],
  ['a workflow', fromRun('workflow'), fromRun('workflow')],
  ['the next start', fromChat, atNextStart],
])('replaces nothing but an untouched copy of its own when %s delivers', async (_, earlier, deliver) => {
  // Follows links, so a link reads as the text of its target. Where nothing lies the result is
  // undefined, which matches the places that expect nothing beside the delivery.
  const read = (name: string) => {
    const entry = statSync(content.at('w1', name), { throwIfNoEntry: false })
    return entry?.isDirectory() ? 'a folder' : entry && textAt(`w1/${name}`)
  }
  const found = []
  // All places are tried in one workspace, one after the other. The description serves as the file
  // name, which keeps them apart; having no extension, its second name simply ends in " (2)".
  for (const [what, prepare] of PLACES) {
    await prepare(what, earlier)
    await deliver(what, 'new')
    found.push([what, read(what), read(`${what} (2)`)])
  }
  expect(found).toEqual(PLACES.map(([what, , there, beside]) => [what, there, beside]))
  // No hidden file may be left behind by any of the deliveries, including those whose rename
  // failed.
  expect(readdirSync(content.at('w1')).filter(name => name.startsWith('.'))).toEqual([])
})

it('leaves the user’s own file alone that was delivered where it lies', async () => {
  await content.present(content.write('w1/客户名单.csv', 'all'))
  // The first delivery recorded the user's own file as its place. The second has the same name and
  // finds that file unchanged, yet must not take it for a copy that it may replace.
  const [file] = await content.present(content.write('data/客户名单.csv', 'Beijing'))
  expect([file?.deliveryPath, textAt('w1/客户名单.csv')]).toEqual([content.at('w1/客户名单 (2).csv'), 'all'])
})

const open = async (artifactId = '') =>
  readFileSync(content.service.findContentFile('w1', { kind: 'delivery', artifactId }).absolutePath, 'utf8')

it('opens, reads and describes what the user has made of a delivery, and the safe copy once that is gone', async () => {
  const [file] = await content.present(content.write('data/a.md', 'draft'))
  const artifactId = file?.artifactId ?? ''
  const reference = { kind: 'delivery', artifactId } as const
  const read = () => content.service.readContentFile({ workspaceId: 'w1', reference, mode: 'text' })
  content.write('w1/a.md', 'my final')
  expect([await open(artifactId), await read()]).toEqual(['my final', { mode: 'text', text: 'my final' }])
  expect(await content.service.resolveContentFile('w1', reference)).toMatchObject({
    absolutePath: content.at('w1/a.md'),
    size: 8,
    revision: sha256('my final'),
  })
  // The plain list reports the stored size, 5 for "draft". The list for the user measures the file
  // that opens, which gives 8 for "my final".
  const sizes = async () => (await content.service.listDeliveriesForUser({ workspaceId: 'w1' })).map(({ size }) => size)
  expect(await sizes()).toEqual([8])

  // Another conversation's file of that name is not this delivery.
  rmSync(content.at('w1/a.md'))
  await content.service.presentFiles({
    ...content.actor,
    sessionId: 's3',
    paths: [content.write('data/a.md', 'other')],
    sourceScopes: content.sourceScopes,
  })
  // The old delivery's path exists again but belongs to another session's delivery, so a file at
  // the recorded path is not proof enough, and the safe copy opens.
  expect([textAt('w1/a.md'), await open(artifactId)]).toEqual(['other', 'draft'])

  // The user has moved these and linked them back. A command's link opens nothing that is closed to the agent.
  const [inFolder, alone] = await content.present(content.write('w1/notes/b.md'), content.write('w1/c.md', 'notes'))
  renameSync(content.at('w1/notes'), content.at('elsewhere'))
  symlinkSync(content.at('elsewhere'), content.at('w1/notes'))
  content.write('elsewhere/b.md', 'more notes')
  expect(await open(inFolder?.artifactId)).toBe('more notes')
  for (const [place, text] of [
    ['elsewhere/c.md', 'more notes'],
    ['elsewhere/.env', 'notes'],
  ] as const) {
    // Here the file itself is a link, not a folder above it. A link to an ordinary file opens its
    // target; one to ".env" is passed over, and the safe copy with "notes" opens.
    rmSync(content.at('w1/c.md'))
    symlinkSync(content.write(place, 'more notes'), content.at('w1/c.md'))
    expect(await open(alone?.artifactId)).toBe(text)
  }
  const [named] = await content.present(content.write('w1/token.md', 'draft'))
  // Now the whole workspace folder is moved and linked back, and the edited file must still open
  // through it.
  renameSync(content.at('w1'), content.at('disk'))
  symlinkSync(content.at('disk'), content.at('w1'))
  content.write('disk/token.md', 'my final')
  expect(await open(named?.artifactId)).toBe('my final')
})

it('delivers files whatever they are called', async () => {
  const names = ['con.txt', 'aux.py', '说明.', 'blank ', 'B:计划.md', 're\u0301sume\u0301.md', 'Report.md', 'report.md']
  for (const name of names) content.write(`w1/${name}`, name)
  // The last name is written with composed letters, the file on disk with separate accents. It
  // must find that file, and the path given back keeps the spelling on disk.
  const presented = [...(await content.present(...names)), ...(await content.present('résumé.md'))]
  expect(presented.map(({ deliveryPath }) => deliveryPath)).toEqual(
    [...names, 're\u0301sume\u0301.md'].map(name => content.at('w1', name)),
  )
  for (const name of names) content.write(`data/${name}`, 'new')
  const copies = await content.present(...names.map(name => content.at('data', name)))
  // A copy may get another name than its source, so each is read at the path that was reported for
  // it.
  expect(copies.map(({ deliveryPath = '' }) => textAt(`w1/${basename(deliveryPath)}`))).toEqual(names.map(() => 'new'))
  // Each original holds its own name as text, so this shows that no copy has overwritten one.
  expect(names.map(name => textAt(`w1/${name}`))).toEqual(names)
})

it('shows a program as one, though its name turns the direction of writing', async () => {
  // U+202E makes what follows run from right to left, so this name would look like "aexe.png".
  // Without the character the real ending can be seen.
  const [file] = await content.present(content.write('data/a\u202egnp.exe'))
  expect([file?.displayName, basename(file?.deliveryPath ?? '')]).toEqual(['agnp.exe', 'agnp.exe'])
})

it('delivers a script that can still be run', async () => {
  chmodSync(content.write('data/run.sh'), 0o755)
  const [file] = await content.present(content.at('data/run.sh'))
  expect(statSync(file?.deliveryPath ?? '').mode & 0o111).toBe(0o111)
})

it('heals managed copies whose bytes have changed when the intact file is presented again', async () => {
  const path = content.write('data/a.md', 'text')
  const [{ artifactId } = expect.fail()] = await content.present(path)
  // Damages the partner's copy, the safe copy and the stored content alike, so that only the
  // presented source is still intact.
  for (const file of ['w1/a.md', 'home/Korvane/published', 'content']) {
    for (const damaged of filesBelow(content.at(file))) {
      // The safe copy is read-only and has to be made writable first.
      chmodSync(damaged, 0o644)
      // "tex!" is as long as "text", so a comparison of sizes would not notice the damage.
      writeFileSync(damaged, 'tex!')
    }
  }
  const [again] = await content.present(path)
  expect(again?.artifactId).not.toBe(artifactId)
  // The changed "a.md" looks like a file that the user has edited. It is left alone, and the
  // healed copy goes beside it.
  expect([await open(again?.artifactId), textAt('w1/a (2).md')]).toEqual(['text', 'text'])
  rmSync(content.at('w1/a (2).md'))
  expect(await open(again?.artifactId)).toBe('text')
})

it('delivers all files of an app’s run, also under the attempt of a task', async () => {
  content.database.read(connection =>
    connection.exec(`
      INSERT INTO workspace_tasks (id, workspace_id, title, goal, status, created_at, updated_at)
        VALUES ('task', 'w1', 'Report', 'Write it', 'active', 1, 1);
      INSERT INTO task_attempts (id, workspace_id, task_id, status, started_at, created_at, updated_at)
        VALUES ('try', 'w1', 'task', 'running', 1, 1, 1)`),
  )
  const createdAt = new Date().toISOString()
  const root = { ...content.actor, id: 'root', kind: 'agent', attemptId: 'try', createdAt } as const
  new SqliteExecutionRunRepository(content.database).create(root)
  const turn = { ...content.actor, rootExecutionRunId: 'root' }
  // The names are neither sorted nor unique without regard to case: the outputs must keep this
  // order, and "A.png" becomes "A (2).png" because "a.png" has taken the name.
  const files = ['表.xlsx', 'z.png', 'a.png', 'A.png'].map((displayName, index) => ({
    displayName,
    sourcePath: content.write(`run/${index}`),
  }))
  const outputs = await content.service.applyDeclaredFiles({ ...turn, operationId: 'run', origin: 'app', files })
  const paths = outputs.map(({ displayName }) => displayName)
  expect(paths).toEqual(['表.xlsx', 'z.png', 'a.png', 'A (2).png'])
  await content.service.presentFiles({ ...turn, paths })
  // A file written without a text holds its own path, which shows here which source reached which
  // name.
  expect(paths.map(path => textAt(`w1/${path}`))).toEqual(['run/0', 'run/1', 'run/2', 'run/3'])
  // The attempt is given only on the root run, from where it must reach all four artifacts.
  expect(content.column('SELECT produced_by_attempt_id FROM artifacts')).toEqual(Array(4).fill('try'))
})

it('keeps files of one name apart that lie in different folders', async () => {
  const paths = ['w1/may/a.md', 'w1/Ltd./a.md', 'data/july/a.md', 'data/august/a.md'].map(path => content.write(path))
  for (const path of paths) await content.present(path)
  // Presents all four again in one call, the first of them in two spellings. This must add neither
  // a delivery nor a copy.
  await content.present('may/a.md', ...paths)
  expect(deliveries().map(({ displayName }) => displayName)).toEqual(Array(4).fill('a.md'))
  expect([textAt('w1/a.md'), textAt('w1/a (2).md')]).toEqual(['data/july/a.md', 'data/august/a.md'])
})

it('takes a name for an app’s new result, not for the older file in the partner’s folder', async () => {
  for (const day of ['monday', 'tuesday']) {
    content.write(`${day}/table.csv`, day)
    await applyFolder(day)
    await content.present('table.csv')
  }
  // On the second day the name fits both Monday's copy in the partner's folder and the new output.
  // The output wins and replaces the untouched copy. The two revisions come from the two runs;
  // presenting adds none.
  expect([textAt('w1/table.csv'), count('workset_revisions')]).toEqual(['tuesday', 2])
})

it('takes a name for the newest result of several runs, wherever they lie', async () => {
  const applied = new Set<string | undefined>()
  for (const text of ['old', 'new']) {
    const files = [{ displayName: 'table.csv', sourcePath: content.write('run/1', text) }]
    const run = { ...content.actor, operationId: text, origin: 'app', files } as const
    for (const { worksetId } of await content.service.applyDeclaredFiles(run)) applied.add(worksetId)
    // Another file is presented between the runs, so that the two tables do not end up in one
    // workset.
    await content.present(content.write(`data/${text}.md`))
  }
  // Makes sure that the results really lie in two worksets, without which the last check would not
  // show a choice between them.
  expect(applied.size).toBe(2)
  await content.present('table.csv')
  expect(textAt('w1/table.csv')).toBe('new')
})

it('makes pictures side by side under one root, and costs the user no earlier file', async () => {
  await content.present(content.write('w1/report.md'))
  for (const name of ['a', 'b']) content.write(`${name}/${name}.png`)
  // Both operations start at once without a root run being given, and must agree on a single one,
  // which is still open until their files are presented.
  const outputs = (await Promise.all([applyFolder('a'), applyFolder('b')])).flat()
  expect(openRuns()).toEqual([...new Set(outputs.map(output => output.rootExecutionRunId))])
  expect(openRuns()).toHaveLength(1)
  await content.present('a.png', 'b.png', 'report.md')
  expect(readdirSync(content.at('w1'))).toEqual(['a.png', 'b.png', 'report.md'])
})

it('lets the opened workset decide between two uploads of one name', async () => {
  const { worksetId } = await content.upload('a.txt', 'first')
  await content.upload('a.txt', 'second')
  await expect(content.present('a.txt')).rejects.toThrow('Final file is ambiguous in this Session: a.txt')
  // Opening the first upload's workset settles a name that was refused as ambiguous just before.
  // The other file in the call must not disturb that choice.
  content.service.openWorkset({ ...content.actor, worksetId })
  await content.present('a.txt', content.write('data/new.txt'))
  expect(textAt('w1/a.txt')).toBe('first')
})

it.each(['importFileAsync', 'materializePendingFromAsset', 'projectToPath'] as const)(
  'says that the disk is full in %s, and delivers with the same call once there is room',
  async step => {
    // The turn is begun outside the call, so both tries carry the same ids and the second is truly
    // a repetition of the first.
    const turn = content.service.beginPersistentContentTurn({ ...content.actor, intent: 'new-output' })
    const paths = [content.write('data/a.md', 'text')]
    const present = () => content.service.presentFiles({ ...content.actor, ...turn, ...content, paths })
    // Fails once only; the second try reaches the real step.
    vi.spyOn(content.files, step).mockRejectedValueOnce(fullDisk())
    await expect(present()).rejects.toThrow('磁盘空间不足')
    await present()
    expect([textAt('w1/a.md'), deliveries()[0]?.status]).toEqual(['text', 'available'])
  },
)

it('refuses what is no final file, and stores nothing', async () => {
  const secret = content.write('elsewhere/secret.txt')
  const good = content.write('data/a.md')
  mkdirSync(content.at('w1'))
  symlinkSync(secret, content.at('w1/link.txt'))
  // These bytes are not valid UTF-8, so the path has to be passed as a buffer, with latin1 giving
  // one byte for each character. Linux accepts such a name, which other systems may not.
  if (process.platform === 'linux') writeFileSync(Buffer.from(`${content.at('w1')}/\xb2\xe2\xca\xd4.txt`, 'latin1'), '')
  symlinkSync(content.at('elsewhere'), content.at('w1/folder'))
  const cases: [string[], string][] = [
    [[content.at('w1/link.txt')], 'Final path is not a regular file'],
    [['link.txt'], 'Final Workspace path is not a regular file: link.txt'],
    [['folder/secret.txt'], 'Final Workspace file escapes the Workspace'],
    [[content.at('w1/folder/secret.txt')], 'Final file escapes authorized source locations'],
    [[secret], 'Final file escapes authorized source locations'],
    [[content.write('w1/.env')], 'Final file path must be Workspace-relative: .env'],
    ...(process.platform === 'linux' ? [[['测试.txt'], 'Rename it to a readable name'] as [string[], string]] : []),
    [['../elsewhere/secret.txt'], 'Final file path must be Workspace-relative'],
    [[content.write('w1/a.md')], 'Final files have the same delivery name: a.md'],
    [Array.from({ length: 32 }, (_, index) => `${index}.md`), 'At most 32 final files can be presented at once'],
  ]
  // Each bad path comes with a good file, so one refusal must stop the whole call. The good file
  // also makes 33 out of the 32 generated names, one above the limit.
  for (const [paths, refusal] of cases) await expect(content.present(good, ...paths)).rejects.toThrow(refusal)
  await expect(content.present('typo.md')).rejects.toThrow('typo.md. The user')
  await expect(applyFolder('w1')).rejects.toThrow('Execution output is a symbolic link')
  // Holds after all refusals together: no stored file, no workset and no run left open.
  expect([count('file_assets'), count('workspace_worksets'), openRuns()]).toEqual([0, 0, []])
})

it.each([
  ['before', 'materializePendingFromAsset'],
  ['after', 'materializePendingFromAsset'],
  ['before', 'projectToPath'],
] as const)('finishes a delivery at the next start that stopped %s %s', async (moment, step) => {
  const files: Record<typeof step, (request: never) => Promise<unknown>> = content.files
  // Bound before the spy is set, since the spy replaces the method on the same object and would
  // otherwise call itself.
  const copy = files[step].bind(files)
  await new Promise<void>(stopped => {
    vi.spyOn(files, step).mockImplementationOnce(async (request: never) => {
      // With "after", the copy is already on disk, but the caller is never told. The next start
      // must cope with a file that exists though its delivery is unfinished.
      if (moment === 'after') await copy(request)
      stopped()
      return new Promise(() => {})
    })
    void content.present(content.write('data/a.md', 'text'))
  })
  expect(openRuns()).toHaveLength(1)

  const { service } = await content.start()
  expect([deliveries().map(({ status }) => status), openRuns()]).toEqual([['available'], []])
  expect(textAt('w1/a.md')).toBe('text')
  const reference = { kind: 'delivery', artifactId: deliveries()[0]?.artifactId ?? '' } as const
  expect(readFileSync(service.findContentFile('w1', reference).absolutePath, 'utf8')).toBe('text')
  // Presenting the file again after the recovery must find the finished delivery, and make neither
  // a second artifact nor "a (2).md".
  await service.presentFiles({ ...content.actor, ...content, paths: [content.at('data/a.md')] })
  expect([readdirSync(content.at('w1')), count('artifacts')]).toEqual([['a.md'], 1])
})

it('places no second copy of a file that already lay in the partner’s folder when its delivery was cut off', async () => {
  await new Promise<void>(stopped => {
    vi.spyOn(content.files, 'materializePendingFromAsset').mockImplementationOnce(() => new Promise(() => stopped()))
    void content.present(content.write('w1/notes/a.md'))
  })
  await content.start()
  expect([deliveries()[0]?.status, readdirSync(content.at('w1'))]).toEqual(['available', ['notes']])
})

it('removes at the next start the copies that never reached a revision, and only those', async () => {
  await content.present(content.write('data/kept.md'))
  await new Promise<void>(stopped => {
    // Stops when the file has been staged but no revision has been made of it, so "stray.md"
    // belongs to nothing that the next start could finish.
    vi.spyOn(content.module, 'apply').mockImplementationOnce(() => new Promise(() => stopped()))
    void content.present(content.write('data/stray.md'))
  })
  await content.start()
  const left = readdirSync(content.at('content'), { recursive: true }).filter(path => String(path).endsWith('.md'))
  expect(left).toEqual([expect.stringContaining('kept.md')])
  expect([existsSync(content.storage.workspaceContentExecutionStagingDir), openRuns()]).toEqual([false, []])
})

it.each([
  ['GB18030', Buffer.from('c3fbb3c62ccafdc1bf0a', 'hex')],
  ['UTF-16', Buffer.from('\uFEFF名称,数量\n', 'utf16le')],
])('shows a delivered text that a spreadsheet program wrote in %s', async (_, bytes) => {
  // Both rows must give the same text. The UTF-16 bytes begin with a byte order mark, which must
  // not show up in it; the others carry no mark, so their encoding has to be told from the bytes
  // themselves.
  const [file] = await content.present(content.write('w1/a.csv', bytes))
  const reference = { kind: 'delivery', artifactId: file?.artifactId ?? '' } as const
  const shown = await content.service.readContentFile({ workspaceId: 'w1', reference, mode: 'text' })
  expect(shown).toEqual({ mode: 'text', text: '名称,数量\n' })
  const source = { workspaceId: 'w1', worksetId: file?.worksetId ?? '', revisionId: file?.revisionId ?? '' }
  // The source view finds the file by workset, revision and path and not by its delivery, and must
  // decode it in the same way.
  expect(await content.service.readSource({ ...source, path: 'a.csv' })).toMatchObject({ content: '名称,数量\n' })
})

it('lists a delivery as missing once its safe copy is gone, and delivers it anew', async () => {
  const [file] = await content.present(content.write('w1/a.md'))
  rmSync(content.at('home/Korvane/published'), { recursive: true })
  // Both copies have to go, as either of them could still be opened.
  rmSync(content.at('w1/a.md'))
  const reference = { kind: 'delivery', artifactId: file?.artifactId ?? '' } as const
  await expect(content.service.readContentFile({ workspaceId: 'w1', reference, mode: 'text' })).rejects.toThrow(
    'missing',
  )
  // The list takes the status from the database and does not look at the disk, so the failing read
  // has to come before it.
  expect(deliveries()).toMatchObject([{ status: 'missing' }])
  await content.present(content.write('w1/a.md'))
  expect(deliveries()).toMatchObject([{ status: 'available' }])
})
