import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** The program of that name on the PATH of an environment. */
export function findProgram(name: string, env: NodeJS.ProcessEnv): string | undefined {
  const windows = process.platform === 'win32'
  for (const folder of (env.PATH ?? env.Path ?? '').split(delimiter)) {
    if (!folder) continue
    const path = join(folder, windows ? `${name}.exe` : name)
    try {
      accessSync(path, constants.X_OK)
      if (statSync(path).isFile()) return path
    } catch {
      // Not in this folder.
    }
  }
  return undefined
}
