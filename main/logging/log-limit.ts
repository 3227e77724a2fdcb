import { readdir, rename, rm, rmdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { resolveAiObservabilityHome } from '../../platform/journal/trace-context'
import { log } from './product-log'

const MINUTE_MS = 60_000
const MEGABYTE = 1024 ** 2
/** The time at which a file became too large ends its name. */
const CLOSED = /\.\d{13}\.\w+$/

/** Busy partners fill a disk within days: each call of the model is journaled with its whole request. */
export function limitLogs(): void {
  const look = () => removeOldLogs().catch(error => log.warn('[logging] 清理旧记录失败:', error))
  // The first window needs the disk more.
  setTimeout(look, MINUTE_MS).unref()
  setInterval(look, 15 * MINUTE_MS).unref()
}

async function removeOldLogs(): Promise<void> {
  const logs = process.env.KORVANE_LOG_HOME
  const journals = resolveAiObservabilityHome()
  if (logs) await keepNewest(logs, 200 * MEGABYTE, /^(main|renderer)-[^/\\]*\.log$/)
  if (!journals) return
  await keepNewest(join(journals, 'runtime'), 200 * MEGABYTE, /\.ndjson$/)
  await keepNewest(join(journals, 'traces'), 800 * MEGABYTE, /\.(ndjson|json)$/)
}

/** Removes the files that were written to least lately. One that alone is too large makes way for a new one. */
export async function keepNewest(folder: string, mostBytes: number, wanted: RegExp): Promise<void> {
  const names = await readdir(folder, { recursive: true }).catch(() => [])
  const files: { path: string; size: number; writtenAt: number }[] = []
  for (const name of names.filter(known => wanted.test(known))) {
    const path = join(folder, name)
    const { size = 0, mtimeMs: writtenAt = 0 } = (await stat(path).catch(() => undefined)) ?? {}
    files.push({ path, size, writtenAt })
  }
  let bytes = 0
  for (const { path, size, writtenAt } of files.sort((a, b) => b.writtenAt - a.writtenAt)) {
    bytes += size
    if (bytes > mostBytes && size < bytes) await removeWithFolders(path, folder)
    // Its writer begins a new one, and this one grows old.
    else if (size > mostBytes / 4 && !CLOSED.test(path)) {
      await rename(
        path,
        path.replace(/\.\w+$/, ending => `.${Math.round(writtenAt)}${ending}`),
      )
    }
  }
}

async function removeWithFolders(path: string, top: string): Promise<void> {
  await rm(path, { force: true })
  try {
    for (let folder = dirname(path); folder !== top; folder = dirname(folder)) await rmdir(folder)
  } catch {
    // Others still lie there.
  }
}
