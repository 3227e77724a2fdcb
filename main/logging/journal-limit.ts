import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { resolveAiObservabilityHome } from '../../platform/journal/trace-context'
import { log } from './product-log'

const MOST_BYTES = 1024 ** 3
const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS

/** Each call of the model is journaled with its whole request, so that a few busy months would fill a disk. */
export function limitJournals(): void {
  const home = resolveAiObservabilityHome()
  if (!home) return
  const look = () => removeOldestJournals(home).catch(error => log.warn('[logging] 清理旧记录失败:', error))
  // The first window needs the disk more.
  setTimeout(look, MINUTE_MS).unref()
  setInterval(look, DAY_MS).unref()
}

/** Removes whole days, the oldest first. The newest stays whatever its size, since it is being written. */
export async function removeOldestJournals(home: string, mostBytes = MOST_BYTES): Promise<void> {
  const kinds = [join(home, 'traces'), join(home, 'runtime')]
  const names = (await Promise.all(kinds.map(listDays))).flat()
  const [newest, ...older] = [...new Set(names)].sort().reverse()
  if (!newest) return
  let bytes = await sizeOfDay(kinds, newest)
  for (const day of older) {
    if (bytes <= mostBytes) bytes += await sizeOfDay(kinds, day)
    if (bytes > mostBytes) await Promise.all(kinds.map(kind => rm(join(kind, day), { recursive: true, force: true })))
  }
}

async function listDays(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => [])
  return names.filter(name => /^\d{4}-\d\d-\d\d$/.test(name))
}

async function sizeOfDay(kinds: readonly string[], day: string): Promise<number> {
  let bytes = 0
  for (const kind of kinds) {
    const folder = join(kind, day)
    for (const name of await readdir(folder, { recursive: true }).catch(() => [])) {
      const file = await stat(join(folder, name)).catch(() => undefined)
      if (file?.isFile()) bytes += file.size
    }
  }
  return bytes
}
