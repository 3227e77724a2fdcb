/*
 * Draws the minimise, maximise and close buttons and sends what they ask to the main process over
 * one channel. Closing may take a detour: if the settings want the question asked, the button only
 * makes it visible, and the dialog calls `operateWindow` later.
 */
import { Minus, Square, X } from 'lucide-react'
import { mainWindow } from '../../../common/ipc/channels/system'
import { call } from '../../shell/bridge/call'
import { settingsStore } from '../../shell/stores/settings-store'
import { cn, IconButton } from '../../ui'

type Operation = 'minimize' | 'maximize' | 'close'

/**
 * A failure is logged and goes no further, so the buttons can ignore the promise. That it resolves
 * doesn't prove that the window obeyed.
 */
export async function operateWindow(type: Operation) {
  try {
    await call(mainWindow.performOperation, { type })
  } catch (error) {
    console.error(`Failed to ${type} window:`, error)
  }
}

/**
 * Reads the setting at the click, so a change counts at once without a subscription.
 */
function closeWindow() {
  if (settingsStore.state.settingData.exit_show_toast) settingsStore.setCloseConfirmModalVisible(true)
  else void operateWindow('close')
}

const look = 'h-9 w-11 rounded-none'

/** The buttons of a window without a frame, as high as the header that they end. */
export const WindowControls = ({ className }: { className?: string }) => (
  <div className={cn('flex', className)}>
    <IconButton
      label="最小化窗口"
      icon={<Minus />}
      tooltipSide="bottom"
      className={look}
      onClick={() => operateWindow('minimize')}
    />
    <IconButton
      label="最大化或还原窗口"
      icon={<Square className="size-3.25!" />}
      tooltipSide="bottom"
      className={look}
      onClick={() => operateWindow('maximize')}
    />
    <IconButton
      label="关闭窗口"
      icon={<X />}
      tooltipSide="bottom"
      className={cn(
        look,
        'enabled:active:bg-destructive-pressed enabled:hover:bg-destructive enabled:hover:text-white',
      )}
      onClick={closeWindow}
    />
  </div>
)
