import { resolveRealPath } from '../real-path'
import { resolveToolPath } from './tools/file-paths'

const FILE_TOOLS = ['Read', 'Write', 'Edit', 'MultiEdit', 'NotebookEdit', 'Glob', 'Grep']

/** The paths of a file tool's call, each with the place that it led to when the call was checked. */
export type JudgedPaths = ReadonlyMap<string, string | undefined>

export function realPathsOf(toolName: string, input: Record<string, unknown>): JudgedPaths {
  if (!FILE_TOOLS.includes(toolName)) return new Map()
  const paths = [input.file_path, input.notebook_path, input.path].flatMap(path =>
    // The checks write out the home folder in this spelling too.
    typeof path === 'string' && path.trim()
      ? resolveToolPath(path.trim().replace(/^\$(?:HOME\b|\{HOME\})/, '~'), process.cwd())
      : [],
  )
  return new Map(paths.map(path => [path, realPathOrNothing(path)]))
}

/** File tools have no sandbox, and a command may have made a link between their check and their turn. */
export function refuseMovedPaths(judged: JudgedPaths): void {
  for (const [path, realPath] of judged) {
    if (realPathOrNothing(path) === realPath) continue
    throw new Error(
      `The call was not run: ${path} leads to another place than when it was checked. Make the call again.`,
    )
  }
}

function realPathOrNothing(path: string): string | undefined {
  try {
    return resolveRealPath(path)
  } catch {
    return undefined
  }
}
