import { spawnSync } from 'node:child_process'
import type { FilePermissionMode } from '../../../common/config/permission-modes'
import type { BashSandboxStatus } from '../../../common/config/permissions'
import { type CommandLine, sandboxCommand } from '../../../platform/agent-program/sandbox'
import { host } from '../../../platform/commands/host'

const PROBE_TIMEOUT_MS = 5_000

let known: BashSandboxStatus | undefined

/** Probed once per process; a sandbox that is installed later is seen after a restart. */
export function getBashSandboxStatus(): BashSandboxStatus {
  known ??= probeBashSandbox()
  return known
}

/** A turn keeps the limits that it began with. After a start with full access, nothing confines it when that is taken back. */
export function statusForTurn(system: BashSandboxStatus, accessAtStart: FilePermissionMode): BashSandboxStatus {
  if (system.status !== 'enforced' || accessAtStart !== 'full-access') return system
  const reason = '本轮任务以完全访问开始，Bash 沙盒要到下一轮才会生效，在此之前的改动需要审批。'
  return { ...system, status: 'degraded', backend: 'none', reason }
}

export function probeBashSandbox(): BashSandboxStatus {
  const { platform } = host
  switch (platform) {
    case 'darwin':
      return existsOnPath('sandbox-exec') &&
        commandSucceeds('sandbox-exec', ['-p', '(version 1) (allow default)', '/usr/bin/true'])
        ? {
            status: 'enforced',
            backend: 'seatbelt',
            platform,
            reason: 'macOS Seatbelt sandbox 可用，Bash 命令会尝试在系统沙盒内执行。',
          }
        : {
            status: 'degraded',
            backend: 'none',
            platform,
            reason: 'macOS sandbox-exec 不可用，Bash Execute 将降级为高危动作审批。',
          }
    case 'linux':
      return existsOnPath('bwrap') && bubblewrapStarts()
        ? {
            status: 'enforced',
            backend: 'bubblewrap',
            platform,
            reason: 'Linux bubblewrap 可用，Bash 命令会尝试在系统沙盒内执行。',
          }
        : {
            status: 'degraded',
            backend: 'none',
            platform,
            reason: 'Linux bubblewrap 不可用，Bash Execute 将降级为高危动作审批。',
          }
    case 'win32':
      return {
        status: 'unavailable',
        backend: 'none',
        platform,
        reason: 'Windows 当前没有 SDK 系统级 Bash 沙盒，依赖权限审批保护。',
      }
    default:
      return {
        status: 'unavailable',
        backend: 'none',
        platform,
        reason: '当前平台不支持 SDK 系统级 Bash 沙盒，依赖权限审批保护。',
      }
  }
}

/**
 * In many containers the program is there and may not create what it needs. So it gets the very arguments that the
 * agent program will give it, a hidden folder included.
 */
function bubblewrapStarts(): boolean {
  const nothing: CommandLine = { command: '/bin/sh', args: ['-c', ':'] }
  const filesystem = { allowWrite: ['/'], denyWrite: [], denyRead: ['/mnt'], allowRead: [] }
  const { command, args } = sandboxCommand(nothing, { filesystem }, { kind: 'bubblewrap', program: 'bwrap' })
  return commandSucceeds(command, args)
}

const existsOnPath = (program: string): boolean =>
  commandSucceeds(host.platform === 'win32' ? 'where' : 'which', [program])

const commandSucceeds = (command: string, args: string[]): boolean =>
  spawnSync(command, args, { stdio: 'ignore', timeout: PROBE_TIMEOUT_MS, windowsHide: true }).status === 0
