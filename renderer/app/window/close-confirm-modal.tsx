/*
 * Lets the user choose between the tray and quitting, and whether to be asked again. The choice
 * doesn't travel with the close request: it is stored in the settings first, and only then is the
 * window told to close. Fields and buttons are locked while this runs.
 */
import { useState } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import { settingsStore } from '../../shell/stores/settings-store'
import { Button, Checkbox, Dialog, RadioGroup } from '../../ui'
import { NO_TRAY_REASON } from './frame'
import { operateWindow } from './window-controls'

/** Asks what closing the window means. Each time it opens, it begins with what is stored. */
export function CloseConfirmModal() {
  // Unmounting the question while it is hidden is what makes its `useState` calls read the
  // settings afresh at the next opening.
  const visible = usePageState(settingsStore, ({ closeConfirmModalVisible }) => closeConfirmModalVisible)
  return visible && <CloseQuestion />
}

const hide = () => settingsStore.setCloseConfirmModalVisible(false)

function CloseQuestion() {
  const hasTray = usePageState(settingsStore, state => state.hasTray)
  const [toTray, setToTray] = useState(settingsStore.state.settingData.minimize_to_tray)
  // The setting says the opposite, whether to ask, so a ticked box passes false to
  // `setExitShowToast`.
  const [neverAgain, setNeverAgain] = useState(false)
  const [pending, setPending] = useState(false)

  const close = async () => {
    setPending(true)
    // The main process reads both settings when the window closes.
    await settingsStore.setExitShowToast(!neverAgain)
    // Without a tray the group shows 'quit' whatever `toTray` holds. Storing that would overwrite
    // a wish the user couldn't express here, so the setting is left alone.
    if (hasTray) await settingsStore.setMinimizeToTray(toTray)
    // Comes before the close request, so that a page living on in the tray doesn't return with the
    // question still open.
    hide()
    await operateWindow('close')
  }

  return (
    <Dialog
      open
      onOpenChange={hide}
      title="关闭应用"
      width={380}
      closeButton={false}
      dismissible={false}
      busy={pending}
      onSubmit={close}
      footer={
        <>
          <Button disabled={pending} onClick={hide}>
            取消
          </Button>
          <Button type="submit" variant="primary" loading={pending}>
            {pending ? '处理中…' : '确定'}
          </Button>
        </>
      }
    >
      <RadioGroup
        aria-label="关闭应用"
        value={hasTray && toTray ? 'tray' : 'quit'}
        onValueChange={value => setToTray(value === 'tray')}
        disabled={pending}
        options={[
          { value: 'tray', label: '最小化到系统托盘', disabled: !hasTray, description: !hasTray && NO_TRAY_REASON },
          { value: 'quit', label: '退出应用' },
        ]}
      />
      <Checkbox className="mt-5" checked={neverAgain} onCheckedChange={setNeverAgain} disabled={pending}>
        不再提示
      </Checkbox>
    </Dialog>
  )
}
