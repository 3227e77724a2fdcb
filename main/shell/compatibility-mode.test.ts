/*
 * Checks how a start picks its compatibility mode and how a crash of the GPU process leads to a
 * new start without GPU. Each simulated start gets a new in-memory shell, while the data folder
 * stays the same, so the marker file carries the crash from one start to the next.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, describe, expect, it } from 'vitest'
import { createInMemoryShell, type InMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { enableCompatibilityMode, type MachineFacts, resolveCompatibilityMode } from './compatibility-mode'
import { registerGpuProcessRecovery, setActiveGpuFallbackReason } from './gpu-fallback'

// One folder for all tests, since the storage layout is computed once per process.
const userData = mkdtempSync(join(tmpdir(), 'korvane-compat-'))
const markerFile = join(userData, 'runtime', 'state', 'gpu-fallback.json')
afterAll(() => rmSync(userData, { recursive: true }))

let shell: InMemoryShell
const startOn = (platform: NodeJS.Platform) => {
  shell = createInMemoryShell({ userData, platform })
  installDesktopShell(shell)
}
/**
 * Neutral facts, so that the environment and arguments of the test run itself can't switch a mode
 * on. A test overrides just what it is about.
 */
const resolve = (facts: Partial<MachineFacts> = {}) =>
  resolveCompatibilityMode({ release: '10.0.1', productName: undefined, env: {}, argv: ['node'], ...facts })

beforeEach(() => {
  startOn('linux')
  // This reason lives in the module and not in the shell, so a new shell alone would not clear it.
  setActiveGpuFallbackReason(undefined)
  rmSync(markerFile, { force: true })
})

const crash = { type: 'GPU', reason: 'crashed', exitCode: 139 }

describe('compatibility mode', () => {
  // The last column joins the reason with what is switched off. `'YES '` counts as on despite its
  // case and the space, giving "env-KORVANE_DISABLE_GPU gpu", while `'0'` gives no mode. Release
  // 6.1 matters on Windows alone.
  it.each<[string, NodeJS.Platform, Partial<MachineFacts>, string | undefined]>([
    ['nothing special', 'win32', {}, undefined],
    [
      'force wins',
      'win32',
      { env: { KORVANE_FORCE_COMPAT_MODE: '1', KORVANE_DISABLE_GPU: '1' } },
      'env-KORVANE_FORCE_COMPAT_MODE gpu sandbox',
    ],
    ['sandbox flag', 'linux', { env: { KORVANE_DISABLE_SANDBOX: 'on' } }, 'env-KORVANE_DISABLE_SANDBOX sandbox'],
    ['GPU flag', 'linux', { env: { KORVANE_DISABLE_GPU: 'YES ' } }, 'env-KORVANE_DISABLE_GPU gpu'],
    ['flag off', 'linux', { env: { KORVANE_DISABLE_GPU: '0' } }, undefined],
    ['both arguments', 'linux', { argv: ['--disable-gpu', '--no-sandbox'] }, 'argv-disable-gpu gpu sandbox'],
    ['sandbox argument', 'linux', { argv: ['--no-sandbox'] }, 'argv-no-sandbox sandbox'],
    ['Windows 7', 'win32', { release: '6.1.7601' }, 'legacy-windows-6.1.7601 gpu sandbox'],
    ['old kernel elsewhere', 'linux', { release: '6.1.0' }, undefined],
    [
      'Windows Server',
      'win32',
      { productName: 'Windows Server 2022' },
      'windows-server-Windows Server 2022 gpu sandbox',
    ],
    ['remote desktop', 'win32', { env: { SESSIONNAME: 'RDP-Tcp#3' } }, 'rdp-session-RDP-TCP#3 gpu'],
  ])('%s', (_, platform, facts, expected) => {
    startOn(platform)
    const mode = resolve(facts)
    const text =
      mode && [mode.reason, mode.disableGpu && 'gpu', mode.disableSandbox && 'sandbox'].filter(Boolean).join(' ')
    expect(text).toBe(expected)
  })

  it('notes a GPU crash, saves the sessions, starts again once and stays without GPU', async () => {
    const steps: string[] = []
    registerGpuProcessRecovery(async () => void steps.push('flushed'))
    shell.app.onQuit(() => steps.push('quit'))
    // Neither another kind of process nor a killed GPU process may cause a new start.
    shell.app.fireProcessGone({ ...crash, type: 'Utility' })
    shell.app.fireProcessGone({ ...crash, reason: 'killed' })
    expect(shell.app.relaunches).toEqual([])

    shell.app.fireProcessGone(crash)
    // The second crash comes while the sessions are still being saved and must not add a second
    // relaunch.
    shell.app.fireProcessGone(crash)
    expect(await shell.app.ended).toBe(0)
    expect(steps).toEqual(['flushed', 'quit'])
    expect(shell.app.relaunches).toHaveLength(1)
    const [args = []] = shell.app.relaunches
    // The original arguments come first, followed by the ten that were added.
    expect(args.slice(0, -10)).toEqual(process.argv.slice(1))
    expect(args).toEqual(expect.arrayContaining(['--disable-gpu', '--ozone-platform=x11', '--use-gl=swiftshader']))
    expect(JSON.parse(readFileSync(markerFile, 'utf8'))).toMatchObject({ reason: 'crashed', exitCode: 139 })

    startOn('linux')
    const mode = resolve()
    expect(mode).toEqual({ reason: 'persisted-crashed', disableGpu: true, disableSandbox: false })
    if (mode) enableCompatibilityMode(mode)
    expect(shell.app.switches.get('use-gl')).toBe('swiftshader')
    // This start already runs without GPU, so another crash must not relaunch it; otherwise the
    // program could restart forever.
    registerGpuProcessRecovery()
    shell.app.fireProcessGone(crash)
    expect(shell.app.relaunches).toEqual([])
    expect(shell.app.exitCode).toBeUndefined()

    // A marker with this early time and no exit code no longer counts, and the GPU is used again.
    writeFileSync(markerFile, '{"reason":"crashed","detectedAt":5}')
    startOn('linux')
    expect(resolve()).toBeUndefined()
  })

  it('starts again even when the sessions cannot be saved', async () => {
    // A failed save must not leave the user with a program that neither works nor restarts.
    registerGpuProcessRecovery(() => Promise.reject(new Error('disk full')))
    shell.app.fireProcessGone(crash)
    expect(await shell.app.ended).toBe(0)
  })
})
