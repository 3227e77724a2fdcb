import { setTimeout as pause } from 'node:timers/promises'
import { NOTICES, type Notice } from '../../../common/sessions/notices'
import { resetClaudeConfigCheck } from '../../config/agent-program/program-config-file'
import type { ChatOptions } from '../backend/backend-types'
import { generateBranchFallbackContext } from './auxiliary-queries'
import { withBranchSummary } from './retry-message'
import type { RunningTurn } from './running-turn'
import type { TurnHost } from './turn-host'
import type { Recovery } from './turn-recovery'

export interface Attempt {
  /** With everything that goes before the user's text, since some of that is told only once. */
  message: string
  options: ChatOptions
}

export type Retry = Exclude<Recovery, { action: 'finish' | 'report' | 'diagnose' }>

const RESTART_PAUSE_MS = 2_000

/** What the user reads while the turn starts again. */
export const RETRY_NOTICES: Readonly<Record<Retry['action'], Notice>> = {
  'resume-fork': NOTICES.restoringContext,
  'start-afresh': NOTICES.restoringContext,
  'repair-configuration': NOTICES.repairingConfiguration,
  'start-program-again': NOTICES.restartingProgram,
}

/** Mends what the attempt stumbled over, and gives the next one. A stop of the turn cuts it short. */
export async function prepareRetry(
  host: TurnHost,
  turn: RunningTurn,
  { message, options }: Attempt,
  retry: Retry,
): Promise<Attempt> {
  const again = (text: string): Attempt => ({ message: text, options: { ...options, isRetry: true } })
  switch (retry.action) {
    case 'resume-fork':
      // The copy of the parent is the session's conversation by now.
      host.branchOrigin = null
      return { message, options }
    case 'start-afresh': {
      const isFork = host.branchOrigin !== null
      forgetConversation(host)
      host.pinnedPreferences = null
      const summary = isFork ? await generateBranchFallbackContext(host, turn.abortController) : null
      return again(summary ? withBranchSummary(summary, message) : withRecoveryContext(host, message))
    }
    case 'repair-configuration':
      // The next start of the program writes the file anew.
      resetClaudeConfigCheck()
      return again(message)
    case 'start-program-again':
      await pause(RESTART_PAUSE_MS, undefined, { signal: turn.abortController.signal }).catch(() => {})
      return again(message)
  }
}

/** The next attempt begins a new one. */
export function forgetConversation(host: TurnHost): void {
  host.sessionId = null
  host.branchOrigin = null
  host.config.onSdkSessionIdCleared?.()
}

const withRecoveryContext = (host: TurnHost, message: string): string => (host.buildRecoveryContext() ?? '') + message
