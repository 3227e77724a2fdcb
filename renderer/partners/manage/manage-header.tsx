/*
 * Heads the manage page with the partner's picture, name and text, and leads to the chat, the edit
 * form and the IM settings. The partner is looked up by code in the shared workspace store, so a
 * reload of the list after an edit renews what is drawn here. Whether each of the two dialogs is
 * open is state of this component.
 */
import { Bot, MessageSquare, Pencil } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { reloadPartners } from '../../shell/partner-creation/prepare-partner'
import { buildWorkspaceChatPath } from '../../shell/paths'
import { usePageState } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { Avatar, Button, EllipsisText } from '../../ui'
import { EditWorkspaceModal } from '../edit/edit-workspace-modal'
import type { WorkspaceFormValues } from '../edit/partner-form'
import { mapWorkspaceItemToWorkspace } from '../edit/partner-view'
import { savePartner } from '../edit/save-partner'
import { WorkspaceImSettingsDialog } from './im-settings-dialog'

/** Picture, name and text of the partner, and the three things one does with all of it. */
export function ManageHeader({ wkpCode }: { wkpCode: string }) {
  const navigate = useNavigate()
  // Undefined while the list has no item of this code. The header then shows its substitute texts,
  // editing is disabled and the edit form is not mounted; the chat and the IM settings need the
  // code alone and stay usable.
  const item = usePageState(workSpaceStore, state => state.workspaceItems.find(each => each.wkpCode === wkpCode))
  const partner = item && mapWorkspaceItemToWorkspace(item)
  const [editing, setEditing] = useState(false)
  // The dialog is mounted only while this is true, so what was typed and not saved is gone at the
  // next opening.
  const [imOpen, setImOpen] = useState(false)

  const save = async (values: WorkspaceFormValues) => {
    try {
      await savePartner({ code: partner?.code ?? null }, values, '当前数字人信息不完整，暂时无法保存')
      appToast.success('数字伙伴更新成功')
      // A failed save throws before this line, which leaves the form open.
      setEditing(false)
      // Not awaited: the edit is already saved, so a failed refresh is logged and does not turn
      // the success into an error.
      reloadPartners().catch(error => console.error('刷新数字伙伴列表失败:', error))
    } catch (error) {
      console.error('更新数字伙伴失败:', error)
      appToast.error(failureText(error, '更新数字伙伴失败'))
    }
  }

  return (
    <header className="flex items-center gap-4 pt-3 pb-4">
      <Avatar name={partner?.name ?? '数'} src={partner?.iconUrl} size={56} />
      <div className="min-w-0 flex-1">
        <h1 className="font-semibold text-xl">
          <EllipsisText>{partner?.name ?? '未找到数字伙伴'}</EllipsisText>
        </h1>
        <EllipsisText lines={2} className="text-muted-foreground">
          {partner?.remark || '这个数字伙伴还没有简介'}
        </EllipsisText>
      </div>
      <div className="flex gap-2">
        <Button variant="primary" icon={<MessageSquare />} onClick={() => navigate(buildWorkspaceChatPath(wkpCode))}>
          开始任务
        </Button>
        <Button icon={<Pencil />} disabled={!partner} onClick={() => setEditing(true)}>
          编辑信息
        </Button>
        <Button icon={<Bot />} onClick={() => setImOpen(true)}>
          IM配置
        </Button>
      </div>
      {partner && (
        <EditWorkspaceModal open={editing} workspace={partner} onOk={save} onCancel={() => setEditing(false)} />
      )}
      {imOpen && <WorkspaceImSettingsDialog wkpCode={wkpCode} onClose={() => setImOpen(false)} />}
    </header>
  )
}
