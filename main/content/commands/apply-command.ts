/*
 * Defines the apply command and checks an untyped value against it before anything acts on it. The
 * checks go from the outer shape to the target and then to the proposal, each returning a message
 * or undefined, and the first message becomes an INVALID_PROPOSAL refusal. Unknown members are
 * refused at each level. Paths, hashes and sizes of inline content are checked here, while the
 * existence of worksets, resources and handles is left to later steps.
 */
import { isRecord } from '../../../common/is-record'
import { MIB } from '../../../common/limits'
import { sha256 } from '../../../platform/sha256'
import { hasControlCharacters, hasOnly, isIdentity, isNonBlank, isSha256 } from './field-rules'

/** The bounds of content that travels inside a command. */
export const DEFAULT_LIMITS = {
  maxOperations: 256,
  maxPathBytes: 512,
  maxInlineFileBytes: 8 * MIB,
  maxInlineTotalBytes: 32 * MIB,
  maxInlinePatchBytes: 2 * MIB,
}
/**
 * Derived from the defaults, so a new limit added there has to be supplied by whoever builds a
 * limits object.
 */
export type ContentLimits = typeof DEFAULT_LIMITS

export type ApplyTarget =
  { kind: 'new'; worksetKind: string; title?: string } | { kind: 'existing'; worksetId: string; expectedHead: string }

/**
 * Operations that touch an existing file can name the hash they expect it to have. A creation
 * can't, since it expects no file.
 */
export type ChangeSetOperation =
  | { kind: 'create'; path: string; content: Uint8Array; contentSha256: string }
  | { kind: 'replace'; path: string; expectedBlobSha256?: string; content: Uint8Array; contentSha256: string }
  | { kind: 'patch'; path: string; expectedBlobSha256?: string; unifiedDiff: string }
  | { kind: 'delete'; path: string; expectedBlobSha256?: string }

export interface ImportResource {
  kind: 'import_resource'
  /** A managed file and its SHA-256. */
  resourceId: string
  /**
   * Must equal the revision of the resource found at import, or the import is refused.
   */
  expectedResourceRevision: string
  targetPath?: string
}

export interface ChangeSet {
  kind: 'change_set'
  operations: ChangeSetOperation[]
  /**
   * The paths the caller wants declared as outputs. They have to be among the files that this same
   * change set writes.
   */
  outputPaths?: string[]
}

export interface StagedExecutionRef {
  kind: 'staged_execution_ref'
  handle: string
}

export interface WorkspaceContentApplyCommand {
  target: ApplyTarget
  proposal: ImportResource | ChangeSet | StagedExecutionRef
  idempotencyKey: string
}

type Fields = Record<string, unknown>
/** What is wrong, or nothing. */
type Fault = string | undefined

export const invalidProposal = (message: string) => ({ ok: false, code: 'INVALID_PROPOSAL', message }) as const

/** The first rule that fails decides. */
export function validateApplyCommand(command: unknown, limits: ContentLimits) {
  // Takes unknown and not the command type, because the declared type says nothing about what
  // arrives at run time.
  const fault = commandFault(command, limits)
  return fault === undefined ? undefined : invalidProposal(fault)
}

/**
 * A map and not a plain object: a kind such as 'constructor' finds nothing here, where an object
 * would return an inherited member.
 */
const PROPOSAL_FAULTS = new Map<unknown, (proposal: Fields, limits: ContentLimits) => Fault>([
  ['change_set', changeSetFault],
  ['staged_execution_ref', stagedFault],
  ['import_resource', importFault],
])

