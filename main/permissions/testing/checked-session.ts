/*
 * Builds a throwaway home, workspace and session on disk and points the process at them, so that a
 * test can put tool calls to the pre-tool-use checks. Opening changes state that the whole process
 * shares: environment variables, members of `host`, the structured state store, the desktop shell
 * and the permissions cache. Each `check` sets the session's mode and then asks for a judgement;
 * `close` puts the environment and `host` back and removes the folder. Close one session before
 * opening the next, or their settings overwrite each other.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { PermissionMode } from '../../../common/config/permission-modes'
import { host } from '../../../platform/commands/host'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { permissionsConfigCache } from '../../config/permission-rules/permissions-config-cache'
import { installStructuredStateStore } from '../../config/structured-state/testing'
import type { ToolInput } from '../checks/check-types'
import { type PreToolUseContext, runPreToolUseChecks } from '../checks/pre-tool-use-checks'
import { cleanupModeState, setPermissionMode } from '../modes/mode-manager'
import { PermissionManager } from '../modes/permission-manager'

/** Everything of a call that a test may set; the rest belongs to the session. */
export type CallSettings = Partial<PreToolUseContext> & { mode?: PermissionMode }

/** A home folder, a workspace and a session, whose tool calls are judged and never run. */
export function openCheckedSession() {
  // The temp folder may itself be a symbolic link, as on macOS. Resolving it here gives the paths
  // below their real form, so that they match paths resolved elsewhere.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-checks-')))
  const home = join(folder, 'home')
  const userData = join(folder, 'user-data')
  // `w` and `s1` repeat the workspace and session ids given further down, so change them together.
  const run = join(userData, 'runtime/work/w/s1/conversation')
  const workspace = join(home, 'work/project')
  for (const file of ['src/a.ts', '.env.local', '.ai/views.json', 'build/a.js']) writeFile(join(workspace, file))
  for (const name of ['plans', 'data', 'outputs']) mkdirSync(join(run, name), { recursive: true })
  writeFile(join(home, '.ssh/id_rsa'))
  writeFile(join(userData, 'security/auth/profile.json'))

  const environment = {
    KORVANE_RUNTIME_HOME: join(userData, 'runtime'),
    KORVANE_SECURITY_HOME: join(userData, 'security'),
    KORVANE_SDK_HOME: join(userData, 'sdk'),
  }
  // The environment is copied, since a mere reference to `process.env` would show the values set
  // on the next line. Nothing here changes `platform`; it is kept so that a test may replace it
  // and `close` still puts it back.
  const before = { environment: { ...process.env }, homeDir: host.homeDir, platform: host.platform }
  Object.assign(process.env, environment)
  host.homeDir = () => home
  const { database } = installStructuredStateStore(workspace)
  installDesktopShell(createInMemoryShell({ userData, appPath: process.cwd() }))
  permissionsConfigCache.clear()

  const sessionId = 's1'
  const session = {
    folder,
    home,
    workspace,
    userData,
    securityHome: environment.KORVANE_SECURITY_HOME,
    plans: join(run, 'plans'),
    outputs: join(run, 'outputs'),
    permissionManager: new PermissionManager({ workspaceId: 'w', sessionId, workspaceRootPath: workspace }),
    // `settings` is spread last and so overrides the defaults. `mode` is taken out because it goes
    // to two places, the mode manager and `permissionMode`; passing `permissionMode` instead would
    // change the second alone.
    check(toolName: string, input: ToolInput, { mode = 'allow-all', ...settings }: CallSettings = {}) {
      setPermissionMode(sessionId, mode)
      return runPreToolUseChecks({
        toolName,
        input,
        sessionId,
        permissionMode: mode,
        filePermissionMode: 'default',
        workspaceRootPath: workspace,
        workingDirectory: workspace,
        toolCwd: workspace,
        plansFolderPath: join(run, 'plans'),
        dataFolderPath: join(run, 'data'),
        outputsFolderPath: join(run, 'outputs'),
        activeSourceSlugs: ['crm'],
        allSourceSlugs: ['crm', 'wiki'],
        hasSourceActivation: true,
        permissionManager: session.permissionManager,
        sandboxStatus: { status: 'enforced', backend: 'bubblewrap', platform: 'linux', reason: '' },
        ...settings,
      })
    },
    close() {
      for (const name of Object.keys(environment)) {
        const value = before.environment[name]
        // Assigning `undefined` to a member of `process.env` would store the text "undefined", so
        // a variable that was unset has to be deleted.
        if (value === undefined) delete process.env[name]
        else process.env[name] = value
      }
      host.homeDir = before.homeDir
      host.platform = before.platform
      cleanupModeState(sessionId)
      database.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
  return session
}

function writeFile(path: string): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, '')
}
