/*
 * Finds the Bash in which the agent's commands run, along with the folders of a bundled Git, and
 * turns the result into a status for the settings page. A shell that came with the application
 * wins over one on the machine, and the first path that exists is taken. Existence is all that is
 * tested: no shell is started. Platform, architecture, environment and search paths can be passed
 * in, so the search can be made for another system than the current one.
 */
import { existsSync } from 'node:fs'
import { join, win32 } from 'node:path'
import type { GitBashHealth, SandboxRuntimeStatus } from '../../../common/config/permissions'
import { host } from '../../../platform/commands/host'
import type { AgentShell } from '../../config/agent-program/program-settings'
import { getManagedSandboxPolicyInfo } from './settings'
import { getBashSandboxStatus } from './status'

/** The Bash that runs the agent's commands, and the tools that go first on its PATH. */
export interface AgentShellRuntime extends AgentShell {
  platform: NodeJS.Platform
  /**
   * Null exactly when `status` is 'missing', so callers must check one of the two before they
   * start anything.
   */
  executablePath: string | null
  /** Filled even when the shell is missing. */
  toolchainBinPaths: string[]
  /**
   * On Windows, 'configured' also covers a Git Bash found in one of its usual folders. 'system'
   * occurs on macOS and Linux only.
   */
  source: 'bundled' | 'configured' | 'system' | 'missing'
  /** A sentence for the user. */
  reason: string
}

export interface AgentShellRuntimeOptions {
  platform?: NodeJS.Platform
  arch?: string
  environment?: NodeJS.ProcessEnv
  /** Folders in which the application may have brought a shell and Git along. */
  resourcesRoots?: readonly string[]
  /** A Git Bash that the user chose earlier. */
  persistedWindowsPath?: string
  systemShellPaths?: readonly string[]
}

/** Looks anew at every call, so that a Git for Windows that was just installed is found. */
export function resolveAgentShellRuntime({
  platform = host.platform,
  arch = process.arch,
  environment = process.env,
  resourcesRoots = [],
  persistedWindowsPath,
  systemShellPaths = ['/bin/bash', '/usr/bin/bash'],
}: AgentShellRuntimeOptions = {}): AgentShellRuntime {
  // `join` with a blank root would give a relative path such as `git/linux-x64`, which would be
  // looked up in whatever folder the process runs in.
  const roots = resourcesRoots.filter(root => root.trim() !== '')
  // Worked out before the shell, since both outcomes below carry it: bundled Git tools can be
  // there without a usable Bash.
  const toolchainBinPaths = getBundledToolchainBinPaths(platform, arch, roots)
  const found = (executablePath: string, source: AgentShellRuntime['source'], reason: string): AgentShellRuntime => ({
    status: 'ok',
    platform,
    executablePath,
    toolchainBinPaths,
    source,
    reason,
  })
  const missing = (reason: string): AgentShellRuntime => ({
    status: 'missing',
    platform,
    executablePath: null,
    toolchainBinPaths,
    source: 'missing',
    reason,
  })

  // The order of the roots comes first: any shell in the first root wins over those in the second.
  // Within a root outside Windows, the `shell` folder is tried before the `git` folder.
  const bundled = getBundledShellCandidates(platform, arch, roots).find(path => existsSync(path))
  if (bundled) return found(bundled, 'bundled', '应用内置 Bash 可用，Agent 命令不依赖用户本地 Shell 配置。')

  if (platform === 'win32') {
    // In order of precedence: the environment variable, the user's earlier choice, then the usual
    // install folders.
    const candidates = [
      environment.CLAUDE_CODE_GIT_BASH_PATH,
      persistedWindowsPath,
      ...getCommonGitBashPaths(environment),
    ]
    // A path that is unset, blank or no longer there is passed over, so an outdated choice does
    // not hide an installed Git Bash. The trimmed path is the one returned.
    const configured = candidates.map(path => path?.trim()).find(path => path && existsSync(path))
    return configured
      ? found(configured, 'configured', '系统 Git Bash 可用，Bash 命令会通过配置的 bash.exe 执行。')
      : missing('未检测到应用内置或系统 Git Bash。Windows Bash/PowerShell 命令可能无法执行。')
  }

  // On other platforms the system paths are not tried, even if a Bash is there; only a bundled one
  // can be found.
  const hasSystemShell = platform === 'darwin' || platform === 'linux'
  const system = hasSystemShell ? systemShellPaths.find(path => existsSync(path)) : undefined
  return system ? found(system, 'system', `使用固定系统 Bash：${system}`) : missing('未检测到可用的 Bash 运行时。')
}

