/*
 * Shows the dialog for saving an app and carries its fields between the form and the task store.
 * readValues fills the form. On submit the fields are validated and the engine is checked against
 * the nodes, and only then does writeValues change the store, which saves the task. The manifest
 * field can ask for a draft, built from the form's present values and the store's parameters.
 */
import { useEffect, useRef, useState } from 'react'
import type { TaskFlowNode } from '../../../../common/apps/task-document'
import { RichTextEditor, type RichTextEditorProps } from '../../../rich-content/editor/rich-text-editor'
import { appToast } from '../../../shell/feedback/toast'
import { DEFAULT_APP_ICON_URL } from '../../../shell/preset-icons'
import { Button, Dialog, Input, Textarea } from '../../../ui'
import { ControlGroup, TaskFlowSelect } from '../../forms/kit/controls'
import { TaskFlowField, TaskFlowForm, useTaskFlowForm } from '../../forms/kit/task-flow-form'
import { taskStore } from '../../model/task-store'
import { draftManifest } from './draft-manifest'
import { IconSelector } from './icon-selector'
import { ManifestEditor, validateOptionalJson } from './manifest-editor'
import { incrementVersion } from './version'
import { VersionInput } from './version-input'

const ENGINES = [
  { value: 'playwright', label: 'Playwright' },
  { value: 'drissionpage', label: 'DrissionPage' },
]

/**
 * For an app that is being edited the form proposes the next version: a stored 1.0.9 is shown as
 * 1.0.10. Otherwise the stored version is shown as it is.
 */
function readValues() {
  const { appInfo, name, baseUrl, version, versionDesc, isEditMode, runConfig } = taskStore.state
  return {
    icon: appInfo.icon || DEFAULT_APP_ICON_URL,
    name,
    baseUrl,
    description: appInfo.description,
    introduction: appInfo.introduction,
    version: isEditMode ? incrementVersion(version) : version,
    versionDesc,
    manifest: taskStore.currentManifest(),
    browserEngine: runConfig.browserEngine,
  }
}

/**
 * Mirrors readValues. In the header the name stands in for an empty description, while the app
 * info keeps the description as it was typed.
 */
function writeValues(values: ReturnType<typeof readValues>) {
  const { icon, name, baseUrl, description, introduction, version, versionDesc, manifest, browserEngine } = values
  taskStore.setHeader({ name, desc: description || name, saveName: name, version, versionDesc })
  taskStore.setStartPage(baseUrl)
  taskStore.setAppInfo({ icon, introduction, description, versionDesc })
  taskStore.setManifest(manifest.trim())
  taskStore.setRunConfig({ browserEngine })
}

function engineRefusal(unsupported: TaskFlowNode[]) {
  // At most the first three nodes are looked at. One without a title is dropped and not replaced
  // by a later one, so the message may name fewer, or none.
  const titles = unsupported.slice(0, 3).flatMap(({ title }) => title || [])
  const named = titles.length > 0 ? `：${titles.join('、')}` : ''
  return `DrissionPage 当前仅支持 Python 自定义代码节点。当前画布包含不支持的普通自动化节点${named}，请改用 Playwright 或调整为 Python 自定义代码实现。`
}

export interface SaveAppModalProps {
  onClose: () => void
  /** Not called when the page was left while it was saving. */
  onSuccess: () => void
}

/** Open for as long as it is drawn, so each opening begins with what the task holds. */
export function SaveAppModal({ onClose, onSuccess }: SaveAppModalProps) {
  const form = useTaskFlowForm(readValues)
  // Held in state so that it remains the version found on opening. writeValues changes the store's
  // version before the save has succeeded, and reading it anew would raise the lower limit after a
  // failed attempt.
  const [minVersion] = useState(() => (taskStore.state.isEditMode ? taskStore.state.version : undefined))
  const [saving, setSaving] = useState(false)
  const isShown = useRef(true)
  useEffect(() => {
    // React may clean up an effect and run it again on the same component, as StrictMode does in
    // development. The initial value alone would then leave the flag at false.
    isShown.current = true
    taskStore.collectParameters()
    return () => {
      isShown.current = false
    }
  }, [])

  // Reads the form when it is called, so a name or description that isn't saved yet already goes
  // into the draft.
  const draft = () =>
    draftManifest(form.getFieldsValue(), taskStore.state.globalParams, taskStore.state.outputParameters)

  const save = async () => {
    setSaving(true)
    try {
      // A field that fails its rules rejects here, before the store is touched.
      const values = await form.validateFields()
      const unsupported = values.browserEngine === 'drissionpage' ? taskStore.getDrissionPageUnsupportedNodes() : []
      // The finally block still runs on this return, so the dialog can be used again. The form
      // keeps its values, and the user can pick the other engine.
      if (unsupported.length > 0) return void appToast.error(engineRefusal(unsupported))
      // saveTask takes no values, so they have to be in the store before it is called.
      writeValues(values)
      taskStore.collectParameters()
      await taskStore.saveTask()
      appToast.success('保存成功')
      // The dialog may have gone while the task was being saved. The success message is still
      // shown, but the callbacks are left alone.
      if (!isShown.current) return
      onClose()
      onSuccess()
    } catch {
      // A field shows its own failure, and the store has logged any other.
      appToast.error('保存失败')
    } finally {
      setSaving(false)
    }
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="保存"
      description="确认应用信息、版本与执行配置后保存。"
      width={900}
      dismissible={false}
      busy={saving}
      onSubmit={save}
      bodyClassName="max-h-[60vh]"
      footer={
        <>
          <Button disabled={saving} onClick={onClose}>
            取消
          </Button>
          <Button type="submit" variant="primary" loading={saving}>
            保存
          </Button>
        </>
      }
    >
      <TaskFlowForm form={form} layout="horizontal">
        <TaskFlowField name="icon" label="应用图标">
          <IconSelector />
        </TaskFlowField>
        <TaskFlowField name="name" label="应用名称" rules={[{ required: true, message: '请输入应用名称' }]}>
          <Input placeholder="输入应用名称" />
        </TaskFlowField>
        <TaskFlowField name="baseUrl" label="初始网页" rules={[{ required: true, message: '请输入初始网页' }]}>
          <Input placeholder="输入初始网页" />
        </TaskFlowField>
        <TaskFlowField name="description" label="应用描述">
          <Textarea rows={2} placeholder="输入应用描述" />
        </TaskFlowField>
        <TaskFlowField name="introduction" label="应用介绍">
          <IntroductionEditor />
        </TaskFlowField>
        <TaskFlowField name="version" label="版本号" rules={[{ required: true, message: '请输入版本号' }]}>
          <VersionInput minVersion={minVersion} />
        </TaskFlowField>
        <TaskFlowField name="versionDesc" label="版本介绍">
          <Textarea rows={2} placeholder="输入版本介绍" />
        </TaskFlowField>
        <TaskFlowField name="manifest" label="应用清单" rules={[{ validator: validateOptionalJson }]}>
          <ManifestEditor draft={draft} />
        </TaskFlowField>
        <TaskFlowField name="browserEngine" label="执行引擎">
          <TaskFlowSelect options={ENGINES} className="w-56" />
        </TaskFlowField>
      </TaskFlowForm>
    </Dialog>
  )
}

/**
 * Whatever else the form field passes down goes to the group around the editor, which itself gets
 * only the value, the callback and a height.
 */
const IntroductionEditor = ({ value, onChange, ...group }: Pick<RichTextEditorProps, 'value' | 'onChange'>) => (
  <ControlGroup {...group}>
    <RichTextEditor value={value} onChange={onChange} height={220} />
  </ControlGroup>
)
