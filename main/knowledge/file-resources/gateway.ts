/*
 * Looks up file records by workspace, checks who asks, and hands out references just confirmed
 * with the file's origin. A request by id goes through getRecord, then refresh, which asks the
 * adapter by way of resolveAgain and resolveOrigin and writes the new snapshot back to the
 * registry. Scope is checked before state, so a caller outside the scope isn't told whether a file
 * has expired or been deleted. Only resolveForExecution gives out the snapshot with its path;
 * register, inspect and list return the reduced form of toRef.
 */
import type { FileOriginKind, FileResourceRef } from '../../../common/knowledge/file-resources'
import {
  FileResourceError,
  type FileResourceErrorCode,
  type FileResourceOrigin,
  type FileResourceRecord,
  type FileResourceScope,
} from './file-resource'
import { computeFileResourceCapabilities, detectFileMediaKind } from './media-kind'
import type { FileResourceContext, FileResourceOriginAdapters, FileResourceOriginSnapshot } from './origin-adapters'
import { type FileResourceRegistration, type FileResourceRegistry, fileResourceUri, isSameScope } from './registry'

/** For those who have to read the file. */
export interface ResolvedFileResource {
  record: FileResourceRecord
  snapshot: FileResourceOriginSnapshot
}

/** The one door to file resources. Every call looks at the origin anew, and at who is asking. */
export class FileResourceGateway {
  constructor(
    private readonly registry: FileResourceRegistry,
    private readonly adapters: FileResourceOriginAdapters,
  ) {}

  /** The record takes the state of its origin, whatever it was before. */
  async register(kind: FileOriginKind, id: string, context: FileResourceContext): Promise<FileResourceRef> {
    const origin = { kind, id }
    // The origin is resolved first, so one that is missing or out of scope throws before the
    // registry is touched. One that answers unavailable is still registered and then refused by
    // the next line.
    const record = this.registry.register(await registrationOf(origin, await this.resolveOrigin(origin, context)))
    this.assertUsableState(record)
    return toRef(record)
  }

  async inspect(resourceId: string, context: FileResourceContext): Promise<FileResourceRef> {
    return toRef((await this.refresh(this.getRecord(resourceId, context), context)).record)
  }

  /** What the caller may see and use, in the order of the index. */
  async list(context: FileResourceContext): Promise<FileResourceRef[]> {
    const registrations: FileResourceRegistration[] = []
    for (const record of this.registry.list(context.workspaceId)) {
      if (!isVisible(record.scope, context)) continue
      try {
        this.assertUsableState(record)
        registrations.push(await registrationOf(record.origin, await this.resolveAgain(record, context)))
      } catch {
        // What is gone or refused is not listed.
      }
    }
    const records = this.registry.refreshAll(context.workspaceId, registrations)
    // The refreshed records are tested again: an origin may now be unavailable, and one file can
    // expire while others are being resolved. Locked records drop out here too.
    return records.filter(record => record.state === 'ready' && !isPastExpiry(record)).map(toRef)
  }

  async resolveForExecution(
    resourceId: string,
    context: FileResourceContext,
    expectedRevision?: string,
  ): Promise<ResolvedFileResource> {
    const record = this.getRecord(resourceId, context)
    // Read from the stored record before the origin is asked, because a snapshot's state is only
    // ready or unavailable and can't tell of a lock.
    if (record.state === 'locked') refuse('FILE_RESOURCE_LOCKED', 'is locked', resourceId)
    return this.refresh(record, context, expectedRevision)
  }

  private getRecord(resourceId: string, context: FileResourceContext): FileResourceRecord {
    const record = this.registry.get(context.workspaceId, resourceId)
    if (!record) refuse('FILE_RESOURCE_NOT_FOUND', 'not found', resourceId)
    if (!isVisible(record.scope, context)) {
      refuse('FILE_RESOURCE_SCOPE_DENIED', 'is outside the current scope', resourceId)
    }
    this.assertUsableState(record)
    return record
  }

