import type { CloudResponse } from '../../../common/cloud/endpoint'
import { settings, workspaceFolders } from '../../../common/ipc/channels/system'
import { isRecord } from '../../../common/is-record'
import { call } from '../bridge/call'
import { firstNonEmptyString } from '../cloud/read-fields'

/** Makes the partner's folder and returns its name, which the main process chooses. Fails with one of the given texts. */
export async function createPartnerFolder(
  name: string,
  texts: { missingRoot: string; failed: string },
): Promise<string> {
  const { workspace_root_path } = await call(settings.get, { type: 'get' })
  const rootPath = workspace_root_path?.trim()
  if (!rootPath) throw new Error(texts.missingRoot)
  const reply = await call(workspaceFolders.createFolder, { rootPath, name })
  if (!reply.success || !reply.folderName) throw new Error((!reply.success && reply.error) || texts.failed)
  return reply.folderName
}

/** The code of a workspace that the cloud has just made; empty when the reply names none. */
export function readCreatedWorkspaceCode({ result, data }: CloudResponse): string {
  const candidates = [result, data].flatMap(payload => (isRecord(payload) ? [payload.wkpCode, payload.code] : []))
  return firstNonEmptyString(...candidates) ?? ''
}
