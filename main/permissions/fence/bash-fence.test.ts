/*
 * Judges sample commands with both Bash fences and compares a part of the refusal message, so the
 * reason counts and not just the refusal. One session is opened for all tests, and its folders
 * make up the shared context. The big table sends each command through the workspace fence with
 * default access, through the same fence with full access, and through the narrower fence for
 * native rights. The tests after it take single cases, such as a blank command or a long row of
 * words.
 */
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { host } from '../../../platform/commands/host'
import { openCheckedSession } from '../testing/checked-session'
import { getNativeFullAccessBashHardFenceViolation, getWorkspaceBashFenceViolation } from './bash-fence'
import type { FenceContext } from './fence-types'

let session: ReturnType<typeof openCheckedSession>
let context: FenceContext
beforeAll(() => {
  session = openCheckedSession()
  const { workspace, plans, outputs, userData } = session
  context = {
    workspaceRootPath: workspace,
    plansFolderPath: plans,
    outputsFolderPath: outputs,
    authorizedInputPaths: [join(userData, 'runtime/inputs/a.csv')],
    filePermissionMode: 'default',
    isBuiltinSkillPath: path => path.startsWith('/skills/'),
    // `/skills/mine/` matches both tests and `/skills/other/` only the first, so the rows can tell
    // the registered package from a foreign one.
    isAllowedSkillPackagePath: path => path.startsWith('/skills/mine/'),
  }
})
afterAll(() => session.close())

const NESTED = 'Nested shell evaluation'
const PATH = 'Command references an internal or credential-like path: '
const NATIVE = 'Command directly references an application-owned internal'
/**
 * No violation is expected. Below, an undefined expectation and an undefined violation both turn
 * into the word "passes".
 */
const PASSES = undefined

describe('with default access, with full access, and in Execute with full access', () => {
  // After the command stand the expected parts of the messages, in the order of the title. For `ls
  // {1..5}/x.md` the braces can't be expanded: default access refuses that, full access refuses
  // only if the text looks internal, and the third fence goes on with the unexpanded text.
  it.each([
    ['bash -lc ls', NESTED, NESTED, PASSES],
    ['ls | xargs bash -c ls', NESTED, NESTED, PASSES],
    ['echo "$(cat notes.txt)"', NESTED, NESTED, PASSES],
    ["bash script.sh; echo '$(x)'", PASSES, PASSES, PASSES],
    ['shopt -s globstar; ls **/*.md', 'Changing shell glob semantics', 'Changing shell glob semantics', PASSES],
    ['cat ~/.ssh/config', PATH, PASSES, PASSES],
    ['echo secret', `${PATH}secret`, PASSES, PASSES],
    ['cat $DATA/x.txt', 'shell variable expansion', 'shell variable expansion', PASSES],
    ['ls {a,b}/x.md', PASSES, PASSES, PASSES],
    ['ls {1..5}/x.md', 'excessive brace expansion: {1..5}/x.md', PASSES, PASSES],
    [
      'cat .ai/sources/x/guide.md',
      'workspace path: .ai/sources/x/guide.md',
      'workspace path: .ai/sources/x/guide.md',
      NATIVE,
    ],
    ['cat <user data>/security/auth/profile.json', PATH, PATH, NATIVE],
    ['cat <user data>/runtime/*/x', PATH, PATH, NATIVE],
    ['cat <plans>/*.md > <plans>/all.md', PASSES, PASSES, PASSES],
    ['cat <inputs>/a.csv', PASSES, PASSES, PASSES],
    ['ls > <inputs>/a.csv', 'inputs are read-only', 'inputs are read-only', 'inputs are read-only'],
    ['ls > <outputs>/a.md', 'reserved for managed Runtime output', 'reserved for managed Runtime output', PASSES],
    ['python /skills/mine/run.py', PASSES, PASSES, PASSES],
    ['cat /skills/other/a.md', 'Only the currently registered', 'Only the currently registered', 'Only the currently'],
    ['ls > /skills/mine/a.md', 'cannot be modified', 'cannot be modified', 'cannot be modified'],
  ])('%s', (text, ...expected) => {
    // The table is built before `beforeAll` has opened the session, so the rows hold placeholders
    // that are filled in here. `<plans>` stands twice in one row and needs `replaceAll`.
    const command = text
      .replaceAll('<plans>', session.plans)
      .replace('<outputs>', session.outputs)
      .replace('<inputs>', join(session.userData, 'runtime/inputs'))
      .replace('<user data>', session.userData)
    const messages = [
      getWorkspaceBashFenceViolation({ command }, context),
      getWorkspaceBashFenceViolation({ command }, { ...context, filePermissionMode: 'full-access' }),
      getNativeFullAccessBashHardFenceViolation({ command }, context),
    ].map(violation => violation?.message ?? 'passes')
    for (const [index, message] of messages.entries()) expect(message).toContain(expected[index] ?? 'passes')
  })
})

it('needs a workspace', () => {
  // A blank command passes even without a workspace, because `readCommand` looks at the text
  // first.
  const judge = (command: string) => getWorkspaceBashFenceViolation({ command }, { ...context, workspaceRootPath: '' })
  expect(judge(' ')).toBeUndefined()
  expect(judge('ls')?.message).toBe('Bash blocked: workspace root is not configured.')
})

it('reads the paths of a PowerShell command on Windows', () => {
  const { platform } = host
  host.platform = 'win32'
  const command = 'Get-Content C:\\Users\\u\\.ssh\\id_rsa'
  expect(getWorkspaceBashFenceViolation({ command }, context)?.message).toContain(`${PATH}C:/Users/u/.ssh/id_rsa`)
  host.platform = platform
})

it.each(['; cat', ''])('is not misled by many words in front of a path', separator => {
  // The shell joins `~/.ss"h"/id_rsa` to `~/.ssh/id_rsa`. The 6000 words before it must neither
  // hide it nor trip the limit on paths, whether it belongs to the same `cat` or to a second one.
  const command = `cat ${'a '.repeat(6000)}${separator} ~/.ss"h"/id_rsa`
  expect(getWorkspaceBashFenceViolation({ command }, context)?.message).toContain(PATH)
})

it('refuses more paths than it can look up', () => {
  const command = `rm ${Array.from({ length: 2000 }, (_, index) => `a/${index}`).join(' ')}`
  expect(getWorkspaceBashFenceViolation({ command }, context)?.message).toContain('Split it into smaller commands.')
})
