import { existsSync, realpathSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import { isRealPathWithinDirectory } from '../../store/path-containment'
import type { SessionToolContext } from '../session-server/session-tool-context'

/** The folders whose files a script may be given, in the order in which relative names are looked for. */
export const getTransformInputFolders = (context: SessionToolContext): string[] => [
  context.sessionPath,
  context.workspaceDataPath,
  context.workspaceOutputsPath,
  context.skillsPath,
]

/** Files that the user gave the turn have tools of their own, which keep track of who reads what. */
export function isFileResourceInput(
  inputFile: string,
  { workspaceUploadsPath, workspaceInputsPath }: SessionToolContext,
): boolean {
  const name = inputFile.replaceAll('\\', '/').toLowerCase()
  return (
    /^inputs(\/|$)|^file-resource:\/\/|\/file-resource-executions\/|\/conversation\/uploads\//.test(name) ||
    /^file_res_[\w-]+$/i.test(inputFile) ||
    (isAbsolute(inputFile) &&
      [workspaceUploadsPath, workspaceInputsPath].some(folder => isRealPathWithinDirectory(inputFile, folder)))
  )
}

/** The absolute path, or the reason why a script can't have the file. */
export function resolveTransformInput(
  inputFile: string,
  context: SessionToolContext,
): { path: string } | { error: string } {
  const folders = getTransformInputFolders(context)
  const candidates = isAbsolute(inputFile)
    ? [resolve(inputFile)]
    : [...folders, context.workspacePath].map(folder => join(folder, inputFile))
  const isAllowed = (path: string) =>
    folders.some(folder => isRealPathWithinDirectory(path, folder)) || isInSkillPackage(path, context.skillFolders)

  const path = candidates.find(candidate => existsSync(candidate) && isAllowed(candidate))
  if (path) return { path }
  const [expected = inputFile] = candidates
  if (isAllowed(expected)) return { error: `input file not found: ${inputFile}` }
  const places = 'the session cache, session-owned run data/outputs, or skills directory'
  return { error: `inputFile must be within ${places}. Got: ${inputFile}` }
}

/** The skills of a run are links to their packages. A command may have made others beside them. */
const isInSkillPackage = (path: string, skillFolders: readonly string[]): boolean =>
  existsSync(path) && skillFolders.some(folder => isRealPathWithinDirectory(realpathSync(path), realpathSync(folder)))
