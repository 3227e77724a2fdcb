import type { ai } from '../../common/ipc/channels/ai'
import type { SessionHeader } from '../../common/sessions/session-types'
import { getSessionStateStore } from '../config/sessions/session-state-store'
import type { Handlers, RequestContext } from '../desktop/handle-family'
import { partnerCodeOf } from '../sessions/records/managed-session'

type AiHandlers = Handlers<typeof ai>

/** Their first argument names a session. */
const SESSION_CHANNELS = [
  'getSession',
  'getStoredSession',
  'deleteSession',
  'sendMessage',
  'cancelProcessing',
  'getPendingPermissions',
  'respondToPermission',
  'getPendingUserInputRequest',
  'respondToUserInput',
  'renameSession',
  'archiveSession',
  'setThinkingLevel',
  'setSessionPermissionMode',
  'setSessionModel',
] as const satisfies readonly (keyof AiHandlers)[]

/**
 * Conversations stay on the machine when their account signs out. Pages reach only those whose partner stands in the
 * last list of the account that is signed in.
 */
export function limitToAccount(handlers: AiHandlers, hasPartner: (wkpCode: string) => boolean): AiHandlers {
  const isOwn = (session: Pick<SessionHeader, 'businessWorkspaceCode' | 'agentId'>, isListed = hasPartner) => {
    const wkpCode = partnerCodeOf(session)
    return !wkpCode || isListed(wkpCode)
  }
  const ownOf = <Listed extends Parameters<typeof isOwn>[0]>(sessions: Listed[]): Listed[] => {
    // Thousands of sessions have a few partners.
    const answers = new Map<string, boolean>()
    const isListed = (code: string) => answers.get(code) ?? answers.set(code, hasPartner(code)).get(code) === true
    return sessions.filter(session => isOwn(session, isListed))
  }
  const check = (sessionId: string | undefined) => {
    const header = sessionId && getSessionStateStore().loadSessionConfigById(sessionId)
    if (header && !isOwn(header)) throw new Error(`Session ${sessionId} not found`)
  }
  const checked = SESSION_CHANNELS.map(name => [
    name,
    (context: RequestContext, sessionId: string, ...rest: unknown[]) => {
      check(sessionId)
      return Reflect.apply(handlers[name], undefined, [context, sessionId, ...rest])
    },
  ])
  return {
    ...handlers,
    ...Object.fromEntries(checked),
    getSessions: async (context, workspaceId) => ownOf(await handlers.getSessions(context, workspaceId)),
    async getSessionsPage(context, workspaceId, options) {
      const page = await handlers.getSessionsPage(context, workspaceId, options)
      return { ...page, items: ownOf(page.items) }
    },
    createSession(context, workspaceId, options) {
      // A branch begins with a copy of its parent's messages.
      check(options?.branchFromSessionId)
      return handlers.createSession(context, workspaceId, options)
    },
    followUpLocalProductTask(context, input) {
      check(input.sessionId)
      return handlers.followUpLocalProductTask(context, input)
    },
  }
}
