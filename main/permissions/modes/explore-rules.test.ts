/*
 * Runs shouldAllowToolInMode in Explore against real temporary folders and a merged workspace
 * configuration, and looks at the reason it gives. The setup installs a state store and an
 * in-memory shell, then empties the rule cache, before the first call merges any rules. The helper
 * "reason" turns an admission into undefined, so the tables can list tool calls that pass and
 * calls that must be refused. The last test covers the two modes that skip these rules.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { permissionsConfigCache } from '../../config/permission-rules/permissions-config-cache'
import { installStructuredStateStore } from '../../config/structured-state/testing'
import type { ToolInput } from '../checks/check-types'
import { shouldAllowToolInMode } from './explore-rules'

/**
 * A new folder for each run, parent of both session folders. It is the folder from which relative
 * write patterns are matched.
 */
const run = mkdtempSync(join(tmpdir(), 'korvane-explore-'))
/**
 * No folder is made here. Targets below it serve as places that lie outside the session folders.
 */
const workspaceRootPath = '/work/w'
const folders = { plansFolderPath: join(run, 'plans'), dataFolderPath: join(run, 'data') }
/**
 * Relative targets start at the workspace, and the context makes the merged rules apply in place
 * of the built-in ones.
 */
const options = { ...folders, toolCwd: workspaceRootPath, permissionsContext: { workspaceRootPath } }

let database: ReturnType<typeof installStructuredStateStore>['database']

beforeAll(() => {
  ;({ database } = installStructuredStateStore(workspaceRootPath))
  // Three folders up from this one is the folder that holds "main".
  installDesktopShell(createInMemoryShell({ userData: '/unused', appPath: resolve(import.meta.dirname, '../../..') }))
  // The cache is shared by the whole module graph, so rules merged before the store and shell were
  // installed must not be reused.
  permissionsConfigCache.clear()
  mkdirSync(folders.plansFolderPath)
  mkdirSync(folders.dataFolderPath)
  // The link sits inside the plans folder by name but leads to the parent of the run folder. A
  // write through it has to be refused although its path begins with an allowed folder.
  symlinkSync(tmpdir(), join(folders.plansFolderPath, 'link'))
})
afterAll(() => {
  database.close()
  // Recursive removal deletes the link itself and leaves the temporary directory behind it alone.
  rmSync(run, { recursive: true })
})

/**
 * Undefined means admitted. An argument for "given" replaces the options as a whole, so {} drops
 * the folders and the workspace too.
 */
const reason = (toolName: string, input: ToolInput = {}, given: object = options) => {
  const result = shouldAllowToolInMode(toolName, input, 'safe', given)
  return result.allowed ? undefined : result.reason
}
const SWITCH = 'Switch to Ask or Allow All mode (SHIFT+TAB)'

