import { resolve } from 'node:path'
import { createChromiumShell } from '../platform/desktop-shell/chromium'
import { installDesktopShell } from '../platform/desktop-shell/main'
import { closeInheritedFiles, takeOwnSecrets } from '../platform/own-secrets'
import { applyAppStorageEnvironment, getAppStorageLayout } from './store/storage-layout'

closeInheritedFiles()
takeOwnSecrets()
// The built program lies in dist/main.
const appPath = resolve(import.meta.dirname, '../..')
installDesktopShell(createChromiumShell({ appPath }))
applyAppStorageEnvironment(getAppStorageLayout())
process.env.KORVANE_TRACE_ENABLED = 'false'

// Loaded only now: modules read the folders from the environment while they initialise.
const { bootstrapApp } = await import('./shell/bootstrap-app')
bootstrapApp()
