/*
 * Offers the two scopes of file access for a workspace and stores the one chosen, after a
 * confirmation where the change calls for it.
 */
import type { FilePermissionMode } from '../../../common/config/permission-modes'
import { confirmFullAccessRisk, shouldConfirmFullAccess } from '../../shell/feedback/full-access-risk'
import { SettingsCard, SettingsMenuSelectRow, type SettingsOption } from '../controls'
import type { CardProps } from './workspace-settings'

const SCOPES: SettingsOption<FilePermissionMode>[] = [
  { value: 'default', label: '默认权限', description: '可读普通文件，改动工作区和信任目录之外的先询问' },
  { value: 'full-access', label: '全部权限', description: '按当前系统用户权限访问本机路径' },
]

export function FileAccessCard({ store, settings: { filePermissionMode } }: CardProps) {
  async function choose(mode: FilePermissionMode) {
    // The dialog opens only if the change from the current mode needs it. Declining returns before
    // the store is touched, and since the menu's value comes from the settings, it keeps showing
    // the old scope.
    if (shouldConfirmFullAccess(filePermissionMode, mode) && !(await confirmFullAccessRisk())) return
    await store.setFilePermissionMode(mode)
  }
  return (
    <SettingsCard>
      <SettingsMenuSelectRow
        label="文件访问范围"
        description="控制 AI 可读取/写入的本地路径边界；应用内部控制面与 SDK 目录始终拦截，用户文件按所选范围访问。"
        options={SCOPES}
        value={filePermissionMode}
        onValueChange={choose}
      />
    </SettingsCard>
  )
}
