import { expandHome } from '../commands/write-paths'
import { getWorkspaceRelativePath } from '../fence/paths'
import type { ToolInput } from './check-types'
import { getCommandWords } from './command-words'

export interface BlockMessage {
  /** For the model. */
  message: string
}

/** Files of a workspace whose content lies in the database. Nobody reads the file itself. */
const MANAGED_STRUCTURED_PATH =
  /^(?:permissions\.json|automations\.json|views\.json|labels\/config\.json|statuses\/config\.json|\.ai\/sources\/[^/]+\/permissions\.json)$/

function findManagedPath(path: string, workspaceRootPath: string, baseFolder?: string): string | undefined {
  if (!path.includes('.json')) return undefined
  const relativePath = getWorkspaceRelativePath(expandHome(path), workspaceRootPath, baseFolder)
  return relativePath && MANAGED_STRUCTURED_PATH.test(relativePath) ? relativePath : undefined
}

export function getManagedStructuredStateBlock(
  toolName: string,
  input: ToolInput,
  workspaceRootPath: string,
  baseFolder?: string,
): BlockMessage | undefined {
  if ((toolName !== 'Write' && toolName !== 'Edit') || typeof input.file_path !== 'string') return undefined
  const path = findManagedPath(input.file_path, workspaceRootPath, baseFolder)
  if (!path) return undefined
  return {
    message: `Direct writes to ${path} are blocked because this state is managed in SQLite. Use the application settings or the corresponding controlled application tool.`,
  }
}

/** Any mention counts, whether the command would read the file or write it. */
export function getManagedStructuredStateBashBlock(
  input: ToolInput,
  workspaceRootPath: string,
  baseFolder?: string,
): BlockMessage | undefined {
  // Most commands name no such file, and a long one takes its time to read.
  if (typeof input.command !== 'string' || !input.command.replace(/['"\\]/g, '').includes('.json')) return undefined
  for (const word of getCommandWords(input.command)) {
    const path = findManagedPath(word, workspaceRootPath, baseFolder)
    if (path) {
      return {
        message: `Direct Bash writes to ${path} are blocked because this state is managed in SQLite. Use the corresponding controlled application tool.`,
      }
    }
  }
  return undefined
}
