/*
 * Checks the verdict on commands in Explore, the exact wording of refusals and the hints for write
 * targets. Verdicts run against the default rules from the resources folder, compiled over the
 * built-in config; most of the wording that doesn't depend on rules uses the built-in config
 * alone. The Windows block switches the shared host object to another platform while it runs and
 * puts it back afterwards.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { host } from '../../../platform/commands/host'
import { compileRules } from '../../config/permission-rules/compile-rules'
import { loadPermissionsFile } from '../../config/permission-rules/rule-sets'
import { type MergedPermissionsConfig, SAFE_MODE_CONFIG } from '../../config/permission-rules/safe-mode-config'
import { type JudgedCommand, judgedCommands } from '../testing/attacks'
import { getBashRejectionReason } from './rejection'
import { formatBashRejectionMessage, getPathHint } from './rejection-text'

/**
 * Made while the file loads, not in a hook, because the table of judged commands below needs these
 * paths before the first hook runs.
 */
const root = mkdtempSync(join(tmpdir(), 'rejection-'))
const plans = join(root, 'plans')
mkdirSync(plans)
afterAll(() => rmSync(root, { recursive: true }))

/**
 * Filled by the hook below, so it can be read inside a test but not while a table of cases is
 * built.
 */
let config: MergedPermissionsConfig
beforeAll(() => {
  const rules = loadPermissionsFile(join(import.meta.dirname, '../../../resources/permissions/default.json'), 'default')
  if (!rules) throw new Error('The default rules are missing')
  // Compiled rules come last and replace the built-in fields of the same name.
  config = { ...SAFE_MODE_CONFIG, ...compileRules(rules, { type: 'defaults' }) }
})

describe('in Explore', () => {
  const rows = judgedCommands({ plans, userData: join(root, 'user'), securityHome: join(root, 'user/security') })
  it.each(rows.filter(row => row.permissionMode === 'safe'))('$expected: $command', (row: JudgedCommand) => {
    const reason = getBashRejectionReason(row.command, config, { folders: [plans] })
    // The reason is passed as the assertion message, so a failing row shows why the command was
    // refused.
    expect(reason === null ? 'runs' : 'refused', JSON.stringify(reason)).toBe(row.expected)
  })
})

describe('the text for the model', () => {
  // Gives null for a command that may run, so an expected text also proves the refusal.
  const explain = (command: string, rules: MergedPermissionsConfig = SAFE_MODE_CONFIG) => {
    const reason = getBashRejectionReason(command, rules)
    return reason && formatBashRejectionMessage(reason, rules)
  }

  // In the last row only the failing part, `xyz a`, is named, not the whole chain. Its three line
  // breaks come from the empty guidance, as this config has no permission paths.
  it.each([
    [
      'ls \0',
      'Bash command blocked: contains "\\0" character. Null byte can truncate strings unexpectedly. Switch to Ask or Allow All mode (SHIFT+TAB) to run it.',
    ],
    [
      'ls > out.txt',
      'Bash command blocked: contains ">" operator. This overwrites file contents. Run commands separately or switch to Ask mode.',
    ],
    [
      'echo $(date)',
      'Bash command blocked: contains $() syntax. Command substitution $(...) executes embedded commands (found in: $(date)). Switch to Ask or Allow All mode (SHIFT+TAB) to run it.',
    ],
    [
      'ls && xyz a',
      'Bash command `xyz a` is not in the read-only allowlist.\n\n\nSwitch to Ask or Allow All mode (SHIFT+TAB) to run it.',
    ],
  ])('of %j', (command, message) => {
    expect(explain(command)).toBe(message)
  })

  it('says what to do instead, and where the rules are', () => {
    const permissionPaths = { workspacePath: 'sqlite://workspace/x/permissions' }
    expect(explain('rm -rf x', { ...config, permissionPaths })).toContain(
      [
        'Why: Explore 模式禁止删除文件',
        'Try instead:',
        '  • 先用 ls、rg 或 git status 查看目标，再切换到 Ask 模式申请删除',
      ].join('\n'),
    )
    // The line break at the end comes from the blank line that follows the only path; without a
    // default path there is no second bullet.
    expect(explain('rm -rf x', { ...config, permissionPaths })).toContain(
      'read:\n  • sqlite://workspace/x/permissions\n',
    )
  })

  it('shows where a command left the closest pattern', () => {
    // "git " has four characters, so position 4, counted from zero, is the dash of `-C`.
    expect(explain('git -C /repo status', config)).toContain(
      [
        'Matched: `git ` (4 chars)',
        'Failed at: `-C` (position 4)',
        '',
        'The pattern expects `git <subcommand>` directly, but found flag `-C` first. Try running from within the target directory, or use: `git status ...`',
        '',
        'Closest allowlist hint (heuristic): Git 只读状态与历史查看',
      ].join('\n'),
    )
  })

  it('advises single quotes for an open double quote', () => {
    expect(explain('rg "a')).toContain('Try using single quotes for regex/text arguments instead of double quotes.')
  })
})

describe('on Windows', () => {
  // Read before the hook changes it, so that the real value can be restored.
  const { platform } = host
  beforeAll(() => {
    host.platform = 'win32'
  })
  afterAll(() => {
    host.platform = platform
  })

  // The drive path in the first row is rewritten with "/" before parsing. In the last row `\"`
  // belongs to the string, which closes after the second echo, so `touch x` stands outside the
  // quotes.
  it.each([
    ['cat C:\\Users\\me\\a.txt', 'runs'],
    ['ls "C:\\Program Files"', 'runs'],
    ['if not exist out mkdir out', 'refused'],
    ['copy a b', 'refused'],
    // Bash takes the first quote for a letter, so the command between the quotes runs.
    ['cat C:\\" ; touch x ; cat C:\\"', 'refused'],
    ['echo "a\\" ; echo "; touch x; echo "b" "', 'refused'],
  ])('%s is %s', (command, expected) => {
    expect(getBashRejectionReason(command, config) ? 'refused' : 'runs').toBe(expected)
  })
})

// Plans and data folders belong to session S1. Targets spell it "s1" to show that case is ignored,
// and passing a data folder selects the wording that mentions dataFolderPath.
it.each([
  ['/r/.korvane/sessions/s1/a.md', 'Hint: Write to the /plans/ or /data/ subfolder, not the session folder directly.'],
  ['/r/.korvane/sessions/s2/plans/a.md', 'Hint: Wrong session ID. Current session is "S1".'],
  [
    '/r/.korvane/workspaces/w/a.md',
    'Hint: In Explore mode, write intermediate data to dataFolderPath or plans to plansFolderPath; final outputs need execution mode.',
  ],
  ['/tmp/a.md', 'Hint: Files must be written to plansFolderPath or dataFolderPath from <session_state>.'],
  ['/r/.korvane/a.md', null],
])('gives a hint for the write target %s', (target, hint) => {
  expect(getPathHint(target, '/r/.korvane/sessions/S1/plans', '/r/.korvane/sessions/S1/data')).toBe(hint)
})
