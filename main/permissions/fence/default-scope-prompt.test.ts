/*
 * Checks when a call must ask the user because it would write outside the write roots, and which
 * places an approved command then reaches. One session with real folders serves the whole file, so
 * a link made in one test is still there in the next. The context is built anew for each test, and
 * a small helper turns a tool call into its question or undefined.
 */
import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { PermissionManager, recordAlwaysAllow } from '../modes/permission-manager'
import { openCheckedSession } from '../testing/checked-session'
import {
  type DefaultScopeContext,
  getApprovedWritesOfBash,
  shouldPromptForDefaultFileScopeWrite,
} from './default-scope-prompt'

let session: ReturnType<typeof openCheckedSession>
let context: DefaultScopeContext
beforeAll(() => {
  session = openCheckedSession()
  // The file has to exist. If it were missing, its folder would be opened in any case, and the
  // find case below would not show that deleting a file needs that folder.
  writeFileSync(join(session.home, 'work/old.iso'), '')
})
afterAll(() => session.close())
// A new manager each time keeps an approval recorded in one test from silencing the question in
// another.
beforeEach(() => {
  const { workspace, plans, home } = session
  context = {
    workspaceRootPath: workspace,
    plansFolderPath: plans,
    trustedDirectories: [
      { path: join(home, 'shared'), access: 'read-write' },
      { path: join(home, 'books'), access: 'read' },
    ],
    filePermissionMode: 'default',
    permissionMode: 'ask',
    permissionsContext: { workspaceRootPath: workspace },
    permissionManager: new PermissionManager({ workspaceId: 'w', sessionId: 's1' }),
  }
})

const ask = (toolName: string, input: Record<string, string>, changes: Partial<DefaultScopeContext> = {}) =>
  shouldPromptForDefaultFileScopeWrite(toolName, input, { ...context, ...changes })

it('asks before a file outside the write roots is written', () => {
  const target = join(session.home, 'letter.md')
  expect(ask('Write', { file_path: '~/letter.md' })).toEqual({
    promptType: 'file_write',
    description: `Write: ${target}`,
    command: target,
    reason: `默认文件访问允许只读查看工作区外的普通文件；写入、删除或移动受信任写入目录外的文件需要审批。\n目标：${target}`,
    impact: '可能会在当前工作区写入范围之外创建、修改或删除文件。',
  })
  // The first three lie in write roots. The folder of the last is trusted too, but for reading
  // only, so it alone asks.
  const others = ['a.md', '~/shared/a.md', join(session.plans, 'a.md'), '~/books/a.md']
  expect(others.filter(file_path => ask('Edit', { file_path }))).toEqual(['~/books/a.md'])
  expect(ask('Read', { file_path: '~/letter.md' })).toBeUndefined()
  expect(ask('Write', { file_path: '~/letter.md' }, { permissionMode: 'safe' })).toBeUndefined()
  expect(ask('Write', { file_path: '~/letter.md' }, { filePermissionMode: 'full-access' })).toBeUndefined()
})

it('asks for commands that name such a path and do more than read', () => {
  // Only notes.txt is written, and it lies in the workspace. The source still counts, since cp is
  // more than reading and a plain word naming an outside path is a target whatever its role.
  const command = 'cp /etc/hosts notes.txt'
  expect(ask('Bash', { command })).toMatchObject({
    promptType: 'bash',
    description: `Execute outside default write roots: ${command}`,
    command,
    reason: expect.stringContaining('\n目标：/etc/hosts'),
  })
  expect(ask('Bash', { command: 'cat /etc/hosts' })).toBeUndefined()
  expect(ask('Bash', { command: 'make > /dev/null' })).toBeUndefined()
  // Behind a link ".." leads to where the link leads.
  symlinkSync(join(session.home, 'work'), join(session.workspace, 'link'))
  expect(ask('Bash', { command: 'touch link/../x' })?.reason).toContain(`目标：${join(session.home, 'x')}`)
})

it('names the place behind a link, wherever in the command it stands', () => {
  symlinkSync(session.home, join(session.workspace, 'h'))
  const planted = join(session.home, 'planted')
  expect(ask('Write', { file_path: 'h/planted' })?.command).toBe(planted)
  // The pattern ends with the path, because a place that is both the first target and behind a
  // link may be listed only once.
  expect(ask('Bash', { command: 'echo x > h/planted' })?.reason).toMatch(new RegExp(`目标：${planted}$`))
  expect(ask('Bash', { command: 'cp /etc/hosts a; cp a h/planted' })?.reason).toContain(`目标：/etc/hosts, ${planted}`)
  // Here the link itself goes, and what it leads to stays.
  expect(ask('Bash', { command: 'rm ./h' })?.reason).toContain(`目标：${join(session.workspace, 'h')}`)
})

// Names are relative to the home folder, and an empty one is the home folder itself. A wildcard
// reaches the folder in which it is looked up. An unknown variable gives a target without a path,
// so nothing is opened.
it.each([
  ['touch ~/a', ['a']],
  ['cd ~ && touch a', ['']],
  ['rm ~/logs/*.log', ['logs']],
  ['cp report.md ~/shared/x ~/out/', ['out']],
  ['cat ~/a', []],
  ['touch $UNKNOWN/a', []],
])('“%s”, once approved, reaches what it names', (command, names) => {
  const expected = names.map(name => join(session.home, name))
  expect(getApprovedWritesOfBash(command, context, context.permissionsContext).map(({ path }) => path)).toEqual(
    expected,
  )
})

// Removing or renaming an entry needs the folder around it: rm -r on work opens the home folder,
// while *.log opens just work.
it.each([
  ["find ~/work -name '*.log' -delete", 'work'],
  ['find ~/work/old.iso -mtime +30 -delete', 'work'],
  ['find ~/work -delete', ''],
  ['rm ~/work/*.log', 'work'],
  ['rm -r ~/work', ''],
  ['cd ~/work && for f in *.md; do mv "$f" "old-$f"; done', 'work'],
  ['folder=~/work; rm -r $folder', ''],
])('“%s” opens no more than the folder that it changes', (command, name) => {
  // The colon before the folder and the end after it prove that no second folder is listed.
  expect(ask('Bash', { command })?.impact).toMatch(new RegExp(`：${join(session.home, name).replace(/\/$/, '')}$`))
})

it('does not ask again for what was always allowed', () => {
  const allow = (toolName: string, command: string, promptType: 'bash' | 'file_write') =>
    recordAlwaysAllow(context.permissionManager as PermissionManager, { toolName, command, promptType })
  allow('Write', join(session.home, 'letter.md'), 'file_write')
  allow('Bash', 'touch ~/a', 'bash')
  expect(ask('Edit', { file_path: '~/Letter.md' })).toBeUndefined()
  expect(ask('Bash', { command: 'touch ~/a' })).toBeUndefined()
  expect(ask('Bash', { command: 'touch ~/a ~/b' })).toBeDefined()
  const other = join(session.home, 'b.ipynb')
  // The approved path is left out of the question. In the next call neither path is approved, so
  // the notebook is only a part of the target.
  expect(ask('NotebookEdit', { file_path: '~/letter.md', notebook_path: other })?.command).toBe(other)
  expect(ask('NotebookEdit', { file_path: '~/a.md', notebook_path: other })?.command).toContain(other)
})
