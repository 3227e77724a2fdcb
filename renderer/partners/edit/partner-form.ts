import { MAX_PARTNER_NAME } from '../../../common/limits'

/** What the dialog hands over. */
export interface WorkspaceFormValues {
  name: string
  remark: string
  iconUrl: string
}

/** Some systems give files without a type. */
export const WORKSPACE_ICON_FILES = 'image/*,.png,.jpg,.jpeg,.webp,.svg'

/** Plain rules: the list of partners is in the script that every start waits for, and a schema library would be too. */
export const editWorkspaceFormSchema = {
  name: [
    { holds: (name: string) => name !== '', fault: '请输入数字伙伴名称' },
    {
      holds: (name: string) => name.length <= MAX_PARTNER_NAME,
      fault: `数字伙伴名称不能超过 ${MAX_PARTNER_NAME} 个字符`,
    },
    { holds: (name: string) => /^[\w\-\u4e00-\u9fa5]+$/.test(name), fault: '名称只能包含中英文、数字、下划线和横线' },
  ],
}

/**
 * What is wrong with a name, if anything. Packages and copies bring names that break the rules; such a partner can
 * still get another picture.
 */
export function findNameFault(name: string, currentName = ''): string | undefined {
  if (currentName && name.trim() === currentName.trim()) return undefined
  return editWorkspaceFormSchema.name.find(({ holds }) => !holds(name.trim()))?.fault
}
