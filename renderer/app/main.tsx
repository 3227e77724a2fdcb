import '../ui/theme.css'
import { setDefaultOptions } from 'date-fns'
import { zhCN } from 'date-fns/locale'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { createHashRouter } from 'react-router'
import { pageGlobals } from '../shell/bridge/bridge'
import { registerCustomIcons } from '../shell/icons'
import { AppContent } from './app-content'
import { logPageErrors } from './page-log'
import { routers } from './routes'
import { startStores } from './start-stores'

const root = document.getElementById('root')
if (!root) throw new Error('The page has no root element')

logPageErrors()
// A reload has forgotten that the cloud confirmed the login, so every start passes the gate. The workbench needs none.
if (!location.hash.startsWith('#/test')) history.replaceState(null, '', '#/')

// The workbench also opens in a plain browser, where there is no program to ask.
if (pageGlobals().genericChannelBridge) startStores()
registerCustomIcons()
setDefaultOptions({ locale: zhCN })

createRoot(root).render(
  <StrictMode>
    <AppContent router={createHashRouter(routers)} />
  </StrictMode>,
)
