/*
 * Checks which paths the file tools are refused, and with what reason, under default and under
 * full file access. The folders and links are made once, and the tests only override fields in
 * copies of the shared context. A refusal is recognised by a part of its message, so the texts
 * here must follow the wording of the fence.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { openCheckedSession } from '../testing/checked-session'
import type { FenceContext } from './fence-types'
import { getWorkspaceFileToolFenceViolation } from './file-tool-fence'
import { isCredentialLikePath } from './sensitive-paths'

let session: ReturnType<typeof openCheckedSession>
let context: FenceContext
beforeAll(() => {
  session = openCheckedSession()
  const { workspace, plans, outputs, userData } = session
  const input = join(userData, 'runtime/inputs/book')
  mkdirSync(input, { recursive: true })
  symlinkSync(join(userData, 'security'), join(workspace, 'link'))
  // Through this link the control folder gets a harmless name, so a path must be judged by where
  // it leads.
  symlinkSync('.ai', join(workspace, 'settings'))
  context = {
    workspaceRootPath: workspace,
    plansFolderPath: plans,
    outputsFolderPath: outputs,
    authorizedInputPaths: [input],
    filePermissionMode: 'default',
    isBuiltinSkillPath: path => path.startsWith('/skills/'),
    // This folder lies within the built-in skills above, so "mine" is registered while "other" is
    // built in but closed.
    isAllowedSkillPackagePath: path => path.startsWith('/skills/mine/'),
  }
})
afterAll(() => session.close())

const INTERNAL = 'Target path is internal or credential-like'
const PASSES = undefined

// The last two columns are the results with default and with full access. They differ only for the
// user's credentials, such as .ssh and .env. The token.json among the plans passes although its
// name looks like a credential.
it.each([
  ['Read', '~/letter.txt', PASSES, PASSES],
  ['Read', '~/.ssh/id_rsa', INTERNAL, PASSES],
  ['Edit', '.env', INTERNAL, PASSES],
  ['Read', '.ai/sources/github/guide.md', PASSES, PASSES],
  ['Write', '.ai/sources/github/guide.md', INTERNAL, INTERNAL],
  ['Read', 'settings/sources/github/config.json', INTERNAL, INTERNAL],
  ['Read', 'link/auth/profile.json', INTERNAL, INTERNAL],
  ['Grep', '/proc/self/environ', INTERNAL, INTERNAL],
  ['Read', '<runtime>/settings.json', INTERNAL, INTERNAL],
  ['Write', '<plans>/token.json', PASSES, PASSES],
  ['Write', '<outputs>/a.md', 'reserved for managed Runtime output', 'reserved for managed Runtime output'],
  ['Read', '<inputs>/page.md', PASSES, PASSES],
  ['Write', '<inputs>/page.md', 'inputs are read-only', 'inputs are read-only'],
  ['Read', '/skills/mine/SKILL.md', PASSES, PASSES],
  ['Read', '/skills/other/SKILL.md', 'Only the currently registered', 'Only the currently registered'],
  ['Edit', '/skills/mine/SKILL.md', 'cannot be modified', 'cannot be modified'],
  ['Write', '$PROJECT/x.md', 'shell variable expansion', 'shell variable expansion'],
])('%s %s', (toolName, path, expected, expectedWithFullAccess) => {
  // The table is read before the session is opened, so its rows can't hold the real folders and
  // carry marks instead.
  const file_path = path
    .replace('<plans>', session.plans)
    .replace('<outputs>', session.outputs)
    .replace('<inputs>', join(session.userData, 'runtime/inputs/book'))
    .replace('<runtime>', join(session.userData, 'runtime'))
  const judge = (filePermissionMode: FenceContext['filePermissionMode']) =>
    getWorkspaceFileToolFenceViolation(toolName, { file_path }, { ...context, filePermissionMode })?.message ?? 'passes'
  expect(judge('default')).toContain(expected ?? 'passes')
  expect(judge('full-access')).toContain(expectedWithFullAccess ?? 'passes')
})

it('judges every path of a call, and needs a workspace', () => {
  const judge = (input: Record<string, string>, changes: Partial<FenceContext> = {}) =>
    getWorkspaceFileToolFenceViolation('Grep', input, { ...context, ...changes })?.message
  // A search pattern is no path, so it may look like a credential folder.
  expect(judge({ pattern: '.ssh' })).toBeUndefined()
  expect(judge({ file_path: 'a.md', path: '.ssh' })).toContain('workspace file fence')
  // The missing root is reported even though this call names no path at all.
  expect(judge({ pattern: 'x' }, { workspaceRootPath: ' ' })).toBe('Grep blocked: workspace root is not configured.')
})

it('does not hold the names above the workspace against its files', () => {
  const judge = (file_path: string) =>
    getWorkspaceFileToolFenceViolation('Read', { file_path }, { ...context, workspaceRootPath: '/work/tokens' })
  expect(judge('colours.css')).toBeUndefined()
  expect(judge('secrets/a.txt')).toBeDefined()
  // The folder only begins like the workspace root and lies beside it, so here the name "tokens"
  // does count.
  expect(judge('/work/tokens2/tokens/a.txt')).toBeDefined()
})

it('knows credentials by their names', () => {
  const credentials = [
    '.env.local',
    'token.json',
    'auth',
    'server.key',
    'id.PEM',
    'my_client_secret.txt',
    'secrets/app.json',
  ]
  const others = ['author.md', 'keys.txt', 'tokenizer.py', 'environment']
  // The filter keeps the order, so equality shows both that no credential is missed and that no
  // similar name, such as "author.md", is caught.
  expect([...credentials, ...others].filter(path => isCredentialLikePath(path.split('/')))).toEqual(credentials)
})
