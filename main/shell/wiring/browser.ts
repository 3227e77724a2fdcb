import { join } from 'node:path'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { PickerSetup } from '../../apps/browser/picker-setup'
import { PlaywrightEngine } from '../../apps/browser/playwright-engine'
import { type BrowserCollaborators, PlaywrightService } from '../../apps/browser/playwright-service'
import { FlowchartWsServer } from '../../apps/designer/designer-server'
import type { AppStorageLayout } from '../../store/storage-layout'
import type { Repositories } from './repositories'

/** The Chrome in which the user signs in to sites and designs flows. */
export function createBrowserServices(
  { settingsRepository }: Repositories,
  { runtimeDir }: AppStorageLayout,
  runs: Omit<BrowserCollaborators, 'engine' | 'designer'>,
) {
  const picker = new PickerSetup(join(desktopShell().app.appPath, 'dist', 'extensions'), runtimeDir, () => designer)
  const engine = new PlaywrightEngine(() => settingsRepository.getSetting().workspace_root_path, picker)
  const designer: FlowchartWsServer = new FlowchartWsServer(engine)
  return { flowchartWsServer: designer, playwrightService: new PlaywrightService({ ...runs, engine, designer }) }
}