function commandFault(command: unknown, limits: ContentLimits): Fault {
  // Everything below reads members of these three, so this has to come first.
  if (!isRecord(command) || !isRecord(command.target) || !isRecord(command.proposal)) {
    return 'apply command, target, and proposal must be objects'
  }
  const { target, proposal } = command
  if (target.kind !== 'new' && target.kind !== 'existing') return 'unknown apply target kind'
  const proposalFault = PROPOSAL_FAULTS.get(proposal.kind)
  if (!proposalFault) return 'unknown apply proposal kind'
  // Workspace and principal come from the trusted context. A command that carries its own
  // workspaceId is refused here, not silently ignored.
  if (!hasOnly(command, ['target', 'proposal', 'idempotencyKey'])) {
    return 'apply command contains caller-controlled context or unknown fields'
  }
  if (!isIdentity(command.idempotencyKey)) return 'idempotencyKey is required and must be at most 200 characters'
  // A fault in the target hides faults in the proposal, which is then not examined.
  return targetFault(target) ?? proposalFault(proposal, limits)
}

function targetFault(target: Fields): Fault {
  if (target.kind === 'new') {
    if (!hasOnly(target, ['kind', 'worksetKind', 'title'])) return 'new target contains unknown fields'
    return isNonBlank(target.worksetKind) ? undefined : 'worksetKind is required'
  }
  if (!hasOnly(target, ['kind', 'worksetId', 'expectedHead'])) return 'existing target contains unknown fields'
  if (isNonBlank(target.worksetId) && isNonBlank(target.expectedHead)) return undefined
  return 'existing target requires worksetId and expectedHead'
}

function stagedFault(proposal: Fields): Fault {
  if (!hasOnly(proposal, ['kind', 'handle'])) return 'StagedExecutionRef contains unknown fields'
  return isNonBlank(proposal.handle) ? undefined : 'staged execution handle is required'
}

function importFault(proposal: Fields, limits: ContentLimits): Fault {
  if (!hasOnly(proposal, ['kind', 'resourceId', 'expectedResourceRevision', 'targetPath'])) {
    return 'ImportResource contains unknown fields'
  }
  if (!isNonBlank(proposal.resourceId) || !isNonBlank(proposal.expectedResourceRevision)) {
    return 'import resource identity and exact revision are required'
  }
  // An absent path is allowed, but one that is present has to pass, even if it is null.
  return proposal.targetPath === undefined ? undefined : validateRelativePath(proposal.targetPath, limits.maxPathBytes)
}

function changeSetFault(proposal: Fields, limits: ContentLimits): Fault {
  if (!hasOnly(proposal, ['kind', 'operations', 'outputPaths'])) return 'ChangeSet contains unknown fields'
  // Anything but an array counts as an empty list, which validateOperations then refuses.
  const operations: unknown[] = Array.isArray(proposal.operations) ? proposal.operations : []
  const { outputPaths } = proposal
  const fault = validateOperations(operations, limits)
  // The operations must be known to be valid before their paths are compared with outputPaths
  // below.
  if (fault || outputPaths === undefined) return fault
  if (!Array.isArray(outputPaths) || outputPaths.length < 1 || outputPaths.length > 64) {
    return 'ChangeSet outputPaths must contain between 1 and 64 paths'
  }
  // Deleted paths are left out, since a file that is gone can't be an output.
  const written = new Set(operations.filter(isRecord).flatMap(({ kind, path }) => (kind === 'delete' ? [] : [path])))
  // Set.delete returns true once per path, so it checks membership and uniqueness together. If
  // a.md is written, the outputs ['a.md', 'a.md'] fail at the second entry.
  if (outputPaths.every(path => written.delete(path))) return undefined
  return 'ChangeSet outputPaths must uniquely reference created or updated paths'
}

/**
 * Says both which kinds exist and which members each may have. A new kind of operation needs an
 * entry here, or it is refused as unknown.
 */
const OPERATION_MEMBERS = new Map<unknown, string[]>([
  ['create', ['kind', 'path', 'content', 'contentSha256']],
  ['replace', ['kind', 'path', 'expectedBlobSha256', 'content', 'contentSha256']],
  ['patch', ['kind', 'path', 'expectedBlobSha256', 'unifiedDiff']],
  ['delete', ['kind', 'path', 'expectedBlobSha256']],
])

