/*
 * Keeps one JSON index of file resources per workspace and gives each origin a stable id. Every
 * access goes through a read that compares the file's stamp with the copy in memory and loads and
 * checks the file again when they differ. Changes are worked out as new records, without altering
 * the stored ones, and are then written as a whole index that replaces the copy in memory. Because
 * an unchanged record comes back as the very same object, callers can tell by identity whether a
 * write is needed.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { writeJsonAtomic } from '../../environments/json-file'
import type { RuntimeHomePaths } from '../../environments/runtime-home'
import {
  FILE_CAPABILITIES,
  FILE_ORIGIN_KINDS,
  FILE_RESOURCE_SCHEMA_VERSION,
  FILE_RESOURCE_STATES,
  FILE_RESOURCE_VISIBILITIES,
  type FileResourceOrigin,
  type FileResourceRecord,
  type FileResourceScope,
  type FileResourceState,
} from './file-resource'

const FILE_RESOURCE_INDEX_KIND = 'workspace.file-resource-index'
const ID_ATTEMPTS = 8

/**
 * The registry itself assigns the fields left out here, so a caller can't choose an id or a time.
 */
export type FileResourceRegistration = Omit<FileResourceRecord, 'schemaVersion' | 'id' | 'createdAt' | 'updatedAt'>

interface WorkspaceFileResourceIndex {
  kind: typeof FILE_RESOURCE_INDEX_KIND
  version: 1
  workspaceId: string
  updatedAt: string
  /** The one that was registered or changed last comes first. */
  resources: FileResourceRecord[]
}

interface LoadedIndex {
  index: WorkspaceFileResourceIndex
  byId: Map<string, FileResourceRecord>
  byOrigin: Map<string, FileResourceRecord>
  /** Time and size of the file; nothing while there is none. */
  stamp: string | undefined
}

/**
 * At least one character that isn't white space, so neither an empty nor a blank string passes.
 */
const text = z.string().regex(/\S/)
const time = text.refine(value => !Number.isNaN(Date.parse(value)))

/**
 * Visibility "session" demands a sessionId; the other visibilities may carry one or not. Fields
 * the schema doesn't know don't make a value invalid.
 */
const registrationSchema = z.object({
  scope: z
    .object({ workspaceId: text, sessionId: text.optional(), visibility: z.enum(FILE_RESOURCE_VISIBILITIES) })
    .refine(({ visibility, sessionId }) => visibility !== 'session' || sessionId !== undefined),
  origin: z.object({ kind: z.enum(FILE_ORIGIN_KINDS), id: text }),
  revision: text,
  contentFingerprint: text.optional(),
  displayName: text,
  mediaKind: text,
  mimeType: text,
  sizeBytes: z.int().min(0),
  state: z.enum(FILE_RESOURCE_STATES),
  optimizedHandlerId: text.optional(),
  capabilities: z.array(z.enum(FILE_CAPABILITIES)).refine(list => new Set(list).size === list.length),
  expiresAt: time.optional(),
})

const indexSchema = z.object({
  kind: z.literal(FILE_RESOURCE_INDEX_KIND),
  version: z.literal(1),
  workspaceId: z.string(),
  updatedAt: time,
  resources: z.array(
    registrationSchema.extend({
      schemaVersion: z.literal(FILE_RESOURCE_SCHEMA_VERSION),
      id: text,
      createdAt: time,
      updatedAt: time,
    }),
  ),
})

/** Never repaired or replaced: the index says who may see which file. */
export class FileResourceIndexCorruptError extends Error {
  override readonly name = 'FileResourceIndexCorruptError'

  constructor(readonly filePath: string) {
    super(`File Resource index is corrupt: ${filePath}`)
  }
}

/**
 * The id is percent-encoded, so a slash or a space in it can't change the shape of the URI. A
 * blank id throws.
 */
export function fileResourceUri(resourceId: string): string {
  if (!resourceId.trim()) throw new Error('resourceId is required')
  return `file-resource://${encodeURIComponent(resourceId)}`
}

export const isSameScope = (one: FileResourceScope, other: FileResourceScope): boolean =>
  one.workspaceId === other.workspaceId && one.sessionId === other.sessionId && one.visibility === other.visibility

