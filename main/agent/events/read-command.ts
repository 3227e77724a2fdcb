import type { SimpleCommand } from '../../../platform/commands/shell/nodes'
import { parseShell } from '../../../platform/commands/shell/parser'
import { looksLikePowerShell } from '../../permissions/commands/powershell-text'
import { extractPowerShellReadTarget } from '../../permissions/commands/powershell-validator'

/** A shell command that only reads a file, or some lines of it. */
export interface ReadCommandInfo {
  filePath: string
  startLine?: number
  endLine?: number
  /** The whole command, with the shell that was called to run it. */
  originalCommand: string
}

type ReadTarget = Omit<ReadCommandInfo, 'originalCommand'>

/** Recognises cat, head, tail and "sed -n" on one file, and the reading cmdlets of PowerShell. */
export function parseReadCommand(command: string): ReadCommandInfo | undefined {
  const target = readTargetOf(command)
  return target && { ...target, originalCommand: command }
}

function readTargetOf(command: string): ReadTarget | undefined {
  const filePath = looksLikePowerShell(command) ? extractPowerShellReadTarget(command) : undefined
  if (filePath) return { filePath }

  const simpleCommand = onlyCommandIn(command)
  const name = simpleCommand?.name?.text
  if (!simpleCommand || !name) return undefined
  const args = (simpleCommand.suffix ?? []).flatMap(item => (item.type === 'Word' ? [item.text] : []))
  if (/^(?:\/bin\/)?(?:zsh|bash|sh)$/.test(name)) {
    const innerCommand = innerCommandOf(args)
    return innerCommand ? readTargetOf(innerCommand) : undefined
  }
  return READERS.get(name)?.(args)
}

function onlyCommandIn(command: string): SimpleCommand | undefined {
  try {
    const [first, ...others] = parseShell(command).commands
    return first?.type === 'Command' && others.length === 0 ? first : undefined
  } catch {
    return undefined
  }
}

/** What a shell was given to run, as in "bash -lc 'cat notes'". */
function innerCommandOf(args: readonly string[]): string | undefined {
  const flag = args.findIndex((arg, index) => /^-\w*c$/.test(arg) && args[index + 1])
  return flag < 0 ? undefined : args[flag + 1]
}

const READERS: ReadonlyMap<string, (args: readonly string[]) => ReadTarget | undefined> = new Map([
  [
    'cat',
    ([filePath, ...others]) =>
      filePath && !filePath.startsWith('-') && others.length === 0 ? { filePath } : undefined,
  ],
  ['sed', parseSedCommand],
  [
    'head',
    args => {
      const read = countAndFileOf(args)
      return read && { filePath: read.filePath, startLine: 1, endLine: read.count }
    },
  ],
  [
    'tail',
    args => {
      const read = countAndFileOf(args)
      return read && { filePath: read.filePath }
    },
  ],
])

/** "-n 10 file" or "-10 file". */
function countAndFileOf([flag = '', ...rest]: readonly string[]): { count: number; filePath: string } | undefined {
  const [count, filePath, ...others] = flag === '-n' ? rest : [/^-(\d.*)/.exec(flag)?.[1], ...rest]
  const lines = Number.parseInt(count ?? '', 10)
  return filePath && others.length === 0 && lines >= 0 ? { count: lines, filePath } : undefined
}

/** "-n 10,20p file" or "-n 10p file". */
function parseSedCommand([flag, script = '', filePath]: readonly string[]): ReadTarget | undefined {
  const [, start, end = start] = /^'?(\d+)(?:,(\d+))?p'?$/.exec(script) ?? []
  return flag === '-n' && filePath && start ? { filePath, startLine: Number(start), endLine: Number(end) } : undefined
}
