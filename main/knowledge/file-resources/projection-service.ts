import type { FileResourceRef } from '../../../common/knowledge/file-resources'
import { type ArtifactMention, parseArtifactMentionToken } from '../../../common/mentions'
import type { RuntimeHomePaths } from '../../environments/runtime-home'
import { FileResourceGateway } from './gateway'
import {
  createFileResourceOriginAdapters,
  type FileResourceContext,
  type FileResourceOriginResolvers,
} from './origin-adapters'
import { FileResourceRegistry } from './registry'

const MENTION_START = '[artifact:'

export interface TurnProjection extends FileResourceContext {
  message: string
  storedAttachments: readonly { id: string }[]
}

/** Makes file resources of what a message refers to, and is the way to them for everybody else. */
export class FileResourceProjectionService {
  private readonly gateway: FileResourceGateway

  constructor(runtimeHome: Pick<RuntimeHomePaths, 'fileResourceIndexFile'>, owners: FileResourceOriginResolvers) {
    const registry = new FileResourceRegistry(runtimeHome)
    this.gateway = new FileResourceGateway(registry, createFileResourceOriginAdapters(owners))
  }

  /** The uploads, then what the text mentions; each once. */
  async projectTurn({ message, storedAttachments, ...context }: TurnProjection): Promise<FileResourceRef[]> {
    const origins = [
      ...storedAttachments.map(({ id }) => ['session_upload', id] as const),
      ...parseArtifactMentions(message).map(({ source, artifactId }) => [source, artifactId] as const),
    ]
    const resources: FileResourceRef[] = []
    for (const [kind, id] of new Map(origins.map(origin => [origin.join('\0'), origin])).values()) {
      resources.push(await this.gateway.register(kind, id, context))
    }
    return resources
  }

  inspect = (resourceId: string, context: FileResourceContext) => this.gateway.inspect(resourceId, context)
  list = (context: FileResourceContext) => this.gateway.list(context)
  resolveForExecution = (resourceId: string, context: FileResourceContext, expectedRevision?: string) =>
    this.gateway.resolveForExecution(resourceId, context, expectedRevision)
  resolveForModelInput = this.resolveForExecution
}

function parseArtifactMentions(text: string): ArtifactMention[] {
  const stretches = text.split(']').slice(0, -1)
  return stretches.flatMap(stretch => {
    const start = stretch.indexOf(MENTION_START)
    return (start !== -1 && parseArtifactMentionToken(`${stretch.slice(start)}]`)) || []
  })
}
