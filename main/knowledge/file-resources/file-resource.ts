import type { FileCapability, FileOriginKind } from '../../../common/knowledge/file-resources'

export const FILE_RESOURCE_SCHEMA_VERSION = 1
export const FILE_ORIGIN_KINDS = [
  'session_upload',
  'material',
  'knowledge_source',
  'artifact',
  'derived',
] as const satisfies readonly FileOriginKind[]
export const FILE_RESOURCE_VISIBILITIES = ['session', 'workspace'] as const
export const FILE_RESOURCE_STATES = [
  'registering',
  'ready',
  'locked',
  'unavailable',
  'expired',
  'deleted',
  'failed',
] as const
/** Lists of capabilities are kept in this order. */
export const FILE_CAPABILITIES = [
  'inspect',
  'read',
  'query',
  'transform',
  'export',
] as const satisfies readonly FileCapability[]

export type FileResourceVisibility = (typeof FILE_RESOURCE_VISIBILITIES)[number]
export type FileResourceState = (typeof FILE_RESOURCE_STATES)[number]

/** Who may see a resource. */
export interface FileResourceScope {
  workspaceId: string
  /** Always there when only one session sees the resource. */
  sessionId?: string
  visibility: FileResourceVisibility
}

/** One origin has at most one resource in a workspace. */
export interface FileResourceOrigin {
  kind: FileOriginKind
  id: string
}

/** What is kept of a file that turns may use. The model and its tools only see its `FileResourceRef`. */
export interface FileResourceRecord {
  schemaVersion: typeof FILE_RESOURCE_SCHEMA_VERSION
  /** "file_res_" and 32 hexadecimal digits. */
  id: string
  scope: FileResourceScope
  origin: FileResourceOrigin
  /** Of the origin, when the record was last refreshed. */
  revision: string
  contentFingerprint?: string
  displayName: string
  mediaKind: string
  mimeType: string
  sizeBytes: number
  state: FileResourceState
  optimizedHandlerId?: string
  capabilities: FileCapability[]
  /** The times are ISO-8601. */
  createdAt: string
  updatedAt: string
  expiresAt?: string
}

export type FileResourceErrorCode =
  | 'FILE_RESOURCE_NOT_FOUND'
  | 'FILE_RESOURCE_SCOPE_DENIED'
  | 'FILE_RESOURCE_CHANGED'
  | 'FILE_RESOURCE_LOCKED'
  | 'FILE_RESOURCE_EXPIRED'
  | 'FILE_RESOURCE_DELETED'
  | 'FILE_RESOURCE_UNAVAILABLE'
  | 'FILE_OPERATION_UNSUPPORTED'
  | 'FILE_OPERATION_BUDGET_EXCEEDED'
  | 'FILE_RESOURCE_BIND_FAILED'
  | 'FILE_NATIVE_INPUT_INVALID_MEDIA'

/** The model reads the code and the message. */
export class FileResourceError extends Error {
  override readonly name = 'FileResourceError'

  constructor(
    readonly code: FileResourceErrorCode,
    message: string,
    readonly resourceId?: string,
  ) {
    super(message)
  }
}
