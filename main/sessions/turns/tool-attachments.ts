/*
 * Copies files named by an agent's tool into the uploads folder of the given session and describes
 * them as stored attachments. The folder and the permitted directories are worked out once per
 * call; then store checks, names, copies and measures the files in turn. Without attachments no
 * folder is made, and the result is undefined, not an empty list.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { StoredAttachment } from '../../../common/sessions/session-types'
import { inspectUploadFile } from '../../config/files/attachment-types'
import { getWorkspaceAllowedDirs, sanitizeFileName, validateFilePath } from '../../config/files/path-access'
import { resolveAgentSessionFolders, resolveRuntimeWorkspaceId } from '../../config/sessions/agent-session-folders'
import { copyJudgedFile } from '../../store/path-containment'
import type { SessionAttachment } from '../../tools/session-server/session-tool-callbacks'
import type { ManagedSession } from '../records/managed-session'

/** Files that one session's agent hands to another session. */
export class ToolAttachments {
  /** Copies files that an agent's tool hands over into the session's own folder. */
  async storeToolAttachments(
    session: ManagedSession,
    attachments: readonly SessionAttachment[] = [],
    extraAllowedDirs: readonly string[] = [],
  ): Promise<StoredAttachment[] | undefined> {
    if (attachments.length === 0) return undefined
    const { id: sessionId, workspace } = session
    const workspaceId = resolveRuntimeWorkspaceId({ ...session, workspaceId: workspace.id })
    const { uploadsFolderPath } = resolveAgentSessionFolders({ workspaceId, sessionId })
    await mkdir(uploadsFolderPath, { recursive: true })
    const allowedDirs = [...getWorkspaceAllowedDirs(workspace.id), ...extraAllowedDirs]
    const stored: StoredAttachment[] = []
    // One after the other, so the results keep the order of the input, and the first failure
    // rejects the call before the next file is looked at.
    for (const attachment of attachments) stored.push(await store(attachment, uploadsFolderPath, allowedDirs))
    return stored
  }
}

async function store({ path, name }: SessionAttachment, folder: string, allowedDirs: readonly string[]) {
  const file = inspectUploadFile(await validateFilePath(path, allowedDirs))
  if (!file) throw new Error(`Attachment is unavailable: ${path}`)
  const id = randomUUID()
  // A blank name falls back to the file name in the path. A name such as "q1/sales.csv" is shown
  // as given, but basename leaves "sales.csv" for the stored file, and the id in front keeps equal
  // names apart.
  const displayName = name?.trim() || basename(path)
  const storedPath = join(folder, `${id}_${sanitizeFileName(basename(displayName))}`)
  // The path that was judged for the agent, not where it leads by now.
  await copyJudgedFile(path, storedPath)
  const { size } = await stat(storedPath)
  return { id, type: file.type, name: displayName, mimeType: file.mimeType, size, storedPath }
}
