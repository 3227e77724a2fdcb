import { z } from 'zod'

/** What the dialog hands over. */
export interface WorkspaceFormValues {
  name: string
  remark: string
  iconUrl: string
}

export const MAX_PARTNER_NAME_LENGTH = 30
export const MAX_WORKSPACE_ICON_SIZE = 2 * 1024 * 1024
/** Some systems give files without a type. */
export const WORKSPACE_ICON_FILES = 'image/*,.png,.jpg,.jpeg,.webp,.svg'

export const editWorkspaceFormSchema = z.object({
  name: z
    .string()
    .trim()
    .min(1, '请输入数字伙伴名称')
    .max(MAX_PARTNER_NAME_LENGTH, `数字伙伴名称不能超过 ${MAX_PARTNER_NAME_LENGTH} 个字符`)
    .regex(/^[\w\-\u4e00-\u9fa5]+$/, '名称只能包含中英文、数字、下划线和横线'),
  remark: z.string().trim(),
})

/**
 * What is wrong with a name, if anything. Packages and copies bring names that break the rules; such a partner can
 * still get another picture.
 */
export function findNameFault(name: string, currentName = ''): string | undefined {
  if (currentName && name.trim() === currentName.trim()) return undefined
  return editWorkspaceFormSchema.shape.name.safeParse(name).error?.issues[0]?.message
}
