import { execSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { homedir, userInfo } from 'node:os'

/** What the machine id is read from; tests put other systems in its place. */
export interface MachineFacts {
  platform: NodeJS.Platform
  run(command: string): string
  /** The file's text, or nothing when there is no such file. */
  readFile(path: string): string | undefined
}

const thisMachine: MachineFacts = {
  platform: process.platform,
  run: command => execSync(command, { encoding: 'utf8', windowsHide: true, stdio: ['ignore', 'pipe', 'ignore'] }),
  readFile: path => (existsSync(path) ? readFileSync(path, 'utf8') : undefined),
}

/** An id that stays the same for as long as the system is installed. Stored secrets open only under the same id. */
export function getStableMachineId(machine: MachineFacts = thisMachine): string {
  try {
    const id = readSystemId(machine)
    if (id) return id
  } catch {
    // The account serves instead.
  }
  return `${userInfo().username}:${homedir()}`
}

function readSystemId({ platform, run, readFile }: MachineFacts): string | undefined {
  if (platform === 'darwin') {
    const output = run('ioreg -rd1 -c IOPlatformExpertDevice | grep IOPlatformUUID')
    return /"IOPlatformUUID"\s*=\s*"([^"]+)"/.exec(output)?.[1]
  }
  if (platform === 'win32') {
    const output = run('reg query HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Cryptography /v MachineGuid')
    return /MachineGuid\s+REG_SZ\s+(\S+)/.exec(output)?.[1]
  }
  return (readFile('/var/lib/dbus/machine-id') ?? readFile('/etc/machine-id'))?.trim()
}
