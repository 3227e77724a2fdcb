import { execFile } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { promisify } from 'node:util'

export interface RunningProcess {
  pid: number
  parentPid: number
  commandLine: string
}

const run = promisify(execFile)
const MAX_OUTPUT = 64 * 1024 * 1024

/** The processes that this user can see. */
export function listProcesses(): Promise<RunningProcess[]> {
  if (process.platform === 'linux') return listFromProc()
  return process.platform === 'win32' ? listWithPowerShell() : listWithPs()
}

/** Asks a process to end. Fails when it is gone already or belongs to somebody else. */
export function terminate(pid: number): void {
  process.kill(pid, 'SIGTERM')
}

/** Exact, where `ps` rewrites line breaks and other scripts than Latin. */
async function listFromProc(): Promise<RunningProcess[]> {
  const pids = (await readdir('/proc')).filter(name => /^\d+$/.test(name))
  const found = await Promise.all(
    pids.map(async pid => {
      try {
        const [stat, args] = await Promise.all([
          readFile(`/proc/${pid}/stat`, 'utf8'),
          readFile(`/proc/${pid}/cmdline`, 'utf8'),
        ])
        // The program's name stands in brackets and may hold anything. State and parent follow it.
        const parentPid = Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1])
        return [{ pid: Number(pid), parentPid, commandLine: args.replaceAll('\0', ' ').trim() }]
      } catch {
        // It ended while the list was being read.
        return []
      }
    }),
  )
  return found.flat()
}

async function listWithPs(): Promise<RunningProcess[]> {
  return parseLines(await run('ps', ['-A', '-ww', '-o', 'pid=,ppid=,args='], { maxBuffer: MAX_OUTPUT }))
}

async function listWithPowerShell(): Promise<RunningProcess[]> {
  const script = [
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    `Get-CimInstance Win32_Process | ForEach-Object { '{0} {1} {2}' -f $_.ProcessId, $_.ParentProcessId, $_.CommandLine }`,
  ].join('; ')
  const args = ['-NoProfile', '-NonInteractive', '-Command', script]
  return parseLines(await run('powershell.exe', args, { maxBuffer: MAX_OUTPUT, windowsHide: true }))
}

const parseLines = ({ stdout }: { stdout: string }): RunningProcess[] =>
  [...stdout.matchAll(/^\s*(\d+)\s+(\d+)\s+(.*)$/gm)].map(([, pid, parentPid, commandLine = '']) => ({
    pid: Number(pid),
    parentPid: Number(parentPid),
    commandLine: commandLine.trim(),
  }))
