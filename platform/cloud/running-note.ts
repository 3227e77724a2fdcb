import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const noteOf = (dataFolder: string, port: number): string => join(dataFolder, `running-${port}.pid`)

/** Leaves word in the cloud's folder, where only its user can write, that this process holds the port. */
export function noteRunning(dataFolder: string, port: number): void {
  const note = noteOf(dataFolder, port)
  writeFileSync(note, String(process.pid))
  process.once('exit', () => rmSync(note, { force: true }))
}

/** Whether it is this user's own cloud that holds the port. Any other user can take a loopback port first. */
export function isOwnCloudRunning(dataFolder: string, port: number): boolean {
  try {
    const pid = Number(readFileSync(noteOf(dataFolder, port), 'utf8'))
    return pid > 0 && process.kill(pid, 0)
  } catch {
    return false
  }
}
