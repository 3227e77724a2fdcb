import { accessSync, constants, statSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'

const separator = (platform: string): string => (platform === 'win32' ? ';' : ':')

/** The name that holds the search path, which Windows writes "Path". */
export function getPathEnvKey(env: NodeJS.ProcessEnv): string {
  return Object.keys(env).find(name => name.toLowerCase() === 'path') ?? 'PATH'
}

/** Without empty entries and repeats; the first of equal ones stays. */
export function uniquePathEntries(
  entries: readonly (string | undefined)[],
  platform: string = process.platform,
): string[] {
  const byName = new Map<string, string>()
  for (const entry of entries) {
    const name = platform === 'win32' ? entry?.toLowerCase() : entry
    if (entry && name && !byName.has(name)) byName.set(name, entry)
  }
  return [...byName.values()]
}

export function mergePathList(first: string, list: string | undefined, platform: string = process.platform): string {
  const entries = [first, ...(list ?? '').split(separator(platform))]
  return uniquePathEntries(entries, platform).join(separator(platform))
}

/** The search path of the environment with the entries in front, under the name that it has there. */
export function prependPathEntries(
  env: NodeJS.ProcessEnv,
  entries: readonly (string | undefined)[],
  platform: string = process.platform,
): { name: string; value: string } {
  const name = getPathEnvKey(env)
  const all = [...entries, ...(env[name] ?? '').split(separator(platform))]
  return { name, value: uniquePathEntries(all, platform).join(separator(platform)) }
}

/** All programs of that name on the search path, in its order. Relative entries would make the answer a matter of luck. */
export function findOnPath(name: string, env: NodeJS.ProcessEnv): string[] {
  const isWindows = process.platform === 'win32'
  const endings = isWindows && !/\.\w+$/.test(name) ? (env.PATHEXT ?? '.EXE;.CMD;.BAT').split(';') : ['']
  return uniquePathEntries((env[getPathEnvKey(env)] ?? '').split(separator(process.platform)))
    .filter(isAbsolute)
    .flatMap(folder => endings.map(ending => join(folder, name + ending)))
    .filter(isProgram)
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
