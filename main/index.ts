import { createChromiumShell } from '../platform/desktop-shell/chromium'
import { installDesktopShell } from '../platform/desktop-shell/main'
import { applyAppStorageEnvironment, getAppStorageLayout } from './store/storage-layout'

installDesktopShell(createChromiumShell({}))
applyAppStorageEnvironment(getAppStorageLayout())
process.env.KORVANE_TRACE_ENABLED = 'false'

// Loaded only now: modules read the folders from the environment while they initialise.
const { bootstrapApp } = await import('./shell/bootstrap-app')
bootstrapApp()
