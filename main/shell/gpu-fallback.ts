import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { desktopShell } from '../../platform/desktop-shell/main'
import { log } from '../logging/product-log'
import { getAppStorageLayout } from '../store/storage-layout'

/** Switches the GPU off; a value, where there is one, belongs to the switch. */
export const GPU_DISABLE_SWITCHES: readonly (readonly [name: string, value?: string])[] = [
  ['disable-gpu'],
  ['disable-gpu-compositing'],
  ['disable-gpu-rasterization'],
  ['disable-gpu-sandbox'],
  ['disable-hardware-acceleration'],
  ['disable-zero-copy'],
  ['ignore-gpu-blocklist'],
  ['in-process-gpu'],
  ['ozone-platform', 'x11'],
  ['use-gl', 'swiftshader'],
]

const GPU_RECOVERY_REASONS = new Set([
  'abnormal-exit',
  'crashed',
  'oom',
  'launch-failed',
  'integrity-failure',
  'memory-eviction',
])

export interface GpuFallbackState {
  reason: string
  exitCode?: number
  detectedAt: string
}

const markerFile = () => join(getAppStorageLayout().runtimeDir, 'state', 'gpu-fallback.json')

let activeGpuFallbackReason: string | undefined

/** Why this process runs without the GPU; nothing while it uses it. */
export function setActiveGpuFallbackReason(reason: string | undefined): void {
  activeGpuFallbackReason = reason
}

/** What an earlier start noted when its GPU process crashed. A damaged note counts as none. */
export function readPersistedGpuFallbackState(): GpuFallbackState | undefined {
  try {
    // Checked by hand: Chromium waits for this answer, and the schema library is slow to load.
    const { reason, exitCode, detectedAt }: Record<string, unknown> = JSON.parse(readFileSync(markerFile(), 'utf8'))
    if (typeof reason !== 'string' || typeof detectedAt !== 'string') return undefined
    return { reason, exitCode: typeof exitCode === 'number' ? exitCode : undefined, detectedAt }
  } catch {
    return undefined
  }
}

export function persistGpuFallbackState(reason: string, exitCode: number | null): void {
  try {
    const file = markerFile()
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, JSON.stringify({ reason, exitCode, detectedAt: new Date().toISOString() }, null, 2))
  } catch (error) {
    log.warn('[bootstrap] 写入 GPU 降级标记失败:', error)
  }
}

/** This process's own arguments, with every missing GPU switch behind them. */
export function buildGpuFallbackRelaunchArgs(argv: readonly string[] = process.argv): string[] {
  const args = argv.slice(1)
  const missing = GPU_DISABLE_SWITCHES.filter(
    ([name]) => !args.some(arg => arg === `--${name}` || arg.startsWith(`--${name}=`)),
  )
  return [...args, ...missing.map(([name, value]) => (value === undefined ? `--${name}` : `--${name}=${value}`))]
}

/**
 * Starts the program again in software rendering when the GPU process dies. The ordered quit does not run then;
 * `flushBeforeExit` saves what sessions have not written yet.
 */
export function registerGpuProcessRecovery(flushBeforeExit?: () => Promise<void>): void {
  const { app } = desktopShell()
  let isRelaunchScheduled = false

  const relaunch = async () => {
    app.relaunch(buildGpuFallbackRelaunchArgs())
    try {
      await flushBeforeExit?.()
    } catch (error) {
      log.error('[bootstrap] 重启前保存会话失败:', error)
    }
    app.exit(0)
  }

  app.onProcessGone(({ type, reason, exitCode }) => {
    if (type !== 'GPU') return
    log.error(`[bootstrap] GPU 进程异常退出: reason=${reason}, exitCode=${exitCode}`)
    if (!GPU_RECOVERY_REASONS.has(reason)) return
    if (activeGpuFallbackReason !== undefined) {
      log.warn(`[bootstrap] 当前已处于 GPU 降级模式，跳过自动重启: ${activeGpuFallbackReason}`)
      return
    }
    if (isRelaunchScheduled) {
      log.warn('[bootstrap] GPU 降级重启已安排，忽略重复崩溃事件')
      return
    }
    isRelaunchScheduled = true
    persistGpuFallbackState(reason, exitCode)
    log.warn('[bootstrap] 检测到 GPU 进程不可用，准备重启并切换到软件渲染')
    void relaunch()
  })
}
