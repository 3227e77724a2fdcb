import type { DigitalHumanRoleProfile, DigitalHumanTemplateRef } from '../../../common/digital-humans/role-template'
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

export function buildPublishDefaults(
  { wkpCode, templateRef, roleProfile }: PublishedRole,
  partner: Pick<WorkspaceItem, 'wkpName' | 'description' | 'remark'> | undefined,
  nickname: string | null | undefined,
): PublishForm {
  const name = templateRef?.name || roleProfile?.title || partner?.wkpName || '数字人模板'
  return {
    id: toTemplateId(templateRef?.id || roleProfile?.id || name, wkpCode),
    name,
    version: templateRef?.version || roleProfile?.version || new Date().toISOString().slice(0, 10),
    description: partner?.description || partner?.remark || roleProfile?.positioning || '',
    category: '',
    tags: '',
    releaseNote: '',
    minClientVersion: '',
    creatorName: nickname || '用户',
  }
}
