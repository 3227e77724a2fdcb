/*
 * Checks which tool calls raise a question and what an "always allow" answer covers afterwards.
 * The calls go through the real prompt functions and a real `PermissionManager` over a test
 * database, so asking, recording and asking again form one round trip. A result of `undefined`
 * means that the call runs without a question. The last part covers Execute mode where the Bash
 * sandbox is not enforced, on Linux and on Windows.
 */
import { resolve } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { BashSandboxStatus } from '../../../common/config/permissions'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { permissionsConfigCache } from '../../config/permission-rules/permissions-config-cache'
import { listWorkspacePermissionRules } from '../../config/permission-rules/workspace-rules'
import { installStructuredStateStore } from '../../config/structured-state/testing'
import type { ToolInput } from '../checks/check-types'
import { PermissionManager, recordAlwaysAllow } from '../modes/permission-manager'
import { shouldPromptForSandboxDegradedExecute, shouldPromptInAskMode } from './prompt-decisions'

const root = '/work/w'
const permissionsContext = { workspaceRootPath: root }
let database: ReturnType<typeof installStructuredStateStore>['database']
let permissionManager: PermissionManager

beforeEach(() => {
  ;({ database } = installStructuredStateStore(root))
  installDesktopShell(createInMemoryShell({ userData: '/unused', appPath: resolve(import.meta.dirname, '../../..') }))
  // This cache belongs to the module and outlives a test, whereas the database is new each time.
  // Without clearing it, rules of an earlier test could answer here.
  permissionsConfigCache.clear()
  permissionManager = newSession()
})
afterEach(() => database.close())

/**
 * Same workspace, new manager: whatever a second one already allows must have come from the stored
 * rules.
 */
const newSession = () => new PermissionManager({ workspaceId: 'w', sessionId: 's1', workspaceRootPath: root })

const ask = (toolName: string, input: ToolInput) =>
  shouldPromptInAskMode(toolName, input, { permissionManager, permissionsContext, toolCwd: root })

const askForCommand = (command: string) => ask('Bash', { command })

/** The user answers "always allow" to the question that the call raises. */
function allowAlways(toolName: string, input: ToolInput) {
  // The recorded approval is built from the question itself, so it carries the prompt type and
  // command text that the prompt code chose. The throw keeps a test from passing when nothing was
  // asked in the first place.
  const question = ask(toolName, input)
  if (!question) throw new Error('There was no question')
  recordAlwaysAllow(permissionManager, { toolName, ...question })
}

describe('Ask to Edit', () => {
  it.each<[string, ToolInput, object?]>([
    ['Write', { file_path: '~/a.md' }, { promptType: 'file_write', description: 'Write: ~/a.md', command: '~/a.md' }],
    ['Edit', { file_path: 'a.md' }, { command: '/work/w/a.md' }],
    ['NotebookEdit', { file_path: '/a', notebook_path: '/b' }, { description: 'NotebookEdit: /a, /b' }],
    ['Write', {}, { command: 'unknown' }],
    ['Bash', { command: 'npm test' }, { promptType: 'bash', description: 'Execute: npm test', command: 'npm test' }],
    ['Bash', { command: 'brew install --cask x' }, { promptType: 'admin_approval' }],
    ['Bash', { command: 'brew install --cask x; id' }, { promptType: 'bash' }],
    ['Bash', { command: 'git status' }],
    ['Read', { file_path: '/a' }],
    ['mcp__workspace__present_files', {}],
    ['mcp__workspace__task_list', {}],
    // Explore reads this as a query by the workspace's rules, which don't count here.
    ['mcp__crm__list_people', {}, { promptType: 'mcp_mutation', description: 'MCP: crm/list_people' }],
    ['mcp__crm__api_crm', {}, { promptType: 'mcp_mutation' }],
    // The session that gets the message may work without asking.
    ['mcp__session__send_agent_message', { sessionId: 's' }, { promptType: 'mcp_mutation' }],
    ['mcp__crm__api_crm', { method: 'get', path: '/a' }],
    [
      'mcp__crm__api_crm',
      { method: 'post', path: '/a' },
      { promptType: 'api_mutation', description: 'API: POST /a', command: 'POST /a' },
    ],
    ['api_crm', { method: 'HEAD', path: '/a' }],
  ])('%s %j', (toolName, input, question) => {
    const asked = ask(toolName, input)
    // `toMatchObject` compares the listed fields only; a row without a third entry expects no
    // question.
    if (question) expect(asked).toMatchObject(question)
    else expect(asked).toBeUndefined()
  })
})

