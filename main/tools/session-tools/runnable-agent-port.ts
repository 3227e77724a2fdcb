import type {
  RunnableAgent,
  RunnableAgentInput,
  RunnableAgentSummary,
  RunnableAgentVersion,
} from '../../../common/partners/runnable-agent'
import { RunnableAgentDomainError } from '../../../common/partners/runnable-agent-error'
import { installOnce } from '../../store/install-once'

type MaybePromise<T> = T | Promise<T>
type SavedAgent = MaybePromise<{ agent: RunnableAgent; version: RunnableAgentVersion }>

/** The runnable agents of the workspace with this root folder. */
export interface RunnableAgentApplicationPort {
  list(workspaceRootPath: string): MaybePromise<RunnableAgentSummary[]>
  get(workspaceRootPath: string, slug: string): MaybePromise<RunnableAgent | null>
  create(workspaceRootPath: string, input: RunnableAgentInput): SavedAgent
  update(workspaceRootPath: string, input: RunnableAgentInput & { slug: string; releaseNote: string }): SavedAgent
}

const port = installOnce<RunnableAgentApplicationPort>('Runnable Agent application gateway is not configured')

export const configureRunnableAgentApplicationPort = port.install

/** Fails like the service itself would, so that the model reads one kind of failure. */
export function getRunnableAgentApplicationPort(): RunnableAgentApplicationPort {
  const installed = port.peek()
  if (installed) return installed
  throw new RunnableAgentDomainError('AGENT_NOT_FOUND', 'Runnable Agent application gateway is not configured')
}
