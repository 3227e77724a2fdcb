import { type CommandLine, sandboxCommand } from '../../../platform/agent-program/sandbox'
import { buildSandboxSettings } from '../../permissions/sandbox/settings'
import { getBashSandboxStatus } from '../../permissions/sandbox/status'
import type { SessionToolContext } from '../session-server/session-tool-context'
import { getTransformInputFolders } from './transform-inputs'

/**
 * The command in the sandbox of the agent's shell, where the system has one, since nobody is asked before a script
 * runs. It may read what a shell command may read in Explore, and write to the run's data folder only.
 */
export function confineTransform(command: CommandLine, context: SessionToolContext): CommandLine {
  const sandboxStatus = getBashSandboxStatus()
  const { status, backend: kind } = sandboxStatus
  if (status !== 'enforced' || kind === 'none') return command
  const { filesystem } = buildSandboxSettings({
    mode: 'safe',
    filePermissionMode: 'default',
    workspaceRootPath: context.workspacePath,
    sessionFolderPaths: getTransformInputFolders(context),
    sandboxStatus,
  })
  if (!filesystem) return command
  const cwd = context.workspaceDataPath
  const program = kind === 'bubblewrap' ? 'bwrap' : 'sandbox-exec'
  return sandboxCommand({ ...command, cwd }, { filesystem: { ...filesystem, allowWrite: [cwd] } }, { kind, program })
}
