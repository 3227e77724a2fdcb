import type { PageGlobals } from '../common/ipc/window'
import { expose, initialData } from '../platform/desktop-shell/bridge'
import { genericChannelBridge } from './generic-channel-bridge'
import { pageHelpers, shellToolkitBridge } from './page-helpers'
import * as serviceApis from './service-apis'

const globals: PageGlobals = {
  // The main process puts them there for each page that runs this script.
  installationSettings: initialData.installationSettings as PageGlobals['installationSettings'],
  genericChannelBridge,
  shellToolkitBridge,
  api: pageHelpers,
  ...serviceApis,
}
for (const [name, object] of Object.entries(globals)) expose(name, object)