function getRuntimeTarget(platform: NodeJS.Platform, arch: string): string {
  // Names the folder of a bundled build. Unknown values fall back to Linux and x64: `freebsd` with
  // `arm64` gives "linux-arm64", `win32` with `ia32` gives "win32-x64".
  const platformName = platform === 'win32' || platform === 'darwin' ? platform : 'linux'
  return `${platformName}-${arch === 'arm64' ? 'arm64' : 'x64'}`
}

function getBundledShellCandidates(platform: NodeJS.Platform, arch: string, roots: readonly string[]): string[] {
  const target = getRuntimeTarget(platform, arch)
  return roots.flatMap(root =>
    platform === 'win32'
      ? [join(root, 'git', target, 'usr/bin/bash.exe')]
      : [join(root, 'shell', target, 'bin/bash'), join(root, 'git', target, 'bin/bash')],
  )
}

function getBundledToolchainBinPaths(platform: NodeJS.Platform, arch: string, roots: readonly string[]): string[] {
  const target = getRuntimeTarget(platform, arch)
  const [program, folders] =
    platform === 'win32' ? ['mingw64/bin/git.exe', ['mingw64/bin', 'usr/bin']] : ['bin/git', ['bin']]
  // A root counts only if it holds the Git program itself, not just the folder. All returned paths
  // come from this one root, so tools of two bundles do not mix.
  const base = roots.map(root => join(root, 'git', target)).find(folder => existsSync(join(folder, program)))
  // The order is kept for the PATH: on Windows `mingw64/bin` comes before `usr/bin`, so its
  // programs win where both have one of the same name.
  return base ? folders.map(folder => join(base, folder)).filter(folder => existsSync(folder)) : []
}

/**
 * `win32.join` writes backslashes on any host, so the candidates look the same when Windows is
 * only passed in as the platform.
 */
const getCommonGitBashPaths = ({ LOCALAPPDATA = '', PROGRAMFILES = '' }: NodeJS.ProcessEnv): string[] => [
  'C:\\Program Files\\Git\\bin\\bash.exe',
  'C:\\Program Files (x86)\\Git\\bin\\bash.exe',
  win32.join(LOCALAPPDATA, 'Programs\\Git\\bin\\bash.exe'),
  win32.join(PROGRAMFILES, 'Git\\bin\\bash.exe'),
]

function getGitBashHealth(persistedWindowsPath?: string, resourcesRoots?: readonly string[]): GitBashHealth {
  // Takes the real host, unlike the resolver, which accepts another platform as an option.
  const { platform } = host
  if (platform !== 'win32') {
    return { status: 'not-required', platform, path: null, reason: '当前平台不需要 Git Bash 执行通道。' }
  }
  const { status, executablePath, reason } = resolveAgentShellRuntime({ persistedWindowsPath, resourcesRoots })
  // A bundled Bash counts as well, so the status can be 'ok' on a machine without Git for Windows.
  if (status === 'ok') return { status, platform, path: executablePath, reason }
  // The resolver's reason is replaced by one that also tells the user to set up Git Bash, since
  // this text is shown in the settings.
  return {
    status,
    platform,
    path: null,
    reason: '未检测到 Git Bash。Windows Bash/PowerShell 命令可能无法执行，请先完成 Git Bash 配置。',
  }
}

/** For the workspace settings. */
export const getSandboxRuntimeStatus = (
  persistedGitBashPath?: string,
  resourcesRoots?: readonly string[],
): SandboxRuntimeStatus => ({
  bashSandbox: getBashSandboxStatus(),
  gitBash: getGitBashHealth(persistedGitBashPath, resourcesRoots),
  managedSandbox: getManagedSandboxPolicyInfo(),
})
