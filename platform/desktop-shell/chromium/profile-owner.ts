import { existsSync } from 'node:fs'
import { readlink } from 'node:fs/promises'
import { join } from 'node:path'

/** The process that has a profile open, or had it when it was killed. Windows doesn't tell. */
export async function ownerOfProfile(profile: string): Promise<number | undefined> {
  // On Linux and macOS the lock is a link that names host and process.
  const owner = await readlink(join(profile, 'SingletonLock')).catch(() => '')
  return Number(owner.slice(owner.lastIndexOf('-') + 1)) || undefined
}

export async function isProfileInUse(profile: string): Promise<boolean> {
  // There the lock is a file that goes with its process.
  if (process.platform === 'win32') return existsSync(join(profile, 'lockfile'))
  const pid = await ownerOfProfile(profile)
  if (!pid) return false
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}