/** The only reader and writer of the workspaces' index files. An index stays in memory while its file is unchanged. */
export class FileResourceRegistry {
  private readonly loaded = new Map<string, LoadedIndex>()

  constructor(private readonly runtimeHome: Pick<RuntimeHomePaths, 'fileResourceIndexFile'>) {}

  list(workspaceId: string): readonly FileResourceRecord[] {
    return this.read(workspaceId).index.resources
  }

  get(workspaceId: string, resourceId: string): FileResourceRecord | undefined {
    return this.read(workspaceId).byId.get(resourceId)
  }

  getByOrigin(workspaceId: string, origin: FileResourceOrigin): FileResourceRecord | undefined {
    return this.read(workspaceId).byOrigin.get(originKey(origin))
  }

  /** Makes or refreshes the record of an origin. Writes nothing when nothing has changed. */
  register(registration: FileResourceRegistration): FileResourceRecord {
    const loaded = this.read(registration.scope.workspaceId)
    const record = recordFor(registration, loaded)
    // A new record's id isn't in the lookup yet and a changed record is another object, so both
    // are saved. Only the stored object itself skips the write.
    return record === loaded.byId.get(record.id) ? record : this.save(record)
  }

  /** Refreshes known records in their places, with one write at most. Leaves out what can't be registered. */
  refreshAll(workspaceId: string, registrations: readonly FileResourceRegistration[]): FileResourceRecord[] {
    const loaded = this.read(workspaceId)
    // The filter keeps one invalid registration from failing the rest. A changed scope still
    // throws, and does so before anything is written.
    const records = registrations.filter(isRegistration).map(registration => recordFor(registration, loaded))
    if (records.some(record => record !== loaded.byId.get(record.id))) {
      const refreshed = new Map(records.map(record => [record.id, record]))
      // This only replaces records, so the registrations must belong to origins already in the
      // index. Unlike save, it leaves the order alone.
      const resources = loaded.index.resources.map(record => refreshed.get(record.id) ?? record)
      this.write({ ...loaded.index, updatedAt: now(), resources })
    }
    return records
  }

  updateState(workspaceId: string, resourceId: string, state: FileResourceState): FileResourceRecord {
    const record = this.get(workspaceId, resourceId)
    if (!record) throw new Error(`File Resource not found: ${resourceId}`)
    // Setting the state a record already has neither touches its time nor moves it to the front.
    return record.state === state ? record : this.save({ ...record, state, updatedAt: now() })
  }

  private save(record: FileResourceRecord): FileResourceRecord {
    const { index } = this.read(record.scope.workspaceId)
    const others = index.resources.filter(({ id }) => id !== record.id)
    // Putting the record in front and filtering out its old entry keeps the order by last change
    // and the ids unique.
    this.write({ ...index, updatedAt: record.updatedAt, resources: [record, ...others] })
    return record
  }

  private read(workspaceId: string): LoadedIndex {
    const path = this.runtimeHome.fileResourceIndexFile(workspaceId)
    // The stamp is taken before the content is read. If the file changes in between, the older
    // stamp won't match next time and the index is loaded again.
    const stamp = stampOf(path)
    const known = this.loaded.get(workspaceId)
    // Two undefined stamps match as well, so the empty index of a workspace without a file is also
    // reused.
    if (known && known.stamp === stamp) return known
    const loaded = stamp ? readIndex(path, workspaceId, stamp) : withLookups(emptyIndex(workspaceId), stamp)
    this.loaded.set(workspaceId, loaded)
    return loaded
  }

  private write(index: WorkspaceFileResourceIndex): void {
    const path = this.runtimeHome.fileResourceIndexFile(index.workspaceId)
    writeJsonAtomic(path, index)
    // Reached only after the write has succeeded, so a failed write leaves the copy in memory as
    // it was. Taking the new stamp here spares the next read from loading what was just written.
    this.loaded.set(index.workspaceId, withLookups(index, stampOf(path)))
  }
}

const now = () => new Date().toISOString()
const originKey = ({ kind, id }: FileResourceOrigin) => `${kind}\0${id}`
const isRegistration = (value: FileResourceRegistration) => registrationSchema.safeParse(value).success

