import { host } from '../../../platform/commands/host'
import { quoteShellArgument } from '../../../platform/commands/shell/quote'
import { sha256 } from '../../../platform/sha256'
import type { PromptDecision } from '../checks/check-types'
import { readLiteralCommand } from './literal-command'

const APPROVAL_TTL_SECONDS = 120

type AdminPrompt = Required<
  Pick<PromptDecision, 'description' | 'appName' | 'reason' | 'impact' | 'rememberForMinutes'>
>

/** The few commands that may run with administrator rights, as the user is asked for them. */
export function classifyAdminApproval(text: string): PromptDecision | undefined {
  const command = text.trim()
  const prompt = describePrivilegedCommand(command)
  return (
    prompt && {
      promptType: 'admin_approval',
      command,
      ...prompt,
      requiresSystemPrompt: host.platform === 'darwin',
      commandHash: hashCommand(command),
      approvalTtlSeconds: APPROVAL_TTL_SECONDS,
    }
  )
}

export const validatePrivilegedPolicy = (command: string): { allowed: boolean; reason?: string } =>
  describePrivilegedCommand(command.trim())
    ? { allowed: true }
    : {
        allowed: false,
        reason:
          'Privileged execution policy only allows brew cask install/upgrade and installer -pkg -target / commands',
      }

/** Everything in the text would run with these rights, so it must be one of the commands and nothing besides. */
function describePrivilegedCommand(command: string): AdminPrompt | undefined {
  if (!/^(?:brew|installer)\s/i.test(command)) return undefined
  const words = readLiteralCommand(command)
  if (!words || words.some(word => word.hasWildcard)) return undefined
  const [name, first, second, third, fourth, ...rest] = words.map(word => word.text.toLowerCase())
  if (name === 'installer') {
    const isWholeCommand = rest.length === 0 && first === '-pkg' && second && third === '-target' && fourth === '/'
    return isWholeCommand ? INSTALLER_PROMPT : undefined
  }
  return second === '--cask' && third ? describeCask(first, third) : undefined
}

const INSTALLER_PROMPT: AdminPrompt = {
  description: 'Admin approval required for macOS installer package',
  appName: 'Installer Package',
  reason: 'The installer writes files to protected system locations.',
  impact: 'May install system services, app files, or startup items.',
  rememberForMinutes: 5,
}

function describeCask(action: string | undefined, cask: string): AdminPrompt | undefined {
  const common = { appName: toDisplayName(cask), rememberForMinutes: 10 }
  if (action === 'install') {
    return {
      ...common,
      description: `Admin approval required for cask install: ${cask}`,
      reason: 'Homebrew needs admin access to complete post-install steps.',
      impact: 'May install files in /Applications and system-managed directories.',
    }
  }
  if (action !== 'upgrade') return undefined
  return {
    ...common,
    description: `Admin approval required for cask upgrade: ${cask}`,
    reason: 'Homebrew needs admin access to replace app files in protected locations.',
    impact: 'May replace app binaries in /Applications and system-managed directories.',
  }
}

/** "visual-studio-code" is "Visual Studio Code". */
export const toDisplayName = (token: string): string =>
  token.replace(/[-_]/g, ' ').replace(/[\p{L}\p{N}]+/gu, word => word.charAt(0).toUpperCase() + word.slice(1))

/** SHA-256, hexadecimal. */
export const hashCommand = (command: string): string => sha256(command)

/**
 * Has macOS ask for the administrator's password and run the command as root. Homebrew itself refuses to run as root,
 * so this helps installer packages only.
 */
export function wrapCommandForMacAdminPrompt(command: string): string {
  // AppleScript knows no other escapes: "$" stays as it is.
  const text = command.replace(/[\\"]/g, '\\$&')
  return `osascript -e ${quoteShellArgument(`do shell script "${text}" with administrator privileges`)}`
}
