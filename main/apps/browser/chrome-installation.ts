import { existsSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, posix, win32 } from 'node:path'
import type { ChromeEnvironmentInfo } from '../../../common/apps/chrome-environment'
import { pageSettings } from '../../config/endpoints'

/** Where Chrome usually lies, the best place first. */
export function chromeCandidates(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv, home: string): string[] {
  if (platform === 'win32') {
    const folders = ['LOCALAPPDATA', 'PROGRAMFILES', 'PROGRAMFILES(X86)'].flatMap(name => environment[name] || [])
    return folders.map(folder => win32.join(folder, 'Google', 'Chrome', 'Application', 'chrome.exe'))
  }
  if (platform === 'darwin') {
    const program = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'
    return [program, posix.join(home, program)]
  }
  // Debian knows Chromium only by the last name.
  return ['google-chrome', 'google-chrome-stable', 'chromium-browser', 'chromium'].map(name => `/usr/bin/${name}`)
}

/** The user's own Chrome, in which apps run; an empty text without one. */
export const resolveLocalChromeExecutable = (): string =>
  chromeCandidates(process.platform, process.env, homedir()).find(path => existsSync(path)) ?? ''

export function getChromeEnvironmentInfo(executablePath = resolveLocalChromeExecutable()): ChromeEnvironmentInfo {
  return {
    installed: executablePath !== '',
    executablePath: executablePath || null,
    version: executablePath ? installedVersion(dirname(executablePath)) : null,
    downloadUrl: pageSettings().chromeDownloadUrl,
  }
}

/** On Windows each version has a folder beside the program. Elsewhere there is none. */
function installedVersion(folder: string): string | null {
  try {
    const versions = readdirSync(folder, { withFileTypes: true })
      .filter(entry => entry.isDirectory() && /^\d+(\.\d+)+$/.test(entry.name))
      .map(entry => entry.name)
    return versions.sort((a, b) => b.localeCompare(a, 'en', { numeric: true }))[0] ?? null
  } catch {
    return null
  }
}