/**
 * A file changed at 5000.5 ms with 120 bytes gives "5000.5 120". Only a missing file gives
 * undefined; a refused access, for example, still throws.
 */
function stampOf(path: string): string | undefined {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats && `${stats.mtimeMs} ${stats.size}`
}

const emptyIndex = (workspaceId: string): WorkspaceFileResourceIndex => ({
  kind: FILE_RESOURCE_INDEX_KIND,
  version: 1,
  workspaceId,
  updatedAt: now(),
  resources: [],
})

/**
 * Of records that share a key the last one wins, which makes the map smaller than the list.
 * readIndex relies on that to find duplicates.
 */
const withLookups = (index: WorkspaceFileResourceIndex, stamp: string | undefined): LoadedIndex => ({
  index,
  stamp,
  byId: new Map(index.resources.map(record => [record.id, record])),
  byOrigin: new Map(index.resources.map(record => [originKey(record.origin), record])),
})

function readIndex(path: string, workspaceId: string, stamp: string): LoadedIndex {
  let index: WorkspaceFileResourceIndex
  // A failed read, broken JSON and a mismatch with the schema all end in the same error.
  try {
    // What was read is kept, not what the schema makes of it: unknown fields are carried along.
    index = JSON.parse(readFileSync(path, 'utf8'))
    indexSchema.parse(index)
  } catch {
    throw new FileResourceIndexCorruptError(path)
  }
  const loaded = withLookups(index, stamp)
  const { resources } = index
  // The schema can't compare records with each other or with the workspace asked for. Three
  // records of which two share an id give a byId of size 2, and the index is refused.
  const isSound =
    index.workspaceId === workspaceId &&
    resources.every(({ scope }) => scope.workspaceId === workspaceId) &&
    loaded.byId.size === resources.length &&
    loaded.byOrigin.size === resources.length
  if (!isSound) throw new FileResourceIndexCorruptError(path)
  return loaded
}

/** The stored record itself when the registration says nothing new. */
function recordFor(registration: FileResourceRegistration, { byId, byOrigin }: LoadedIndex): FileResourceRecord {
  // Brings the names into one fixed order and drops repeats, so the same set listed differently
  // doesn't count as a change.
  const capabilities = FILE_CAPABILITIES.filter(name => registration.capabilities.includes(name))
  const { contentFingerprint, optimizedHandlerId, expiresAt, scope, origin, ...required } = registration
  const values = {
    ...required,
    capabilities,
    ...(contentFingerprint && { contentFingerprint }),
    ...(optimizedHandlerId && { optimizedHandlerId }),
    ...(expiresAt && { expiresAt }),
  }
  if (!isRegistration({ scope, origin, ...values })) throw new Error('Invalid File Resource registration')
  const updatedAt = now()
  const stored = byOrigin.get(originKey(origin))
  if (!stored) {
    const id = allocateId(byId)
    return {
      schemaVersion: FILE_RESOURCE_SCHEMA_VERSION,
      id,
      scope,
      origin,
      ...values,
      createdAt: updatedAt,
      updatedAt,
    }
  }
  if (!isSameScope(stored.scope, scope)) throw new Error(`File Resource origin scope cannot be rebound: ${stored.id}`)
  // The old optional values are taken out before merging. Otherwise an expiresAt that the
  // registration no longer has would survive; unknown fields stay in kept.
  const { contentFingerprint: _fingerprint, optimizedHandlerId: _handler, expiresAt: _expiry, ...kept } = stored
  const refreshed = { ...kept, ...values }
  // The comparison still holds the stored updatedAt, so the current time alone never makes a
  // record look changed.
  return isDeepStrictEqual(refreshed, stored) ? stored : { ...refreshed, updatedAt }
}

/**
 * Checks only against the ids of this one index, and throws after eight taken ids rather than
 * looping on.
 */
function allocateId(taken: ReadonlyMap<string, unknown>): string {
  for (let attempt = 0; attempt < ID_ATTEMPTS; attempt++) {
    const id = `file_res_${randomUUID().replaceAll('-', '')}`
    if (!taken.has(id)) return id
  }
  throw new Error('Unable to allocate a unique File Resource ID')
}