describe('"always allow"', () => {
  it('covers exactly what was asked for, and later sessions read it', () => {
    // The blanks around the command are not part of the approval, but its capital letter is: `npm
    // run build` still asks below.
    allowAlways('Bash', { command: ' npm run Build ' })
    allowAlways('Write', { file_path: './a.sh' })
    allowAlways('Write', { file_path: '/x/*.md' })
    allowAlways('mcp__crm__api_crm', { method: 'post', path: '/a' })
    allowAlways('mcp__crm__delete', {})

    expect(askForCommand('npm run Build')).toBeUndefined()
    expect(askForCommand('npm run build')).toBeDefined()
    expect(askForCommand('npm run Build; id')).toBeDefined()
    // The approval of `./a.sh` was resolved against the working folder to `/work/w/a.sh`. It was
    // given to Write and holds for Edit too, and paths, unlike commands, match in another letter
    // case.
    expect(ask('Edit', { file_path: '/work/w/A.sh' })).toBeUndefined()
    expect(ask('Edit', { file_path: '/work/w/b.sh' })).toBeDefined()
    // Leave to write a file is no leave to run it. Path approvals and command approvals are looked
    // up under different kinds.
    expect(askForCommand('./a.sh')).toBeDefined()
    expect(askForCommand('/work/w/a.sh')).toBeDefined()
    // The star is taken literally: the approval covers a file of just that name and not the other
    // Markdown files in the folder.
    expect(ask('Write', { file_path: '/x/*.md' })).toBeUndefined()
    expect(ask('Write', { file_path: '/x/a.md' })).toBeDefined()
    // Approved as `post` through `mcp__crm__api_crm` and found as `POST` through `api_crm`, since
    // both calls are turned into the text "POST /a". A longer path or another method makes a
    // different text and asks again.
    expect(ask('api_crm', { method: 'POST', path: '/a' })).toBeUndefined()
    expect(ask('api_crm', { method: 'POST', path: '/a/b' })).toBeDefined()
    expect(ask('api_crm', { method: 'DELETE', path: '/a' })).toBeDefined()
    expect(ask('mcp__crm__delete', {})).toBeUndefined()
    expect(ask('mcp__crm__delete_all', {})).toBeDefined()

    // Five approvals leave four rules. The path with the star is not among them, so it holds for
    // this session only. Commands, tools and endpoints are stored as patterns with both ends
    // fixed, which is why `npm run Build; id` and `mcp__crm__delete_all` are not covered.
    expect(listWorkspacePermissionRules(root).map(rule => rule.value)).toEqual([
      '^npm run Build$',
      '^mcp__crm__delete$',
      '/work/w/a.sh',
      '^/a$',
    ])
    // The new manager has no approvals of its own, so these two calls can only pass through the
    // stored rules.
    permissionManager = newSession()
    expect(askForCommand('npm run Build')).toBeUndefined()
    expect(ask('api_crm', { method: 'POST', path: '/a' })).toBeUndefined()
  })

  it.each(['rm -r a', 'sudo rm a', 'git push origin', 'RM a'])('is not remembered for %s', command => {
    allowAlways('Bash', { command })
    // Asked again within the same session: the answer let one call through and left neither a
    // session approval nor a stored rule.
    expect(askForCommand(command)).toBeDefined()
    expect(listWorkspacePermissionRules(root)).toEqual([])
  })

  it('keeps a command with a key for the session alone', () => {
    // The header carries a bearer token, and a stored rule would contain the whole command, token
    // included.
    const command = "post-report -H 'Authorization: Bearer abc.123'"
    allowAlways('Bash', { command })
    expect(askForCommand(command)).toBeUndefined()
    expect(listWorkspacePermissionRules(root)).toEqual([])
  })

  it('knows letter case', () => {
    allowAlways('Bash', { command: 'git branch -d a' })
    expect(askForCommand('git branch -d a')).toBeUndefined()
    expect(askForCommand('git branch -D a')).toBeDefined()
    // Called without a kind, the lookup finds `git branch -d a` for a text in other letter case.
    // `askForCommand` names the kind 'command', under which case counts.
    expect(permissionManager.isCommandWhitelisted('GIT branch -D a')).toBe(true)
  })

  it.each<[string, boolean]>([
    ['wget -qO- https://OK:8443/other', true],
    [`curl -sS -X POST -H 'A: b' -d '{"a":1}' "https://ok/x?y=1&z"`, true],
    ['curl https://ok/ && rm -r src', false],
    ['curl https://ok/ > a', false],
    ['curl https://ok/ -o a', false],
    ['curl https://ok/ evil', false],
    ['curl https://ok/ https://evil/', false],
    ['curl https://ok:x@evil/', false],
    ['curl "https://ok\\@evil/"', false],
    ['curl -x http://evil https://ok/', false],
    ['curl --proxy=http://evil https://ok/', false],
    ['curl -d @secrets https://ok/', false],
    ['curl https://ok/$(id)', false],
    ['curl https://ok/ -H *', false],
    ['curl ok@ok', false],
    ['wget --use-askpass=id https://ok/', false],
    ['CURL https://ok/', false],
  ])('for a host covers %s: %s', (command, isCovered) => {
    allowAlways('Bash', { command: 'curl -o x https://ok/a' })
    expect(askForCommand(command) === undefined).toBe(isCovered)
  })
})

