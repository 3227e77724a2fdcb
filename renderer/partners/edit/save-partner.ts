import { updateDigitalHumanInstance } from '../../shell/cloud/partners'
import type { WorkspaceFormValues } from './partner-form'
import type { WorkspaceView } from './partner-view'

/** Changes name, text and picture in the cloud. The lists have to be read again afterwards. */
export async function savePartner(
  { code }: Pick<WorkspaceView, 'code'>,
  { name, remark, iconUrl }: WorkspaceFormValues,
  missingCode: string,
): Promise<void> {
  if (!code) throw new Error(missingCode)
  await updateDigitalHumanInstance({ code, name, description: remark || null, avatar: iconUrl })
}
