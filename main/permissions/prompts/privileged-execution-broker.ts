/*
 * Holds administrator approval requests in memory, by request id, until an answer takes them out.
 * Creating a request fixes the command's hash, the policy's verdict and the expiry time; resolving
 * it checks these in that order before the user's yes or no counts. Both steps report to an audit
 * log, whose writes hang on one promise chain, so a slow or failing disk neither delays nor
 * changes an answer. The command itself is not run here.
 */
import { appendFile, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { hashCommand, validatePrivilegedPolicy } from './admin-approval'

export const DEFAULT_APPROVAL_TTL_SECONDS = 120

/** A request that nobody answers is forgotten this long after it expired. */
const KEPT_AFTER_EXPIRY_MS = 3_600_000

/** An administrator approval, bound to the command that the user saw. */
export interface PrivilegedRequest {
  requestId: string
  sessionId: string
  command: string
  commandHash: string
  reason?: string
  impact?: string
  approvalTtlSeconds: number
  /** Milliseconds since the epoch. */
  createdAt: number
  expiresAt: number
  /**
   * The verdict from the time of creation. It is not worked out again when the answer comes, and
   * it is left out of the resolved request.
   */
  policyAllowed: boolean
  policyReason?: string
}

export type PrivilegedRequestInput = Pick<
  PrivilegedRequest,
  'requestId' | 'sessionId' | 'command' | 'reason' | 'impact'
> & { approvalTtlSeconds?: number }

/** `ok` means that the user's answer counts, be it a yes or a no. */
export type PrivilegedResolution =
  { ok: false; reason: string } | { ok: true; request: Omit<PrivilegedRequest, 'policyAllowed' | 'policyReason'> }

/** Lets an approval count once, in time, for a permitted command and for nothing but that command. */
export class PrivilegedExecutionBroker {
  /**
   * A second request under the same id replaces the first, with its command, hash and expiry.
   */
  private readonly pending = new Map<string, PrivilegedRequest>()
  /**
   * The end of the write chain. Each link catches its own error, so this promise does not reject
   * and one failed write does not keep later lines from being written.
   */
  private lastWrite: Promise<void> = Promise.resolve()

  constructor(private readonly logger: { warn(message: string, ...details: unknown[]): void }) {}

  readonly hashCommand = hashCommand
  readonly validatePolicy = validatePrivilegedPolicy

  /** A command that the policy refuses is registered too, and fails when it is resolved. */
  createRequest(input: PrivilegedRequestInput): PrivilegedRequest {
    const createdAt = Date.now()
    // There is no timer; old entries go only when a new request comes in.
    this.forgetOldRequests(createdAt)
    const { requestId, sessionId, command, reason, impact } = input
    const approvalTtlSeconds = input.approvalTtlSeconds ?? DEFAULT_APPROVAL_TTL_SECONDS
    const policy = this.validatePolicy(command)
    const request: PrivilegedRequest = {
      requestId,
      sessionId,
      command,
      commandHash: this.hashCommand(command),
      reason,
      impact,
      approvalTtlSeconds,
      createdAt,
      expiresAt: createdAt + approvalTtlSeconds * 1000,
      policyAllowed: policy.allowed,
      policyReason: policy.reason,
    }
    this.pending.set(requestId, request)
    const { commandHash, policyAllowed, policyReason, expiresAt } = request
    this.auditEvent('privileged_request_created', {
      requestId,
      sessionId,
      commandHash,
      command,
      policyAllowed,
      policyReason,
      createdAt,
      expiresAt,
    })
    return request
  }

  resolveApproval(
    requestId: string,
    approved: boolean,
    { expectedCommandHash }: { expectedCommandHash?: string } = {},
  ): PrivilegedResolution {
    const pending = this.pending.get(requestId)
    if (!pending) return { ok: false, reason: 'No pending privileged request found' }
    // Taken out before the checks, so an answer that fails one of them uses the request up as
    // well. A retry needs a new `createRequest`.
    this.pending.delete(requestId)
    const { policyAllowed, policyReason, ...request } = pending
    const { sessionId, commandHash, expiresAt } = request
    if (expectedCommandHash && expectedCommandHash !== commandHash) {
      this.auditEvent('privileged_request_hash_mismatch', {
        requestId,
        sessionId,
        expectedCommandHash,
        actualCommandHash: commandHash,
      })
      return { ok: false, reason: 'Command hash mismatch for privileged approval request' }
    }
    // Comes before the user's answer is looked at, so even a "no" to a forbidden command yields
    // `ok: false` and is logged as blocked, not as denied.
    if (!policyAllowed) {
      this.auditEvent('privileged_request_blocked_by_policy', { requestId, sessionId, commandHash, policyReason })
      return { ok: false, reason: policyReason ?? 'Command is not allowed by privileged policy' }
    }
    const resolvedAt = Date.now()
    // The last millisecond still counts: with 120 seconds and a creation at 1,000, an answer at
    // 121,000 is accepted and one at 121,001 is expired.
    if (resolvedAt > expiresAt) {
      this.auditEvent('privileged_request_expired', { requestId, sessionId, commandHash, expiresAt })
      return { ok: false, reason: 'Privileged approval request expired' }
    }
    const event = approved ? 'privileged_request_approved' : 'privileged_request_denied'
    this.auditEvent(event, { requestId, sessionId, commandHash, resolvedAt })
    return { ok: true, request }
  }

  /** Writes in the background; the lines keep their order. */
  auditEvent(event: string, payload: Readonly<Record<string, unknown>>): void {
    // Built at once and not inside the chain, so the timestamp tells when the event happened,
    // however long earlier writes take. Fields that are undefined, such as a missing
    // `policyReason`, do not appear in the line.
    const line = `${JSON.stringify({ timestamp: new Date().toISOString(), event, ...payload })}\n`
    this.lastWrite = this.lastWrite
      .then(() => appendToAuditFile(line))
      .catch(error => {
        this.logger.warn('[PrivilegedExecutionBroker] Failed to write audit log:', error)
      })
  }

  private forgetOldRequests(now: number): void {
    // A Map may lose entries while it is iterated. With the default lifetime an entry goes 3,720
    // seconds after its creation at the earliest; until then a late answer is told "expired" and
    // not "No pending privileged request found".
    for (const [requestId, { expiresAt }] of this.pending) {
      if (now > expiresAt + KEPT_AFTER_EXPIRY_MS) this.pending.delete(requestId)
    }
  }
}

async function appendToAuditFile(line: string): Promise<void> {
  // Read at every write, so a changed variable takes effect at once. The error for a missing one
  // ends as a warning in `auditEvent`.
  const configFolder = process.env.DRELLIS_CONFIG_DIR?.trim()
  if (!configFolder) throw new Error('DRELLIS_CONFIG_DIR is not set')
  const logFolder = join(configFolder, 'logs')
  // Repeated for each line, so a log folder that was deleted meanwhile comes back.
  await mkdir(logFolder, { recursive: true })
  await appendFile(join(logFolder, 'privileged-actions.jsonl'), line)
}
