import { readdirSync, readFileSync } from 'node:fs'

/** All that run now. Only Linux tells. */
export function listProcesses(): { pid: number; command: string; environment: string }[] {
  if (process.platform !== 'linux') return []
  return readdirSync('/proc').flatMap(id => {
    const read = (file: string) => readFileSync(`/proc/${id}/${file}`, 'utf8')
    try {
      return { pid: Number(id), command: read('cmdline').replaceAll('\0', ' '), environment: read('environ') }
    } catch {
      return []
    }
  })
}

/** Ends those that name the folder. Chromium writes over its environment, but has its profile in the command. */
export function endProcessesIn(folder: string): void {
  for (const { pid, command, environment } of listProcesses()) {
    try {
      if (command.includes(folder) || environment.includes(folder)) process.kill(pid, 'SIGKILL')
    } catch {
      // It went with its parent.
    }
  }
}
