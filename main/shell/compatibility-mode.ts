/*
 * Decides at start whether this machine must do without GPU drawing, without the page sandbox, or
 * without both, and turns the answer into shell switches. The facts about the machine come in as
 * one argument, so a caller can pass others than those of the running system. The decision also
 * reads the shell's own switches and the note of an earlier GPU crash. Applying it hands the
 * reason to the GPU recovery, which then doesn't relaunch a program that already runs without the
 * GPU.
 */
import { release as systemRelease } from 'node:os'
import { desktopShell } from '../../platform/desktop-shell/main'
import { GPU_DISABLE_SWITCHES, readPersistedGpuFallbackState, setActiveGpuFallbackReason } from './gpu-fallback'
import { readWindowsProductName } from './windows-product-name'

export interface CompatibilityMode {
  reason: string
  disableGpu: boolean
  disableSandbox: boolean
}

/** What the decision looks at besides the shell and the note of an earlier GPU crash. */
export interface MachineFacts {
  release: string
  productName: string | undefined
  env: NodeJS.ProcessEnv
  argv: readonly string[]
}

const readMachineFacts = (): MachineFacts => ({
  release: systemRelease(),
  productName: readWindowsProductName(),
  env: process.env,
  argv: process.argv,
})

export function isTruthyFlag(value: string | undefined): boolean {
  // An unset variable counts as off, and so does a word outside the list: ' TRUE ' gives true, '0'
  // and 'enabled' give false.
  return ['1', 'true', 'yes', 'on'].includes(value?.trim().toLowerCase() ?? '')
}

/** Some machines can't draw with the GPU or run the page sandbox. The first rule that fits decides. */
export function resolveCompatibilityMode(facts = readMachineFacts()): CompatibilityMode | undefined {
  const { release, productName, env, argv } = facts
  const { app } = desktopShell()
  const isWindows = app.platform === 'win32'
  const sessionName = (env.SESSIONNAME ?? '').trim().toUpperCase()
  const marker = readPersistedGpuFallbackState()
  const mode = (reason: string, disableGpu: boolean, disableSandbox: boolean) => ({
    reason,
    disableGpu,
    disableSandbox,
  })

  if (isTruthyFlag(env.KORVANE_FORCE_COMPAT_MODE)) return mode('env-KORVANE_FORCE_COMPAT_MODE', true, true)
  if (isTruthyFlag(env.KORVANE_DISABLE_SANDBOX)) return mode('env-KORVANE_DISABLE_SANDBOX', false, true)
  if (isTruthyFlag(env.KORVANE_DISABLE_GPU)) return mode('env-KORVANE_DISABLE_GPU', true, false)
  if (argv.includes('--disable-gpu') || argv.includes('--disable-hardware-acceleration')) {
    // With both `--disable-gpu` and `--no-sandbox` given, this turns both off. The sandbox rule
    // below would leave the GPU on, so it has to come second.
    return mode('argv-disable-gpu', true, argv.includes('--no-sandbox'))
  }
  if (argv.includes('--no-sandbox')) return mode('argv-no-sandbox', false, true)
  if (app.hasSwitch('disable-gpu') || app.hasSwitch('disable-hardware-acceleration')) {
    return mode('switch-disable-gpu', true, app.hasSwitch('no-sandbox'))
  }
  if (app.hasSwitch('no-sandbox')) return mode('switch-no-sandbox', false, true)
  if (marker) return mode(`persisted-${marker.reason}`, true, false)
  // Windows 7 to 8.1 report 6.1 to 6.3, while a release such as 10.0.19045 doesn't match.
  if (isWindows && release.startsWith('6.')) return mode(`legacy-windows-${release}`, true, true)
  if (isWindows && productName?.toLowerCase().includes('windows server')) {
    return mode(`windows-server-${productName}`, true, true)
  }
  // The name was upper-cased above, so `rdp-tcp#0` matches as `RDP-TCP#0`.
  if (isWindows && sessionName.startsWith('RDP-')) return mode(`rdp-session-${sessionName}`, true, false)
  return undefined
}

/** Must run before the shell is ready: later the switches have no effect. */
export function enableCompatibilityMode({ reason, disableGpu, disableSandbox }: CompatibilityMode): void {
  const { app } = desktopShell()
  // When only the sandbox is off, the reason is cleared, so that a GPU crash can still lead to a
  // relaunch.
  setActiveGpuFallbackReason(disableGpu ? reason : undefined)
  if (disableGpu) {
    app.disableHardwareAcceleration()
    for (const [name, value] of GPU_DISABLE_SWITCHES) {
      // A switch that is already set keeps its value, for example another `use-gl`.
      if (!app.hasSwitch(name)) app.appendSwitch(name, value)
    }
  }
  if (disableSandbox && !app.hasSwitch('no-sandbox')) app.appendSwitch('no-sandbox')
}