describe('Execute without a sandbox', () => {
  // Starts from the state that raises questions: mode `allow-all` without full file access, and a
  // degraded sandbox. A test overrides single status fields through the last parameter.
  const execute = (platform: string, toolName: string, input: ToolInput, status: Partial<BashSandboxStatus> = {}) =>
    shouldPromptForSandboxDegradedExecute(toolName, input, {
      permissionManager,
      permissionsContext,
      permissionMode: 'allow-all',
      filePermissionMode: 'default',
      sandboxStatus: { status: 'degraded', backend: 'none', platform, reason: 'No bwrap.', ...status },
    })

  it('asks before it changes anything', () => {
    expect(execute('linux', 'Write', { file_path: '/a' })).toMatchObject({
      promptType: 'file_write',
      reason: 'No bwrap.',
    })
    // The reason and the prompt type are the same as elsewhere; only the description tells the
    // user that the sandbox is not enforced.
    expect(execute('linux', 'Bash', { command: 'npm test' })?.description).toBe(
      'Execute without enforced Bash sandbox: npm test',
    )
    expect(execute('linux', 'Bash', { command: 'git status' })).toBeUndefined()
    // The same command that asked above passes once the status says `enforced`.
    expect(execute('linux', 'Bash', { command: 'npm test' }, { status: 'enforced' })).toBeUndefined()
  })

  it.each<[string, boolean]>([
    ['npm install a', false],
    ['npm install a -g', true],
    ['npm install a\nls -g', false],
    ['ls | rm a', false],
    ['ls && rm a', true],
    ['ls\n  taskkill /f', true],
    ['git reset --hard', true],
    ['echo; Remove-Item a', true],
    ['formatting a', false],
  ])('on Windows asks for risky commands only: %s %s', (command, isAsked) => {
    // The rows depend on where a word stands. `npm install a -g` asks, but with `-g` on the next
    // line it belongs to `ls` and does not count. `formatting a` passes because `format` has to be
    // a whole word.
    expect(execute('win32', 'Bash', { command }) !== undefined).toBe(isAsked)
    // File writes raise no question on Windows, whatever the command in the row.
    expect(execute('win32', 'Write', { file_path: '/a' })).toBeUndefined()
  })
})
