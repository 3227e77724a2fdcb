import { randomUUID } from 'node:crypto'
import { cp } from 'node:fs/promises'
import { join } from 'node:path'
import type { StoredMessage } from '../../../common/sessions/session-types'
import { CONTENT_FOLDERS } from '../../config/sessions/session-folders'

/** The files that messages refer to. Changes of one session's files don't reach the other. */
export async function copySessionFiles(sourceFolder: string, targetFolder: string): Promise<void> {
  for (const name of CONTENT_FOLDERS) {
    await cp(join(sourceFolder, name), join(targetFolder, name), { recursive: true }).catch(error => {
      // A session without files may have no folder.
      if (error.code !== 'ENOENT') throw error
    })
  }
}

/** Messages for another session, which name its own folder and attachments. */
export const copyMessages = (
  messages: readonly StoredMessage[],
  sourceFolder: string,
  targetFolder: string,
): StoredMessage[] =>
  messages.map(message => {
    // What waits in one session must not be sent in the other.
    const { isQueued: _, sendOptions: _options, ...copy } = renameFolder(message, sourceFolder, targetFolder)
    const attachments = copy.attachments?.map(attachment => ({ ...attachment, id: randomUUID() }))
    return { ...copy, ...(attachments && { attachments }) }
  })

function renameFolder(message: StoredMessage, sourceFolder: string, targetFolder: string): StoredMessage {
  const text = JSON.stringify(message)
  const renamed = spellings(sourceFolder).reduce(
    (changed, spelling, index) => replaceFolder(changed, spelling, spellings(targetFolder)[index] ?? spelling),
    text,
  )
  return renamed === text ? message : JSON.parse(renamed)
}

/** With forward slashes, and as JSON has the platform's own form. */
const spellings = (folder: string): string[] => [
  ...new Set([folder.replaceAll('\\', '/'), JSON.stringify(folder).slice(1, -1)]),
]

/** Leaves alone folders whose names only begin the same. */
const replaceFolder = (text: string, source: string, target: string): string =>
  text.split(source).reduce((done, rest) => done + (/^[\w-]/.test(rest) ? source : target) + rest)
