import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { sandboxCommand } from '../../../platform/agent-program/sandbox'
import { cloudDataFolder } from '../../../platform/cloud/settings-file'
import { host } from '../../../platform/commands/host'
import { resolveAgentShellRuntime } from './agent-shell-runtime'
import {
  buildManagedSandboxSettings,
  buildSandboxSettings,
  getManagedSandboxPolicyInfo,
  type SandboxSettingsContext,
} from './settings'
import { getBashSandboxStatus, probeBashSandbox } from './status'

const { homeDir, platform } = host
let folder: string
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-sandbox-')))
})
afterEach(() => {
  Object.assign(host, { homeDir, platform })
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

/** A program that a probe finds before the real one. */
function placeProgram(name: string, script: string): void {
  const file = join(folder, name)
  writeFileSync(file, `#!/bin/sh\n${script}\n`)
  chmodSync(file, 0o755)
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
}

const hasBubblewrap = platform === 'linux' && probeBashSandbox().status === 'enforced'

describe('the state of the sandbox', () => {
  it.each([
    ['linux', 'bwrap', 'exit 0', 'enforced', 'bubblewrap'],
    ['linux', 'bwrap', 'exit 1', 'degraded', 'none'],
    ['darwin', 'sandbox-exec', 'exit 0', 'enforced', 'seatbelt'],
    ['darwin', 'sandbox-exec', 'exit 1', 'degraded', 'none'],
  ] as const)('on %s with a %s that ends with "%s"', (system, program, script, status, backend) => {
    host.platform = system
    placeProgram(program, script)
    expect(probeBashSandbox()).toMatchObject({ status, backend, platform: system })
  })

  it('is asked for once', () => {
    host.platform = 'win32'
    const status = getBashSandboxStatus()
    expect(status).toMatchObject({ status: 'unavailable', backend: 'none' })
    host.platform = 'freebsd'
    expect(getBashSandboxStatus()).toBe(status)
  })
})

describe('the settings of a turn', () => {
  const enforced = { status: 'enforced', backend: 'bubblewrap', platform: 'linux', reason: '' } as const
  const build = (changes: Partial<SandboxSettingsContext>) =>
    buildSandboxSettings({
      mode: 'allow-all',
      filePermissionMode: 'default',
      workspaceRootPath: join(folder, 'workspace'),
      sessionFolderPaths: [],
      sandboxStatus: enforced,
      ...changes,
    })

  it('leave the sandbox only in Execute with full access', () => {
    expect(build({ filePermissionMode: 'full-access' })).toEqual({
      enabled: false,
      failIfUnavailable: false,
      allowUnsandboxedCommands: true,
      autoAllowBashIfSandboxed: false,
    })
    expect(build({}).autoAllowBashIfSandboxed).toBe(true)
    expect(build({ mode: 'ask' })).toMatchObject({ enabled: true, autoAllowBashIfSandboxed: false })
    expect(build({ sandboxStatus: { ...enforced, status: 'degraded' } }).autoAllowBashIfSandboxed).toBe(false)
    const fullAccess = build({ mode: 'ask', filePermissionMode: 'full-access' }).filesystem
    expect(fullAccess?.allowWrite[0]).toBe('/')
    expect(fullAccess?.denyRead).toEqual([cloudDataFolder()])
  })

  it.runIf(hasBubblewrap)('let a command write where the fences let it, and hide what they hide', () => {
    const runtime = join(folder, 'runtime')
    const data = join(runtime, 's1/data')
    for (const path of ['workspace', 'elsewhere', 'shared', 'home/.ssh', 'runtime/s1/data', 'runtime/derived-files']) {
      mkdirSync(join(folder, path), { recursive: true })
    }
    for (const path of ['home/.ssh/id_rsa', 'runtime/s1/data/input.csv']) writeFileSync(join(folder, path), 'kept')
    host.homeDir = () => join(folder, 'home')
    vi.stubEnv('KORVANE_RUNTIME_HOME', runtime)
    const { filesystem } = build({
      trustedDirectories: [{ path: join(folder, 'shared'), access: 'read-write' }],
      sessionFolderPaths: [data],
      readOnlyPaths: [join(data, 'input.csv')],
    })
    if (!filesystem) throw new Error('The sandbox has no limits')
    const run = (script: string) => {
      const { command, args } = sandboxCommand(
        { command: '/bin/sh', args: ['-c', script], cwd: folder },
        { filesystem },
        { kind: 'bubblewrap', program: 'bwrap' },
      )
      return execFileSync(command, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
    }

    run(
      'for place in workspace shared elsewhere runtime/s1/data runtime/derived-files; do touch $place/new; done; true',
    )
    const places = ['workspace', 'shared', 'elsewhere', 'runtime/s1/data', 'runtime/derived-files']
    expect(places.filter(place => existsSync(join(folder, place, 'new')))).toEqual([
      'workspace',
      'shared',
      'runtime/s1/data',
    ])
    expect(run('cat runtime/s1/data/input.csv')).toBe('kept')
    expect(() => run('cat home/.ssh/id_rsa')).toThrow()
    expect(() => run('echo changed > runtime/s1/data/input.csv')).toThrow()
  })

  it('open nothing to which a link leads that a command has made', () => {
    const [home, run, workspace] = ['home', 'runtime/s1', 'workspace'].map(path => {
      mkdirSync(join(folder, path), { recursive: true })
      return join(folder, path)
    }) as [string, string, string]
    vi.stubEnv('KORVANE_RUNTIME_HOME', join(folder, 'runtime'))
    const links = [join(run, 'uploads'), join(workspace, 'site')]
    for (const link of links) symlinkSync(home, link)
    const [uploads, workingDirectory] = links
    const { filesystem } = build({ workingDirectory, sessionFolderPaths: [run, uploads] })
    expect(filesystem).toMatchObject({ allowWrite: [workspace, run], allowRead: [run] })
    expect(build({ sessionFolderPaths: [uploads] }).filesystem).toMatchObject({
      allowWrite: [workspace],
      allowRead: [],
    })
  })

  it('lock the network to the domains of the organisation', () => {
    expect(buildManagedSandboxSettings()).toBeUndefined()
    vi.stubEnv('KORVANE_MANAGED_SANDBOX_DOMAINS', ' b.example, a.example,,b.example ')
    const allowedDomains = ['b.example', 'a.example']
    expect(buildManagedSandboxSettings()?.sandbox.network).toEqual({ allowedDomains, allowManagedDomainsOnly: true })
    expect(getManagedSandboxPolicyInfo()).toMatchObject({ locked: true, allowedDomains })
    vi.stubEnv('KORVANE_MANAGED_SANDBOX_DOMAINS', ' , ')
    expect(getManagedSandboxPolicyInfo().locked).toBe(false)
  })
})

describe("the agent's shell", () => {
  const place = (path: string) => {
    const file = join(folder, path)
    mkdirSync(join(file, '..'), { recursive: true })
    writeFileSync(file, '')
    return file
  }

  it('comes from the resources, its tools too, each from the first place that has them', () => {
    place('one/git/win32-x64/mingw64/bin/git.exe')
    const shell = place('two/git/win32-x64/usr/bin/bash.exe')
    const resourcesRoots = ['', join(folder, 'one'), join(folder, 'two')]
    expect(resolveAgentShellRuntime({ platform: 'win32', arch: 'ia32', resourcesRoots })).toMatchObject({
      status: 'ok',
      source: 'bundled',
      executablePath: shell,
      toolchainBinPaths: [join(folder, 'one/git/win32-x64/mingw64/bin')],
    })
  })

  it('is else the one of the system', () => {
    const gitBash = place('Git/bin/bash.exe')
    const environment = { CLAUDE_CODE_GIT_BASH_PATH: ` ${gitBash} ` }
    const persistedWindowsPath = place('saved.exe')
    const options = { platform: 'win32', environment, persistedWindowsPath } as const
    expect(resolveAgentShellRuntime(options)).toMatchObject({ source: 'configured', executablePath: gitBash })
    expect(resolveAgentShellRuntime({ ...options, environment: {} }).executablePath).toBe(persistedWindowsPath)
    expect(resolveAgentShellRuntime({ platform: 'win32', environment: {} })).toMatchObject({ status: 'missing' })

    const systemShellPaths = ['/no/bash', gitBash]
    expect(resolveAgentShellRuntime({ platform: 'darwin', systemShellPaths })).toMatchObject({
      source: 'system',
      reason: `使用固定系统 Bash：${gitBash}`,
    })
    expect(resolveAgentShellRuntime({ platform: 'freebsd', systemShellPaths }).status).toBe('missing')
  })
})