describe('Explore', () => {
  // Several names pass by their ending or by a browser name, whatever the server. "SomethingNew"
  // passes because an unknown name without the MCP prefix is admitted. The quoted 'E' of the
  // here-document keeps the shell from running $(plan), so the command only writes text into the
  // plans folder.
  it.each<[string, ToolInput?]>([
    ['Read'],
    ['mcp__crm__Read'],
    ['mcp__session__SubmitPlan'],
    ['mcp__x__BROWSER_TOOL'],
    ['mcp__session__browser_click'],
    ['mcp__official-image-generation__official_image_generate'],
    ['mcp__workspace__task_list'],
    ['mcp__workspace__memory_read'],
    ['mcp__workspace__user_profile'],
    ['mcp__session__transform_data'],
    ['mcp__crm__list_people'],
    ['api_crm'],
    ['api_crm', { method: 'get', path: '/a' }],
    ['mcp__crm__api_crm', { method: 'HEAD', path: '/a' }],
    ['SomethingNew'],
    ['Bash', { command: 'grep -n foo a.ts | head -5' }],
    ['Bash', { command: `cat > ${folders.plansFolderPath}/a.md <<'E'\n# $(plan)\nE` }],
    ['Write', { file_path: join(folders.dataFolderPath, 'a.csv') }],
  ])('admits %s %j', (toolName, input) => {
    expect(reason(toolName, input)).toBeUndefined()
  })

  // The texts are parts of the reason, so some entries stop early. "Post" comes without a path,
  // which leaves two spaces before "is". A method given as a list is shown as JSON and doesn't
  // count as GET. "Browser_click" with a capital isn't taken for the session's browser tool.
  it.each<[string, ToolInput, string]>([
    ['mcp__crm__delete', {}, `MCP write operations are blocked in Explore. ${SWITCH} to make changes.`],
    ['mcp__crm__api_crm', {}, 'MCP write operations are blocked'],
    ['mcp__crm__api_crm', { method: 'Post' }, `API Post  is blocked in Explore. ${SWITCH} to make changes.`],
    ['api_crm', { method: ['GET'], path: '/a' }, 'API ["GET"] /a is blocked'],
    ['mcp__session__set_session_status', {}, 'Session configuration changes are blocked in Explore.'],
    ['mcp__session__Browser_click', {}, 'Session configuration changes are blocked in Explore.'],
    ['Bash', { command: 5 }, `Bash command is missing or invalid. ${SWITCH} to run it.`],
    ['Write', {}, `File modifications are blocked in Explore. ${SWITCH} to make changes.`],
  ])('refuses %s %j', (toolName, input, text) => {
    expect(reason(toolName, input)).toContain(text)
  })

  it('says where files may go', () => {
    const { plansFolderPath: plans, dataFolderPath: data } = folders
    const text = reason('Write', { file_path: '/work/w/a.md' })
    expect(text).toMatch(
      /^Write blocked \(Explore mode\) - target not in allowed folders:\n\n {2}Target: \/work\/w\/a.md\n/,
    )
    // Both folders are listed, and each has its own line of advice further down.
    expect(text).toContain(`\n  Plans:  ${plans}\n  Data:   ${data}\n`)
    expect(text).toContain(`• For plans, write to: ${plans}\n• For data output, write to: ${data}\n• Or ask the user`)
    // A redirect in a command gets the same text as the Write tool, with its target found in the
    // command.
    expect(reason('Bash', { command: 'echo a > /work/w/a.md' })).toMatch(
      /^Write blocked .*\n\n {2}Target: \/work\/w\/a.md/,
    )
  })

  // "data/a.md" starts at the workspace and becomes /work/w/data/a.md, not a file in the data
  // folder. The ".." is folded away before the check, which leaves a file beside the plans folder.
  // In the last case the first redirect is fine and the second one decides.
  it.each<[string, ToolInput]>([
    ['Edit', { file_path: 'data/a.md' }],
    ['Write', { file_path: join(folders.plansFolderPath, '../a.md') }],
    ['Write', { file_path: join(folders.plansFolderPath, 'link/a.md') }],
    // Each tool writes to a field of its own, so none may lead outside.
    ['NotebookEdit', { file_path: join(folders.plansFolderPath, 'a'), notebook_path: '/work/w/a.ipynb' }],
    ['Bash', { command: `rm -r ~/x; echo a > ${folders.plansFolderPath}/b` }],
    ['Bash', { command: `echo a > ${folders.plansFolderPath}/b > /work/w/c` }],
  ])('keeps a write out of other places: %s %j', (toolName, input) => {
    expect(reason(toolName, input)).toBeTypeOf('string')
  })

  // Without a context the built-in rules apply, and they don't admit HEAD /a. Without folders the
  // file check has no opinion on the notebook, so the call reaches the list of blocked tools and
  // gets the general sentence.
  it('has fewer rules without a workspace', () => {
    expect(reason('api_crm', { method: 'HEAD', path: '/a' }, {})).toContain('API HEAD /a is blocked')
    expect(reason('NotebookEdit', { notebook_path: '/a' }, {})).toBe(
      `NotebookEdit is blocked in Explore. ${SWITCH} to use this tool.`,
    )
  })
})

// Neither mode looks at the tool's name or input here, so even a system file and an unknown tool
// are admitted.
it('leaves the other modes to ask and run', () => {
  expect(shouldAllowToolInMode('Write', { file_path: '/etc/hosts' }, 'ask').allowed).toBe(true)
  expect(shouldAllowToolInMode('Whatever', {}, 'allow-all').allowed).toBe(true)
})
