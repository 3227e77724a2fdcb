import { stat } from 'node:fs/promises'
import type { FileResourceRef } from '../../../common/knowledge/file-resources'
import type { ErrorCode } from '../../../common/sessions/error-definitions'
import type { StoredAttachment } from '../../../common/sessions/session-types'
import type { ChatOptions } from '../../agent/backend/backend-types'
import { resolveSessionConnection } from '../../agent/creation/backend-context'
import { getLlmProviderCapabilities } from '../../config/llm/provider-capabilities'
import { summarizeRuntimeHookError } from '../records/log-text'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import { sessionRuntimeHooks } from '../session-runtime-hooks'
import { type ContentRun, sessionIdentity } from './content-run'
import { classifyFileResourceOperation, declaresPersistentOutput } from './file-intents'
import type { QueuedMessage } from './turn-fields'
import type { TurnState } from './turn-state'
import type { TurnStep } from './turn-step'

interface Services {
  contentRun: ContentRun
  turnState: TurnState
}

type TurnFiles = Pick<
  ChatOptions,
  'fileResources' | 'fileResourceOperation' | 'nativeFileInputs' | 'nativeFileInputIssues'
>

/** Gives the turn the files that it may use, and a content run when it will make some that stay. */
export async function prepareTurnFiles(
  services: Services,
  session: ManagedSession,
  { message, storedAttachments = [] }: QueuedMessage,
  turnId: string,
  step: TurnStep,
): Promise<TurnFiles> {
  const hooks = sessionRuntimeHooks()
  const { rootExecutionRunId: _, ...context } = services.contentRun.fileResourceRuntimeContext(session)
  const resolve = (text: string, attachments: StoredAttachment[]) =>
    step(hooks.resolveTurnFileResources({ ...context, message: text, storedAttachments: attachments }))

  const own = await resolve(message, storedAttachments)
  if (own.length < storedAttachments.length) {
    throw new Error('有的文件无法读取。请重新添加文件，然后再发一次。')
  }
  const uploads = storedAttachments.length > 0 ? [] : await step(availableUploads(session))
  const earlier = uploads.length > 0 ? await resolve('', uploads) : []
  const projected = mergeTurnFileResources(earlier, own)

  const intent = classifyFileResourceOperation(message, projected)
  const isQuery = intent === 'query' && (await step(canQuery(session, services, projected)))
  const operation = intent === 'query' && !isQuery ? undefined : intent
  await beginContentRun(services, session, message, operation === 'transform', step)

  // The call also makes the folder that the turn works in, so a query needs it too.
  const resources = isQuery ? [] : projected
  const copies = await step(hooks.materializeTurnFileResources({ ...context, turnId, resources }))
  if (isQuery) return { fileResources: projected, fileResourceOperation: 'query' }
  // What the model has answered about stands in the conversation. With every further turn, it would soon fill it.
  const known = isAnswered(session) ? earlier : []
  const { inputs, issues } = await step(
    hooks.resolveTurnFileResourceNativeInputs({
      ...sessionIdentity(session),
      workingDirectory: session.workingDirectory,
      resources: copies.filter(copy => !known.some(({ id }) => id === copy.id)),
      allowImages: acceptsImages(session),
    }),
  )
  return {
    fileResources: copies,
    fileResourceOperation: operation,
    nativeFileInputs: inputs,
    nativeFileInputIssues: issues,
  }
}

const bringsFiles = ({ role, attachments }: ManagedSession['messages'][number]) =>
  role === 'user' && Boolean(attachments?.length)

/** The files of the last message that had any are still what the conversation is about. */
export function selectActiveSessionUploads(messages: ManagedSession['messages']): StoredAttachment[] {
  const attachments = messages.findLast(bringsFiles)?.attachments
  return [...new Map(attachments?.map(attachment => [attachment.id, attachment])).values()]
}

/** What services say to a picture or text that they would refuse with every further message, too. */
const REFUSALS: readonly (string | undefined)[] = [
  'model_no_picture_support',
  'unreadable_image',
  'image_too_large',
  'request_too_large',
  'invalid_request',
] satisfies ErrorCode[]

/** Whether the model has said something since it got the last files, or its service has refused them. */
const isAnswered = ({ messages }: ManagedSession): boolean =>
  messages.findLastIndex(({ role, errorCode }) => role === 'assistant' || REFUSALS.includes(errorCode)) >
  messages.findLastIndex(bringsFiles)

async function availableUploads(session: ManagedSession): Promise<StoredAttachment[]> {
  const uploads = await Promise.all(
    selectActiveSessionUploads(session.messages).map(async upload => {
      const isThere = await stat(upload.storedPath).catch(() => undefined)
      if (!isThere) sessionLog.warn(`Upload ${upload.id} of an earlier message is gone; the turn goes on without it`)
      return isThere ? [upload] : []
    }),
  )
  return uploads.flat()
}

/** Each resource once, in its first place and its last form. */
const mergeTurnFileResources = (...groups: FileResourceRef[][]): FileResourceRef[] => [
  ...new Map(groups.flat().map(resource => [resource.id, resource])).values(),
]

/** Tried before the model is promised that it can ask: not every text answers this kind of question. */
async function canQuery(
  session: ManagedSession,
  { contentRun }: Services,
  [resource]: readonly FileResourceRef[],
): Promise<boolean> {
  if (!resource) return false
  const { id: resourceId, revision: expectedRevision } = resource
  const query = { resourceId, expectedRevision, query: 'text_head' } as const
  try {
    const context = contentRun.fileResourceRuntimeContext(session)
    await sessionRuntimeHooks().queryFileResourceNativeText({ ...context, ...query })
    return true
  } catch (error) {
    sessionLog.info(`File resource ${resourceId} takes no query:`, summarizeRuntimeHookError(error))
    return false
  }
}

async function beginContentRun(
  { contentRun, turnState }: Services,
  session: ManagedSession,
  message: string,
  isTransform: boolean,
  step: TurnStep,
): Promise<void> {
  if (session.currentContentExecutionRunId) return
  const hooks = sessionRuntimeHooks()
  const context = contentRun.fileResourceRuntimeContext(session)
  const adopt = (run: { rootExecutionRunId: string } | null) =>
    run && turnState.setCurrentTurn(session, { currentContentExecutionRunId: run.rootExecutionRunId })
  adopt(hooks.getActiveWorkspaceTaskExecution(context))
  if (session.currentContentExecutionRunId || !(isTransform || declaresPersistentOutput(message))) return
  // Adopted before the turn may be found stopped, so that its ending finishes the run.
  const begin = async () =>
    adopt(await hooks.beginPersistentContentTurn({ ...context, intent: isTransform ? 'transform' : 'new-output' }))
  await step(begin())
}

function acceptsImages({ llmConnection }: ManagedSession): boolean {
  const connection = resolveSessionConnection(llmConnection)
  return connection !== null && getLlmProviderCapabilities(connection.providerType, connection.customEndpoint).images
}
