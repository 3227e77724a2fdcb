import { quoteForBashSingleArg } from '../../../platform/commands/shell/quote'
import type { RewrittenInput, ToolInput } from '../checks/check-types'
import { looksLikePowerShell, unwrapPowerShellCommand } from '../commands/powershell-text'

/** The agent's shell on Windows is Bash, so what is written for PowerShell is handed to PowerShell. */
export function rewritePowerShellCommandForWindows(input: ToolInput): RewrittenInput {
  const command = typeof input.command === 'string' ? input.command.trim() : ''
  const callsPowerShell = /^(?:powershell|pwsh)(?:\.exe)?\s/i.test(command) || Boolean(unwrapPowerShellCommand(command))
  if (!command || callsPowerShell || !looksLikePowerShell(command)) return { modified: false, input }
  const rewritten = `powershell.exe -NoProfile -NonInteractive -Command ${quoteForBashSingleArg(command)}`
  return { modified: true, input: { ...input, command: rewritten } }
}

// A line break is a boundary itself, so the blanks behind a boundary stop before the next one.
const BOUNDARY = String.raw`(?:^|&&|\|\||;|\n)[^\S\n]*`

const HIGH_RISK = [
  new RegExp(
    `${BOUNDARY}(?:sudo|su|runas|rm|rmdir|del|erase|format|diskpart|dd|mkfs|fdisk|parted|reboot|shutdown|halt|poweroff|kill|killall|pkill|taskkill)\\b`,
    'i',
  ),
  new RegExp(`${BOUNDARY}git\\s+(?:push|clean|rebase|reset\\s+--hard)\\b`, 'i'),
  /\b(?:remove-item|format-volume|stop-computer|restart-computer)\b/i,
  /yarn\s+global/i,
  /(?:winget|choco|scoop)\s+install/i,
]

/** Commands that change the machine when one of the options follows in the same line. */
const HIGH_RISK_WITH_OPTION = [
  { command: /p?npm\s+(?:install|add)/i, option: /\s-g\b|--global/i },
  { command: /(?:pip3?|python3?\s+-m\s+pip)\s+install/i, option: /--user/i },
]

/** Whether a command needs the user's word on Windows, which has no sandbox. */
export function isHighRiskWindowsCommandWithoutSandbox(command: string): boolean {
  if (HIGH_RISK.some(pattern => pattern.test(command))) return true
  return command.split('\n').some(line =>
    HIGH_RISK_WITH_OPTION.some(risk => {
      const start = line.search(risk.command)
      return start !== -1 && risk.option.test(line.slice(start))
    }),
  )
}
