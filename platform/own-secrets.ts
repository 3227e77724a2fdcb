import { closeSync, readdirSync, readFileSync } from 'node:fs'
import { OWN_SECRETS } from './child-environment'

const taken: NodeJS.ProcessEnv = {}

/** Keeps them from all children of this process. Comes before the modules that read settings while they load. */
export function takeOwnSecrets(): void {
  for (const name of OWN_SECRETS) {
    if (process.env[name] !== undefined) taken[name] = process.env[name]
    delete process.env[name]
  }
}

/** What this process was started with, for those who need one of its secrets. Must reach no child. */
export const environmentWithSecrets = (): NodeJS.ProcessEnv => ({ ...taken, ...process.env })

const CLOSES_FOR_CHILDREN = 0o2000000

/** A terminal may have left files open for this process, and they would stay open for every command. Only Linux tells. */
export function closeInheritedFiles(): void {
  if (process.platform !== 'linux') return
  for (const name of readdirSync('/proc/self/fd')) {
    try {
      const flags = /^flags:\s*(\d+)/m.exec(readFileSync(`/proc/self/fdinfo/${name}`, 'utf8'))?.[1] ?? ''
      const isInherited = (Number.parseInt(flags, 8) & CLOSES_FOR_CHILDREN) === 0
      if (Number(name) > 2 && isInherited) closeSync(Number(name))
    } catch {
      // The folder's own file is closed by now.
    }
  }
}
