import { relative } from 'node:path'

const PATH_KEYS: ReadonlySet<string> = new Set([
  'file_path',
  'path',
  'directory',
  'folder',
  'source',
  'destination',
  'target',
])

const ABSOLUTE_PATHS = /\/(?:Users|home|var|tmp|opt|etc)[^\s:,\]})"'`]*/g

/** A path below the folder as the user reads it: "./src/main.ts". Any other path stays as it is. */
export function formatSinglePathToRelative(path: string, baseFolder = process.cwd()): string {
  if (!path.startsWith(baseFolder)) return path
  const shortPath = relative(baseFolder, path)
  if (!shortPath) return path
  return shortPath.startsWith('..') ? shortPath : `./${shortPath}`
}

/** The text with its absolute paths shortened. */
export const formatPathsToRelative = (text: string): string =>
  text.replace(ABSOLUTE_PATHS, path => formatSinglePathToRelative(path))

/** A copy of a tool's input for display. The tool itself gets the unchanged one. */
export function formatToolInputPaths<Input extends Record<string, unknown> | undefined>(
  input: Input,
  baseFolder?: string,
): Input {
  if (!input) return input
  const entries = Object.entries(input).map(([key, value]) => {
    if (typeof value !== 'string') return [key, value]
    const isPath = PATH_KEYS.has(key) && value.startsWith('/')
    return [key, isPath ? formatSinglePathToRelative(value, baseFolder) : formatPathsToRelative(value)]
  })
  return Object.fromEntries(entries)
}
