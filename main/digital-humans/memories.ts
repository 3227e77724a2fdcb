/*
 * Lets callers write and search memories of two kinds: those of a partner's role and those of a
 * workspace. The two public services check the owner's id and shape the result, and both leave the
 * rest to Memories. That class checks the content, fills in defaults, adds id and time, and passes
 * the finished record to SqliteMemoryStore. On the way back, the store's flat record is cut down
 * to the public fields and given an owner object.
 */
import type { RoleMemory, RuntimeMemorySource } from '../../common/digital-humans/memory'
import { createLogger } from '../logging/debug-logger'
import type { DatabaseRuntime } from '../store/database-runtime'
import { requireText } from '../store/stored-values'
import {
  type RuntimeMemoryFilter,
  type RuntimeMemoryOwner,
  type RuntimeMemoryRecord,
  SqliteMemoryStore,
  toConfidence,
} from './memory-store'
import { type RuntimeClock, runtimeClock } from './runtime-clock'

/**
 * What is left out gets a default in Memories.add: sensitivity "normal", retention "long_term",
 * and the confidence that toConfidence chooses.
 */
export interface NewMemory extends Partial<Pick<RoleMemory, 'sensitivity' | 'retention' | 'confidence'>> {
  kind: string
  content: string
  source?: RuntimeMemorySource
}

/**
 * Same fields as a role memory, but owned by a workspace and not by a partner.
 */
export interface ProjectMemory extends Omit<RoleMemory, 'owner'> {
  owner: { workspaceId: string }
}

/** A model that is refused a longer one writes it again, in fewer words. */
const MAX_CONTENT_CHARS = 4_000

const logger = createLogger('runtime:memory')

/** What a partner's role remembers across its sessions. */
export class RoleMemoryService {
  private readonly memories: Memories

  constructor(database: DatabaseRuntime, clock?: RuntimeClock) {
    this.memories = new Memories('Role memory', database, clock)
  }

  writeMemory({
    ownerId,
    roleInstanceId,
    ...memory
  }: NewMemory & { ownerId: string; roleInstanceId?: string }): RoleMemory {
    const digitalHumanId = requireText('Role memory ownerId', ownerId)
    // The writing role instance is a separate argument here. It becomes part of the owner in the
    // result, unlike in project memories.
    const record = this.memories.add({ ownerKind: 'digital_human', digitalHumanId }, memory, roleInstanceId)
    return toRoleMemory(record, digitalHumanId)
  }

  query(ownerId: string, filter?: RuntimeMemoryFilter): RoleMemory[] {
    const digitalHumanId = requireText('Role memory ownerId', ownerId)
    return this.memories
      .find({ ownerKind: 'digital_human', digitalHumanId }, filter)
      .map(record => toRoleMemory(record, digitalHumanId))
  }
}

/** What is remembered about a workspace, whichever role found it out. */
export class ProjectMemoryService {
  private readonly memories: Memories

  constructor(database: DatabaseRuntime, clock?: RuntimeClock) {
    this.memories = new Memories('Project memory', database, clock)
  }

  writeMemory({ workspaceId, ...memory }: NewMemory & { workspaceId: string }): ProjectMemory {
    const owner = { workspaceId: requireText('Project memory workspaceId', workspaceId) }
    // The role instance is taken from the source and stored with the record, but the returned
    // owner names the workspace alone.
    const record = this.memories.add({ ownerKind: 'workspace', ...owner }, memory, memory.source?.roleInstanceId)
    return { ...shared(record), owner }
  }

  query(workspaceId: string, filter?: RuntimeMemoryFilter): ProjectMemory[] {
    const owner = { workspaceId: requireText('Project memory workspaceId', workspaceId) }
    return this.memories
      .find({ ownerKind: 'workspace', ...owner }, filter)
      .map(record => ({ ...shared(record), owner }))
  }
}

/** What both kinds have in common. Contents never reach the log. */
class Memories {
  private readonly store: SqliteMemoryStore

  constructor(
    private readonly label: 'Role memory' | 'Project memory',
    database: DatabaseRuntime,
    private readonly clock: RuntimeClock = runtimeClock,
  ) {
    this.store = new SqliteMemoryStore(database)
  }

  add(owner: RuntimeMemoryOwner, memory: NewMemory, roleInstanceId: string | undefined): RuntimeMemoryRecord {
    const { source = {}, sensitivity = 'normal', retention = 'long_term', confidence } = memory
    // Blank content is refused here, before an id is made or the database is touched.
    const content = requireText(`${this.label} content`, memory.content)
    // Counts UTF-16 units, so many emoji count as two. 4000 is accepted and 4001 is refused, never
    // shortened. The message names the limit so that the writer can act on it.
    if (content.length > MAX_CONTENT_CHARS) {
      throw new Error(`${this.label} content is too long: write at most ${MAX_CONTENT_CHARS} characters`)
    }
    // The ids of session and task are stored twice: as fields of their own, which the filters
    // search, and inside source, which is returned as it was given.
    const record: RuntimeMemoryRecord = {
      id: this.clock.createId(this.label.toLowerCase().replace(' ', '-')),
      ...owner,
      roleInstanceId,
      sourceSessionId: source.sessionId,
      sourceTaskId: source.taskId,
      kind: requireText(`${this.label} kind`, memory.kind),
      content,
      sensitivity,
      retention,
      confidence: toConfidence(confidence),
      source,
      createdAt: this.clock.now(),
    }
    // Comes before the log entry, so a write that throws is not logged as written.
    this.store.write(record)
    const { content: _untold, ...told } = record
    logger.debug('[runtime:memory] written', told)
    return record
  }

  find(owner: RuntimeMemoryOwner, filter: RuntimeMemoryFilter = {}): RuntimeMemoryRecord[] {
    const records = this.store.query(owner, filter)
    // The search text is kept out of the log like the contents, since it may say just as much. The
    // entry tells whether there was one and how many records were found.
    const { textIncludes, ...told } = filter
    logger.debug('[runtime:memory] query', { ...owner, ...told, hasText: Boolean(textIncludes), found: records.length })
    return records
  }
}

/**
 * The owner's id is the one the caller asked with. The role instance is added if the record has
 * one, so the key is absent otherwise and not undefined.
 */
const toRoleMemory = (record: RuntimeMemoryRecord, digitalHumanInstanceId: string): RoleMemory => ({
  ...shared(record),
  owner: { digitalHumanInstanceId, ...(record.roleInstanceId && { roleInstanceId: record.roleInstanceId }) },
})

/**
 * Picks the fields by name, so a column added to the record stays internal until it is listed
 * here. Owner ids and the separate session and task ids are left out.
 */
function shared(record: RuntimeMemoryRecord): Omit<RoleMemory, 'owner'> {
  const { id, source, kind, content, sensitivity, retention, confidence, createdAt } = record
  return { id, source, kind, content, sensitivity, retention, confidence, createdAt }
}