  private async refresh(stored: FileResourceRecord, context: FileResourceContext, expectedRevision?: string) {
    const snapshot = await this.resolveAgain(stored, context)
    const record = this.registry.register(await registrationOf(stored.origin, snapshot))
    // The new state is registered before this check. With rev_1 expected and rev_2 found, the call
    // fails, but the registry has already been given rev_2.
    if (expectedRevision !== undefined && record.revision !== expectedRevision) {
      refuse('FILE_RESOURCE_CHANGED', 'revision changed', record.id)
    }
    this.assertUsableState(record)
    return { record, snapshot }
  }

  private async resolveAgain({ id, origin, scope }: FileResourceRecord, context: FileResourceContext) {
    const snapshot = await this.resolveOrigin(origin, context)
    // If a session's file were now reported for the whole workspace, registering it again would
    // widen who sees it, so this refuses before refresh writes anything.
    if (!isSameScope(snapshot.scope, scope)) {
      refuse('FILE_RESOURCE_SCOPE_DENIED', 'origin or scope changed unexpectedly', id)
    }
    return snapshot
  }

  private async resolveOrigin({ kind, id }: FileResourceOrigin, context: FileResourceContext) {
    if (!id.trim()) throw new Error('originId is required')
    const adapter = this.adapters[kind]
    if (!adapter) {
      const message = `No File Resource Origin Adapter is registered for ${kind}`
      throw new FileResourceError('FILE_OPERATION_UNSUPPORTED', message)
    }
    const snapshot = await adapter(id, context)
    if (isVisible(snapshot.scope, context)) return snapshot
    throw new FileResourceError('FILE_RESOURCE_SCOPE_DENIED', `File origin is outside the current scope: ${id}`)
  }

  /**
   * Lets ready and locked through. Expiry is noticed when somebody asks: a record past its time is
   * set to expired in the registry and refused in the same call. A stored unavailable or failed
   * state is refused before the origin is asked again; in this class only register goes to the
   * origin without looking at the stored state.
   */
  private assertUsableState(record: FileResourceRecord): void {
    const { id, scope } = record
    const { state } = isPastExpiry(record) ? this.registry.updateState(scope.workspaceId, id, 'expired') : record
    if (state === 'expired') refuse('FILE_RESOURCE_EXPIRED', 'expired', id)
    if (state === 'deleted') refuse('FILE_RESOURCE_DELETED', 'deleted', id)
    if (state === 'failed' || state === 'unavailable') refuse('FILE_RESOURCE_UNAVAILABLE', 'unavailable', id)
  }
}

const isVisible = (scope: FileResourceScope, { workspaceId, sessionId }: FileResourceContext): boolean =>
  scope.workspaceId === workspaceId && (scope.visibility === 'workspace' || scope.sessionId === sessionId)

/**
 * Without expiresAt a record never expires; the very moment it names already counts as past.
 */
const isPastExpiry = ({ expiresAt }: FileResourceRecord): boolean =>
  expiresAt !== undefined && Date.parse(expiresAt) <= Date.now()

function refuse(code: FileResourceErrorCode, what: string, resourceId: string): never {
  throw new FileResourceError(code, `File Resource ${what}: ${resourceId}`, resourceId)
}

/**
 * Uses the path to look at the content and then leaves it out, so the registration carries no
 * path.
 */
async function registrationOf(
  origin: FileResourceOrigin,
  { absolutePath, ...snapshot }: FileResourceOriginSnapshot,
): Promise<FileResourceRegistration> {
  const mediaKind = await detectFileMediaKind(absolutePath, snapshot.displayName, snapshot.mimeType)
  const capabilities = snapshot.state === 'ready' ? computeFileResourceCapabilities(mediaKind) : ['inspect' as const]
  return { ...snapshot, origin, mediaKind, capabilities }
}

/**
 * Copies field by field, so that scope, origin id and expiry stay inside. Deleted, expired and
 * failed all become unavailable, and the capabilities are a new array, so a receiver can't change
 * the record's own.
 */
const toRef = (record: FileResourceRecord): FileResourceRef => ({
  schemaVersion: record.schemaVersion,
  id: record.id,
  uri: fileResourceUri(record.id),
  revision: record.revision,
  originKind: record.origin.kind,
  displayName: record.displayName,
  mediaKind: record.mediaKind,
  mimeType: record.mimeType,
  sizeBytes: record.sizeBytes,
  state: record.state === 'ready' || record.state === 'locked' ? record.state : 'unavailable',
  capabilities: [...record.capabilities],
})
