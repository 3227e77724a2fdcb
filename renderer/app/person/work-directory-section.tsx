/*
 * Shows two folders from the settings, read-only, each with a button that opens it in the file
 * manager through the bridge's `aiApi`. Problems end in a toast.
 */
import { Folder, FolderOpen } from 'lucide-react'
import { pageGlobals } from '../../shell/bridge/bridge'
import { appToast } from '../../shell/feedback/toast'
import { usePageState } from '../../shell/stores/page-store'
import { settingsStore } from '../../shell/stores/settings-store'
import { FormRow, IconButton, InputGroup } from '../../ui'

/**
 * Both checks come before the call: an empty path is reported first, then a page without `aiApi`.
 * The button is already disabled for an empty path, so the first check is a second guard.
 */
async function openFolder(path: string) {
  const { aiApi } = pageGlobals()
  if (!path) return appToast.error('路径为空')
  if (!aiApi) return appToast.error('当前环境不支持打开本地路径')
  try {
    // Without `await` a rejection would pass by the `catch` and go unhandled.
    await aiApi.revealInFinder(path)
  } catch (error) {
    console.error('打开本地路径失败:', error)
    appToast.error('打开本地路径失败')
  }
}

export function WorkDirectorySection() {
  const { workspace_root_path, data_dir } = usePageState(settingsStore, ({ settingData }) => settingData)
  return (
    <div className="flex flex-col gap-6 p-4">
      <FolderBlock label="数字伙伴工作根目录" path={workspace_root_path} placeholder="尚未设置工作空间根目录" />
      <FolderBlock label="应用运行日志目录" path={data_dir} placeholder="尚未设置数据目录" />
    </div>
  )
}

const FolderBlock = ({ label, path, placeholder }: { label: string; path: string; placeholder: string }) => (
  <FormRow label={label} help="当前目录为只读配置，可点击右侧按钮在文件管理器中打开。">
    <InputGroup
      readOnly
      value={path}
      placeholder={placeholder}
      title={path || placeholder}
      before={<Folder />}
      after={
        <IconButton label={`打开${label}`} icon={<FolderOpen />} disabled={!path} onClick={() => openFolder(path)} />
      }
    />
  </FormRow>
)
