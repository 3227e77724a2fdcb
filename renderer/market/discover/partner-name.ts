import { MAX_PARTNER_NAME } from '../../../common/limits'
import type { WorkspaceItem } from '../../shell/stores/workspace-store'

export function getPartnerNameError(name: string): string | undefined {
  if (!name.trim()) return '请输入数字伙伴名称'
  return name.trim().length > MAX_PARTNER_NAME ? `数字伙伴名称不能超过 ${MAX_PARTNER_NAME} 个字符` : undefined
}

type Names = Pick<WorkspaceItem, 'wkpName' | 'name' | 'displayName'>

/** A name that no partner has in any letter case. It may grow beyond what the form takes. */
export function createUniqueDigitalHumanName(preferred: string, partners: readonly Names[]): string {
  const keyOf = (name = '') => name.trim().toLocaleLowerCase()
  const taken = new Set(partners.flatMap(({ wkpName, name, displayName }) => [wkpName, name, displayName]).map(keyOf))
  let candidate = preferred.trim() || '数字伙伴'
  while (taken.has(keyOf(candidate))) candidate += '的副本'
  return candidate
}
