/*
 * Opens each kind of layer and feedback from a button: dialogs, a sheet, a popover, a tooltip,
 * confirmations and toasts. The dialogs and the sheet are controlled by one state value that names
 * the open layer, so two of them can't be open together. They share one change handler that clears
 * that value. Confirmations and toasts are called as functions and keep no state here.
 */
import { useState } from 'react'
import { confirm } from '../../shell/feedback/confirm'
import { appToast } from '../../shell/feedback/toast'
import { DatePicker } from '../../shell/forms/date-picker'
import { MultiSelect } from '../../shell/forms/multi-select'
import { Button, Dialog, DialogLoadingBoundary, FormRow, Input, Popover, Sheet, Textarea, Tooltip } from '../../ui'
import { Group, Line, LONG_NAME } from './specimen'

/**
 * Twenty options, from 技能 1 to 技能 20, since place counts from zero; enough for a long list inside
 * a dialog.
 */
const SKILLS = Array.from({ length: 20 }, (_, place) => `技能 ${place + 1}`).map(label => ({ value: label, label }))

export function Layers() {
  // Undefined means that all are closed. 'dialog' and 'busy' open the same Dialog and differ only
  // in the busy flag, the disabled cancel button and the loading save button. A new layer needs a
  // name here and an open check of its own.
  const [open, setOpen] = useState<'dialog' | 'busy' | 'loading' | 'sheet'>()
  // The day and the skills live in this component and so keep their values after the dialog
  // closes. The name and description fields are uncontrolled and only start from their default
  // values.
  const [day, setDay] = useState('')
  const [skills, setSkills] = useState<string[]>([])
  const close = () => setOpen(undefined)
  // Only a request to close is acted on. A request to open is ignored, because the buttons alone
  // decide which layer opens and a bare true would not say which one.
  const shared = { onOpenChange: (next: boolean) => !next && close() }
  return (
    <Group id="layers" title="浮层与反馈">
      <Line title="Dialog, Sheet">
        <Button onClick={() => setOpen('dialog')}>打开对话框</Button>
        <Button onClick={() => setOpen('busy')}>保存中的对话框</Button>
        <Button onClick={() => setOpen('loading')}>加载中的对话框</Button>
        <Button onClick={() => setOpen('sheet')}>打开侧栏</Button>
        <Dialog
          {...shared}
          open={open === 'dialog' || open === 'busy'}
          title="编辑伙伴"
          description="名称和说明会显示给所有使用者。"
          busy={open === 'busy'}
          onSubmit={() => {
            // No field is read or stored here: submitting only shows the toast and clears the open
            // layer.
            appToast.success('伙伴信息已保存')
            close()
          }}
          footer={
            <>
              <Button disabled={open === 'busy'} onClick={close}>
                取消
              </Button>
              <Button variant="primary" type="submit" loading={open === 'busy'}>
                保存
              </Button>
            </>
          }
        >
          <div className="flex flex-col gap-4">
            <FormRow label="名称" required>
              <Input defaultValue="华东客户回访" />
            </FormRow>
            <FormRow label="说明">
              <Textarea defaultValue="每周一汇总上周的回访记录，找出需要跟进的客户。" />
            </FormRow>
            <FormRow label="技能">
              <MultiSelect options={SKILLS} value={skills} onValueChange={setSkills} />
            </FormRow>
            <FormRow label="上线日期">
              <DatePicker value={day} onValueChange={setDay} />
            </FormRow>
          </div>
        </Dialog>
        <Dialog {...shared} open={open === 'loading'} title={LONG_NAME}>
          <DialogLoadingBoundary loading label="正在加载数字伙伴">
            {null}
          </DialogLoadingBoundary>
        </Dialog>
        <Sheet {...shared} open={open === 'sheet'} title="运行详情" description="今天 09:24 开始" width={560}>
          <p className="text-base">{LONG_NAME}</p>
        </Sheet>
      </Line>
      <Line title="Popover, Tooltip">
        <Popover trigger={<Button>打开浮层</Button>} width={240} label="示例">
          浮层里可以放任意内容，点击别处或按 Escape 关闭。
        </Popover>
        <Tooltip content={LONG_NAME}>
          <Button variant="ghost">悬停查看说明</Button>
        </Tooltip>
      </Line>
      <Line title="confirm">
        <Button
          onClick={() =>
            confirm({
              title: '退出登录？',
              description: '正在运行的应用会停止，本机的会话记录会保留。',
              confirmLabel: '退出',
            })
          }
        >
          普通确认
        </Button>
        <Button
          onClick={() => {
            // The returned promise is dropped on purpose, so that the second question below is
            // asked in the same click instead of after the first is answered.
            void confirm({
              title: '删除这位伙伴？',
              description: `“${LONG_NAME}”的会话和知识会一起删除，无法恢复。`,
              confirmLabel: '删除',
              intent: 'destructive',
              // Never resolves: it rejects after 800 ms with a message meant for the user, which
              // leaves time to see the pending state before the failure.
              onConfirm: () =>
                new Promise((_, reject) => setTimeout(() => reject(new Error('伙伴正在运行应用，请先停止。')), 800)),
            })
            // Runs at once, long before the 800 ms are over, so two questions are outstanding
            // together.
            void confirm({ title: '第二个问题' })
          }}
        >
          会失败的删除
        </Button>
      </Line>
      <Line title="appToast">
        <Button onClick={() => appToast.success('伙伴信息已保存')}>成功</Button>
        <Button onClick={() => appToast.error('无法连接服务，请检查网络后重试。')}>失败</Button>
        <Button onClick={() => appToast.warning(LONG_NAME)}>警告</Button>
        <Button onClick={() => appToast.info('新版本正在后台下载')}>信息</Button>
        <Button onClick={() => appToast.loading('正在登录…', { id: 'auth', duration: 4000 })}>进行中</Button>
      </Line>
    </Group>
  )
}
