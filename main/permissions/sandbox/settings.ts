import { join, resolve } from 'node:path'
import {
  type FilePermissionMode,
  isNativeFullAccess,
  type PermissionMode,
} from '../../../common/config/permission-modes'
import type { BashSandboxStatus, ManagedSandboxPolicyInfo } from '../../../common/config/permissions'
import { uniqueStrings } from '../../../common/unique-strings'
import { TEMPORARY_PLACES } from '../../../platform/agent-program/room'
import type { ManagedSettings, Room, SandboxSettings } from '../../../platform/agent-sdk/types'
import { host } from '../../../platform/commands/host'
import { getApplicationFolders, getUserCredentialPlaces } from '../fence/closed-places'
import type { SessionFolders } from '../fence/fence-types'
import {
  getEffectiveWriteRoots,
  isPathWithinCanonicalFence,
  isPathWithinFence,
  withoutPlantedLinks,
} from '../fence/paths'
import { getBashSandboxStatus } from './status'

export interface SandboxSettingsContext
  extends Pick<SessionFolders, 'workspaceRootPath' | 'workingDirectory' | 'trustedDirectories'> {
  mode: PermissionMode
  filePermissionMode: FilePermissionMode
  /** The turn's folders inside the application's own tree. */
  sessionFolderPaths: readonly (string | undefined)[]
  /** The files that the user gave this turn. */
  readOnlyPaths?: readonly (string | undefined)[]
  sandboxStatus?: BashSandboxStatus
  /** Belongs to the turn. Without one the commands have the machine's. */
  temporaryFolder?: string
  /** Where programs and materials lie that the commands need. */
  neededFolders?: readonly (string | undefined)[]
}

/** What a turn's shell commands may write and not read. */
export function buildSandboxSettings(context: SandboxSettingsContext): SandboxSettings {
  const { mode, filePermissionMode } = context
  if (isNativeFullAccess(mode, filePermissionMode)) {
    return {
      enabled: false,
      failIfUnavailable: false,
      allowUnsandboxedCommands: true,
      autoAllowBashIfSandboxed: false,
    }
  }
  const sandboxStatus = context.sandboxStatus ?? getBashSandboxStatus()
  const sessionFolders = withoutPlantedLinks(context.sessionFolderPaths)
  const readOnlyPaths = present(context.readOnlyPaths)
  // The folders that commands may write unasked: without them here such a command would fail without a word to the user.
  const writeRoots = getEffectiveWriteRoots(
    context.workspaceRootPath,
    context.workingDirectory,
    context.trustedDirectories,
    sessionFolders,
  )
  const everything = filePermissionMode === 'full-access' && host.platform !== 'win32' ? ['/'] : []
  const filesystem = {
    allowWrite: [...everything, ...writeRoots].map(path => resolve(path)),
    denyWrite: [...protectedWritePaths(), ...readOnlyPaths],
    denyRead: protectedReadPaths(filePermissionMode),
    allowRead: [...sessionFolders, ...readOnlyPaths].map(path => resolve(path)),
  }
  return {
    enabled: true,
    failIfUnavailable: false,
    allowUnsandboxedCommands: false,
    autoAllowBashIfSandboxed: mode === 'allow-all' && sandboxStatus.status === 'enforced',
    filesystem,
    ...(filePermissionMode === 'default' && { room: describeRoom(context, sandboxStatus, filesystem) }),
  }
}

/** Only bubblewrap can put other folders in the place of the machine's. */
function describeRoom(
  { temporaryFolder, neededFolders }: SandboxSettingsContext,
  { backend }: BashSandboxStatus,
  filesystem: NonNullable<SandboxSettings['filesystem']>,
): Room | undefined {
  if (!temporaryFolder) return undefined
  if (backend !== 'bubblewrap') return { folder: temporaryFolder, keeps: ['/'] }
  const places = [host.homeDir(), ...present(neededFolders), ...Object.values(filesystem).flat()]
  const isKept = (path: string) => TEMPORARY_PLACES.some(place => isPathWithinCanonicalFence(place, path))
  const kept = uniqueStrings(places).filter(isKept)
  return { folder: temporaryFolder, keeps: kept.filter(path => !kept.some(other => isBelow(path, other))) }
}

const isBelow = (path: string, folder: string): boolean => path !== folder && isPathWithinFence(folder, path)

const protectedReadPaths = (filePermissionMode: FilePermissionMode): string[] => [
  ...(filePermissionMode === 'default' ? getUserCredentialPlaces() : []),
  ...getApplicationFolders(),
]

const PROTECTED_RUNTIME_FOLDERS = [
  'file-resource-index',
  'file-resource-executions',
  'derived-file-index',
  'derived-files',
  'execution-envs',
]

/** Not the runtime home itself: the session's folders inside it must stay writable. */
function protectedWritePaths(): string[] {
  const { KORVANE_RUNTIME_HOME, KORVANE_EXECUTION_ENVS_HOME, KORVANE_SECURITY_HOME, KORVANE_SDK_HOME } = process.env
  const runtimeHome = KORVANE_RUNTIME_HOME?.trim()
  return [
    ...(runtimeHome ? PROTECTED_RUNTIME_FOLDERS.map(name => join(runtimeHome, name)) : []),
    ...present([KORVANE_EXECUTION_ENVS_HOME, KORVANE_SECURITY_HOME, KORVANE_SDK_HOME]),
  ]
}

const present = (paths: readonly (string | undefined)[] = []): string[] =>
  paths.flatMap(path => (path?.trim() ? [path] : []))

/** The domains that the organisation allows, or none when it has locked nothing. */
export const parseManagedSandboxDomains = (value = process.env.KORVANE_MANAGED_SANDBOX_DOMAINS): string[] =>
  uniqueStrings(value?.split(','))

export function getManagedSandboxPolicyInfo(allowedDomains = parseManagedSandboxDomains()): ManagedSandboxPolicyInfo {
  const locked = allowedDomains.length > 0
  const reason = locked
    ? '企业托管策略已锁定 Bash sandbox 网络域名清单。'
    : '未配置企业托管网络域名锁定。Bash 网络访问仍由普通 sandbox/权限规则控制。'
  return { locked, allowedDomains, reason }
}

export function buildManagedSandboxSettings(
  allowedDomains = parseManagedSandboxDomains(),
): ManagedSettings | undefined {
  if (allowedDomains.length === 0) return undefined
  return { sandbox: { enabled: true, network: { allowedDomains, allowManagedDomainsOnly: true } } }
}
