import type { DigitalHumanRoleProfile, DigitalHumanTemplateRef } from '../../../common/digital-humans/role-template'
import { getDigitalHumanStoreInfo } from '../../shell/cloud/role-templates'
import { normalizeDigitalHumanTemplateId } from '../../shell/partner-creation/template-payloads'
import type { WorkspaceItem } from '../../shell/stores/workspace-store'

export type PublishForm = Record<
  'id' | 'name' | 'version' | 'description' | 'category' | 'tags' | 'releaseNote' | 'minClientVersion' | 'creatorName',
  string
>

export interface PublishedRole {
  wkpCode: string
  templateRef: DigitalHumanTemplateRef | null
  roleProfile: DigitalHumanRoleProfile | null
}

export const toTemplateId = (text: string, wkpCode: string) => normalizeDigitalHumanTemplateId(text, `dh-${wkpCode}`)

/**
 * Who else publishes under this id, if anybody does. The store keeps an id for its first publisher, and a hired partner
 * still has that of its template: its author goes on with it, all others need one of their own.
 */
export async function findOtherPublisher({ id, creatorName }: PublishForm): Promise<string | undefined> {
  const reply = await getDigitalHumanStoreInfo(id).catch(() => undefined)
  const { creater: publisher, isOwn = publisher === creatorName } = reply?.result ?? {}
  return isOwn ? undefined : (publisher ?? undefined)
}

export function buildPublishDefaults(
  { wkpCode, templateRef, roleProfile }: PublishedRole,
  partner: Pick<WorkspaceItem, 'wkpName' | 'description' | 'remark'> | undefined,
  nickname: string | null | undefined,
): PublishForm {
  // The role of a partner that was made here has a name and a version too, which only the program reads.
  const template = templateRef?.bundlePath ? templateRef : undefined
  const name = template?.name || partner?.wkpName || '数字人模板'
  return {
    id: toTemplateId(templateRef?.id || roleProfile?.id || name, wkpCode),
    name,
    version: template?.version || new Date().toISOString().slice(0, 10),
    description: partner?.description || partner?.remark || roleProfile?.positioning || '',
    category: '',
    tags: '',
    releaseNote: '',
    minClientVersion: '',
    creatorName: nickname || '用户',
  }
}
