/*
 * Holds the state of one dialog that serves both creating and changing a partner. Opening it sets
 * the partner to show, and whether that is the blank one decides which way `onOk` takes. A failed
 * save is logged and shown as a toast while the dialog stays open, so the user can try again with
 * the same values.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { installPartner, type MadePartner } from '../../shell/partner-creation/install-partner'
import { prepareRuntime, reloadPartners } from '../../shell/partner-creation/prepare-partner'
import { settingsStore } from '../../shell/stores/settings-store'
import type { WorkspaceItem } from '../../shell/stores/workspace-store'
import type { EditWorkspaceModalProps } from '../edit/edit-workspace-modal'
import type { WorkspaceFormValues } from '../edit/partner-form'
import { BLANK_WORKSPACE, mapWorkspaceItemToWorkspace, type WorkspaceView } from '../edit/partner-view'
import { savePartner } from '../edit/save-partner'

/** Creating and changing partners. `onCreated` is called once the new one is ready for a conversation, if the page is still open. */
export function usePartnerDialog(onCreated: (wkpCode: string) => void) {
  const [open, setOpen] = useState(false)
  const [workspace, setWorkspace] = useState<WorkspaceView>(BLANK_WORKSPACE)
  // What the current creation has reached so far, filled in by `installPartner`. Each new try gets
  // the same object, so it can go on from there.
  const made = useRef<MadePartner>({})
  const isPageOpen = useRef(false)
  useEffect(() => {
    // Set here and not just as the initial value, because React's strict mode runs the cleanup and
    // then the effect again on mounting.
    isPageOpen.current = true
    return () => {
      isPageOpen.current = false
    }
  }, [])
  // Compares identity, not content: a copy of the blank partner would be taken for one to change.
  const isNew = workspace === BLANK_WORKSPACE
  const show = useCallback((partner: WorkspaceView) => {
    setWorkspace(partner)
    setOpen(true)
  }, [])

  const create = async (values: WorkspaceFormValues) => {
    const wkpCode = await installPartner(values, made.current)
    appToast.success('数字伙伴创建成功')
    setOpen(false)
    // The dialog is closed by now. If the user leaves the page during the preparation, `onCreated`
    // is skipped and does not pull them away from where they went.
    void prepareRuntime(wkpCode, { created: false }).then(() => isPageOpen.current && onCreated(wkpCode))
  }

  const change = async (values: WorkspaceFormValues) => {
    await savePartner(workspace, values, '缺少数字人编码，无法更新数字伙伴')
    appToast.success('数字伙伴更新成功')
    setOpen(false)
    refreshList()
  }

  const dialog: EditWorkspaceModalProps = {
    open,
    workspace,
    isNew,
    onOk: values =>
      (isNew ? create : change)(values).catch(error => {
        console.error('保存数字伙伴失败:', error)
        appToast.error(failureText(error, isNew ? '创建数字伙伴失败' : '更新数字伙伴失败'))
      }),
    onCancel() {
      setOpen(false)
      // A creation that broke off has left a partner without its role, which can be used and deleted.
      if (isNew && made.current.workspaceAsked) refreshList()
    },
  }
  // Keeps its identity, since the list hands it to its memoized cards.
  const openEditWorkspaceModal = useCallback(
    (partner: WorkspaceItem) => show(mapWorkspaceItemToWorkspace(partner)),
    [show],
  )
  return {
    dialog,
    openEditWorkspaceModal,
    openCreateModal() {
      if (!settingsStore.state.settingData.workspace_root_path) {
        appToast.warning('请先在用户设置中配置工作空间根目录')
        return
      }
      // A fresh object, or this creation would go on with the partner of the one before.
      made.current = {}
      show(BLANK_WORKSPACE)
    },
  }
}

/**
 * A failure is just logged: what the user asked for has succeeded or was cancelled before this
 * runs.
 */
const refreshList = () => void reloadPartners().catch(error => console.error('刷新数字伙伴列表失败:', error))
