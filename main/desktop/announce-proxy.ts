import { desktopShell } from '../../platform/desktop-shell/main'
import { getProxyEnvVars } from '../config/network-proxy'

/** `npm start` hands it to the local cloud, which asks the provider of the models in this program's place. */
export const announceProxy = (): void => desktopShell().app.tellStarter({ proxy: getProxyEnvVars() })
