/*
 * Asks reg.exe, synchronously and for at most 1.5 seconds, for one registry value and picks the
 * name out of the printed text. A failed query or a missing entry gives undefined, not an error.
 */
import { execFileSync } from 'node:child_process'
import { desktopShell } from '../../platform/desktop-shell/main'

const KEY = 'HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion'

let cached: { name: string | undefined } | undefined

const queryRegistry = (args: readonly string[]): string =>
  execFileSync('reg.exe', args, {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
    timeout: 1500,
    windowsHide: true,
  })

/** "Windows Server 2022 Standard" and the like; nothing on other systems. The registry is asked once. */
export function readWindowsProductName(query = queryRegistry): string | undefined {
  if (desktopShell().app.platform !== 'win32') return undefined
  // The wrapper object makes a failed lookup count as an answer too: { name: undefined } is not
  // nullish, so ??= does not ask again.
  cached ??= { name: askProductName(query) }
  return cached.name
}

function askProductName(query: typeof queryRegistry): string | undefined {
  try {
    const lines = query(['query', KEY, '/v', 'ProductName']).split(/\r?\n/)
    const line = lines.map(text => text.trim()).find(text => text.startsWith('ProductName'))
    // "ProductName    REG_SZ    Windows Server 2022 Standard" splits into three parts at runs of
    // two or more spaces; single spaces inside the name survive.
    return line?.split(/\s{2,}/).at(-1) || undefined
  } catch {
    return undefined
  }
}
