import { chromeEnvironmentStore } from '../../shell/stores/chrome-environment-store'
import { Button } from '../../ui'
import { ChromeMissingDialog } from '../window/chrome-missing-dialog'
import { WindowControls } from '../window/window-controls'
import { Group, Line } from './specimen'

/** What a window with a frame of its own, or a machine with Chrome, never shows. */
export const Frame = () => (
  <Group id="frame" title="窗口">
    <Line title="WindowControls">
      <WindowControls />
    </Line>
    <Line title="ChromeMissingDialog">
      <Button onClick={() => chromeEnvironmentStore.setDialogOpen(true)}>缺少 Chrome</Button>
      <ChromeMissingDialog />
    </Line>
  </Group>
)
