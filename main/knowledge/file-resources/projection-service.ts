/*
 * Turns what a chat turn refers to into registered file resources and passes later requests for
 * them to one gateway. Stored uploads and the artifact tokens cut out of the message become pairs
 * of kind and id, which are registered in order under the turn's context. The gateway is built
 * once in the constructor over a registry and the owners' adapters, and all methods share it.
 */
import type { FileResourceRef } from '../../../common/knowledge/file-resources'
import { type ArtifactMention, parseArtifactMentionToken } from '../../../common/mentions'
import type { RuntimeHomePaths } from '../../environments/runtime-home'
import { FileResourceError } from './file-resource'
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
      ...parseArtifactMentions(message).map(({ source, artifactId, title }) => [source, artifactId, title] as const),
    ]
    const resources: FileResourceRef[] = []
    // The title stays out of the key. A Map keeps the place of a key's first entry but the value
    // of its last, so origins a, b, a come out as a, b, with the title of the second a.
    const distinct = new Map(origins.map(origin => [origin.slice(0, 2).join('\0'), origin]))
    for (const [kind, id, title] of distinct.values()) {
      // One at a time, so the result keeps the order of the origins. The first failure rejects the
      // whole turn, and registrations made before it are not undone here.
      const registered = this.gateway.register(kind, id, context)
      resources.push(await registered.catch(error => Promise.reject(withTitle(error, title))))
    }
    return resources
  }

  /** For whoever has one file at hand and no message that mentions it. */
  projectMaterial = (id: string, context: FileResourceContext) => this.gateway.register('material', id, context)
  projectKnowledgeSource = (id: string, context: FileResourceContext) =>
    this.gateway.register('knowledge_source', id, context)
  projectArtifact = (id: string, context: FileResourceContext) => this.gateway.register('artifact', id, context)
  projectDerived = (id: string, context: FileResourceContext) => this.gateway.register('derived', id, context)

  inspect = (resourceId: string, context: FileResourceContext) => this.gateway.inspect(resourceId, context)
  list = (context: FileResourceContext) => this.gateway.list(context)
  resolveForExecution = (resourceId: string, context: FileResourceContext, expectedRevision?: string) =>
    this.gateway.resolveForExecution(resourceId, context, expectedRevision)
  /**
   * Has to stay below resolveForExecution: fields are initialised from top to bottom, and this one
   * reads the other at once.
   */
  resolveForModelInput = this.resolveForExecution
}

/** The user knows a mentioned file by its name, not by its id. */
const withTitle = (error: unknown, title: string | undefined): unknown =>
  title && error instanceof FileResourceError && error.code === 'FILE_RESOURCE_NOT_FOUND'
    ? new FileResourceError(error.code, `“${title}”已经不存在，请从消息中去掉它再发送`)
    : error

function parseArtifactMentions(text: string): ArtifactMention[] {
  // The piece after the last bracket has no end, so it is dropped: "see [artifact:x] and
  // [artifact:y" leaves only "see [artifact:x", whose bracket is put back before parsing.
  const stretches = text.split(']').slice(0, -1)
  return stretches.flatMap(stretch => {
    const start = stretch.indexOf(MENTION_START)
    return (start !== -1 && parseArtifactMentionToken(`${stretch.slice(start)}]`)) || []
  })
}
