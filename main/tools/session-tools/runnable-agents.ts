import type { z } from 'zod'
import { isRecord } from '../../../common/is-record'
import { RunnableAgentDomainError } from '../../../common/partners/runnable-agent-error'
import type {
  RunnableAgentCreateSchema,
  RunnableAgentReadSchema,
  RunnableAgentUpdateSchema,
} from '../session-server/runnable-agent-schemas'
import type { SessionToolContext } from '../session-server/session-tool-context'
import { codedFailure, errorResponse, jsonResponse, type SessionToolResult } from '../tool-result'
import { getRunnableAgentApplicationPort, type RunnableAgentApplicationPort } from './runnable-agent-port'

export const handleRunnableAgentList = (context: SessionToolContext): Promise<SessionToolResult> =>
  answer(context, 'list', undefined, port => port.list(context.workspacePath))

export const handleRunnableAgentRead = (
  context: SessionToolContext,
  { slug }: z.output<typeof RunnableAgentReadSchema>,
): Promise<SessionToolResult> =>
  answer(context, 'read', slug, async port => {
    const agent = await port.get(context.workspacePath, slug)
    if (!agent) throw new RunnableAgentDomainError('AGENT_NOT_FOUND', `Runnable agent not found: ${slug}`, { slug })
    const { manifest, skill, currentVersion, updatedAt } = agent
    return { slug: agent.slug, manifest, skill, currentVersion, updatedAt }
  })

export const handleRunnableAgentCreate = (
  context: SessionToolContext,
  input: z.output<typeof RunnableAgentCreateSchema>,
): Promise<SessionToolResult> =>
  answer(context, 'create', input.manifest.slug, port => port.create(context.workspacePath, input))

export const handleRunnableAgentUpdate = (
  context: SessionToolContext,
  input: z.output<typeof RunnableAgentUpdateSchema>,
): Promise<SessionToolResult> =>
  answer(context, 'update', input.slug, port => port.update(context.workspacePath, input))

async function answer(
  { sessionId, workspacePath }: SessionToolContext,
  verb: 'list' | 'read' | 'create' | 'update',
  slug: string | undefined,
  run: (port: RunnableAgentApplicationPort) => unknown,
): Promise<SessionToolResult> {
  trace(`${verb}.start`, { sessionId, workspacePath, slug })
  try {
    const result = await run(getRunnableAgentApplicationPort())
    trace(`${verb}.complete`, { sessionId, workspacePath, slug })
    return jsonResponse(result)
  } catch (error) {
    trace(`${verb}.error`, { sessionId, slug, error: String(error) })
    const details = isRecord(error) && error.details ? `\n${JSON.stringify(error.details, null, 2)}` : ''
    return errorResponse(codedFailure(error) + details)
  }
}

/** One line of JSON for whoever follows a partner's agents from a terminal. */
function trace(operation: string, fields: Record<string, unknown>): void {
  const { DRELLIS_DEBUG, DRELLIS_TRACE_RUNNABLE_AGENT } = process.env
  if (DRELLIS_DEBUG !== '1' && DRELLIS_TRACE_RUNNABLE_AGENT !== '1') return
  const line = { ts: new Date().toISOString(), scope: 'runnable-agent-tool', operation, ...fields }
  process.stderr.write(`${JSON.stringify(line)}\n`)
}
