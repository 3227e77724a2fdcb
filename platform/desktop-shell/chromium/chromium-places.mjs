// Plain JavaScript, since the set-up reads it before anything is built.
import { posix } from 'node:path'

const LINUX_NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge']
const MACOS_NAMES = ['Chromium', 'Google Chrome', 'Microsoft Edge']
const WINDOWS_PROGRAMS = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
]

/** Where a browser that can show the program's windows may lie, the preferred one first. */
export function chromiumPlaces(environment = process.env, platform = process.platform) {
  return [environment.KORVANE_CHROMIUM, ...usualPlaces(environment, platform)].filter(Boolean)
}

function usualPlaces(environment, platform) {
  if (platform === 'darwin') return MACOS_NAMES.map(name => `/Applications/${name}.app/Contents/MacOS/${name}`)
  if (platform === 'win32') {
    const folders = ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA'].flatMap(name => environment[name] || [])
    return WINDOWS_PROGRAMS.flatMap(program => folders.map(folder => `${folder}\\${program}`))
  }
  const folders = (environment.PATH ?? '').split(':').filter(Boolean)
  return LINUX_NAMES.flatMap(name => folders.map(folder => posix.join(folder, name)))
}