function validateOperations(operations: unknown[], limits: ContentLimits): Fault {
  if (operations.length === 0) return 'ChangeSet must contain at least one operation'
  if (operations.length > limits.maxOperations) return `ChangeSet exceeds ${limits.maxOperations} operations`
  const seen = new Set<string>()
  let totalBytes = 0
  for (const operation of operations) {
    // False for a value that isn't an object and undefined for an unknown kind, and the next line
    // refuses both.
    const members = isRecord(operation) && OPERATION_MEMBERS.get(operation.kind)
    if (!members) return 'ChangeSet contains an unknown operation'
    const { kind, path, content, unifiedDiff, expectedBlobSha256 } = operation
    if (!hasOnly(operation, members)) return `operation contains unknown fields: ${path}`
    if (typeof path !== 'string') return 'operation path must be a string'
    const pathFault = validateRelativePath(path, limits.maxPathBytes)
    if (pathFault) return pathFault
    // Compared in lower case, because on some file systems 'Readme.md' and 'README.md' are one
    // file and the later operation would overwrite the earlier.
    if (seen.has(path.toLowerCase())) return `ChangeSet contains duplicate path: ${path}`
    seen.add(path.toLowerCase())
    if (kind === 'create' || kind === 'replace') {
      if (!(content instanceof Uint8Array)) return 'file content must be bytes'
      if (content.length > limits.maxInlineFileBytes) return 'file exceeds size limit'
      // The digest is computed from the bytes received, so content damaged on the way or paired
      // with the wrong hash stops here.
      if (operation.contentSha256 !== sha256(content)) return `content hash mismatch: ${path}`
      totalBytes += content.length
    } else if (kind === 'patch') {
      if (typeof unifiedDiff !== 'string') return 'unified diff must be a string'
      // Counted in UTF-8 bytes, since the length of a string counts UTF-16 units and would be too
      // small for text outside ASCII.
      const bytes = Buffer.byteLength(unifiedDiff)
      if (bytes > limits.maxInlinePatchBytes) return 'patch exceeds size limit'
      totalBytes += bytes
    }
    // Reached by deletions as well, which have no content to check.
    if (expectedBlobSha256 !== undefined && !isSha256(expectedBlobSha256)) return `invalid expected blob hash: ${path}`
  }
  // Contents and patches count together. With the default limits four files of 8 MiB make exactly
  // 32 MiB and pass, and one more byte is refused.
  return totalBytes > limits.maxInlineTotalBytes ? 'ChangeSet exceeds total size limit' : undefined
}

function validateRelativePath(path: unknown, maxBytes: number): Fault {
  // The same visible name can be written with different code points. Accepting one form keeps two
  // spellings of 'é' from becoming two paths.
  if (!isNonBlank(path) || path !== path.normalize('NFC')) return 'path must be normalized NFC'
  // Bytes, not characters: a Chinese character takes three, so 512 bytes hold about 170 of them.
  if (Buffer.byteLength(path) > maxBytes) return 'path exceeds length limit'
  if (hasControlCharacters(path)) return 'path contains control characters'
  // Refuses a backslash anywhere, a slash at the start and a drive such as 'C:'. Later checks can
  // then rely on the slash as the one separator.
  if (/\\|^\/|^[A-Za-z]:/.test(path)) return 'path must be relative and use forward slashes'
  const segments = path.toLowerCase().split('/')
  // Lower case makes '.GIT' match too. 'a//b' and 'a/' both contain an empty segment and are
  // refused.
  if (segments.some(segment => ['', '.', '..', '.git'].includes(segment))) {
    return 'path contains empty, traversal, or internal Git segment'
  }
  // These files at the root change how Git treats the others, so a change set may not write them.
  if (segments[0] === '.gitattributes' || segments[0] === '.gitmodules') {
    return 'path targets reserved Git behavior configuration'
  }
  return undefined
}
