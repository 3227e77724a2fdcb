import { type CommandLine, sandboxCommand } from '../../../platform/agent-program/sandbox'
import { buildSandboxSettings } from '../../permissions/sandbox/settings'
import { getBashSandboxStatus } from '../../permissions/sandbox/status'
import type { SessionToolContext } from '../session-server/session-tool-context'
import { getTransformInputFolders } from './transform-inputs'

/**
 * The command in the sandbox of the agent's shell, where the system has one, since nobody is asked before a script
 * runs. It has no network, sees of the partner's folder only its input folders, and writes to the run's data folder
 * only.
 */
export function confineTransform(
  command: CommandLine,
  context: SessionToolContext,
  temporaryFolder: string,
): CommandLine {
  const sandboxStatus = getBashSandboxStatus()
  const { status, backend: kind } = sandboxStatus
  if (status !== 'enforced' || kind === 'none') return command
  const { filesystem, room } = buildSandboxSettings({
    mode: 'safe',
    filePermissionMode: 'default',
    workspaceRootPath: context.workspacePath,
    sessionFolderPaths: [...getTransformInputFolders(context), ...context.skillFolders],
    // The interpreter lies there, and a partner's folder may lie around it.
    readOnlyPaths: [context.runtimeEnv.KORVANE_EXECUTION_ENVS_HOME],
    sandboxStatus,
    temporaryFolder,
    neededFolders: [command.command],
  })
  if (!filesystem) return command
  const cwd = context.workspaceDataPath
  const program = kind === 'bubblewrap' ? 'bwrap' : 'sandbox-exec'
  const denyRead = [...filesystem.denyRead, context.workspacePath]
  return sandboxCommand(
    { ...command, cwd },
    { filesystem: { ...filesystem, allowWrite: [cwd], denyRead }, room, network: 'closed' },
    { kind, program },
  )
}
