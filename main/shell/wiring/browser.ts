/*
 * Wires the browser engine, the picker and the flow designer together and returns the designer's
 * server and the Playwright service. The three need one another in a circle, which one late lookup
 * breaks. Settings and the kind of executor are passed as functions, so they are looked up when
 * asked for and not fixed at start.
 */
import { join } from 'node:path'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { findBrowserProfiles } from '../../apps/browser/browser-profiles'
import { PickerSetup } from '../../apps/browser/picker-setup'
import { PlaywrightEngine } from '../../apps/browser/playwright-engine'
import { type BrowserCollaborators, PlaywrightService } from '../../apps/browser/playwright-service'
import { FlowchartWsServer } from '../../apps/designer/designer-server'
import { findExecutor } from '../../apps/executor/executor-process'
import { closeBrowserProfiles } from '../../permissions/fence/closed-places'
import { runtimeResourcesRoot } from '../../store/resources'
import type { AppStorageLayout } from '../../store/storage-layout'
import type { Repositories } from './repositories'

/** The Chrome in which the user signs in to sites and designs flows. */
export function createBrowserServices(
  { settingsRepository }: Repositories,
  storage: AppStorageLayout,
  runs: Omit<BrowserCollaborators, 'engine' | 'designer'>,
) {
  const workspaceRoot = () => settingsRepository.getSetting().workspace_root_path
  // Takes a function, so the profiles can be searched for under the workspace root that is set at
  // that moment.
  closeBrowserProfiles(() => findBrowserProfiles(storage, workspaceRoot()))
  const { appPath } = desktopShell().app
  // The designer needs the engine and the engine needs this picker. The arrow may run only after
  // designer is assigned below; an earlier call would throw a ReferenceError.
  const picker = new PickerSetup(join(appPath, 'dist', 'extensions'), storage.runtimeDir, () => designer)
  const hasForeignExecutor = () => !findExecutor(runtimeResourcesRoot(), appPath).isScript
  const engine = new PlaywrightEngine(workspaceRoot, picker, hasForeignExecutor)
  const designer: FlowchartWsServer = new FlowchartWsServer(engine)
  return { flowchartWsServer: designer, playwrightService: new PlaywrightService({ ...runs, engine, designer }) }
}
