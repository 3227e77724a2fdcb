/*
 * Turns away sessions whose folders are an old ".ai" root. Paths are brought to one comparable
 * form, the fields that end in ".ai" are collected, and the result is either returned as a block
 * or, in the asserting variant, reported to the log and the audit trail and then thrown. The check
 * itself has no side effects, so it can be used to ask without leaving a trace.
 */
import { resolve } from 'node:path'
import { writeRuntimeAuditEvent } from '../events/runtime-audit'
import { sessionLog } from '../session-platform'

export const LEGACY_AI_ROOT_SESSION_MESSAGE =
  '开发态工作空间结构已升级：AI 会话必须绑定业务工作空间根目录，旧 .ai 根会话不再支持。请删除旧会话/工作空间后新建。'

const CHECKED_FIELDS = ['workspaceRootPath', 'workingDirectory', 'sdkCwd', 'branchFromSdkCwd'] as const

/** The folders that a session works with. */
export type SessionRoots = Partial<Record<(typeof CHECKED_FIELDS)[number], string>>

export interface LegacyRootBlock {
  /**
   * To be read before the reason, which is filled in even when nothing is blocked.
   */
  blocked: boolean
  reason: string
  blockedFields: string[]
}

/** Sessions once lived in a workspace's ".ai" folder. Those can't be opened any more. */
export function getLegacyDotAiSessionRootBlock(roots: SessionRoots): LegacyRootBlock {
  const blockedFields = CHECKED_FIELDS.filter(field => isLegacyDotAiPath(roots[field]))
  return { blocked: blockedFields.length > 0, reason: LEGACY_AI_ROOT_SESSION_MESSAGE, blockedFields }
}

export function assertNotLegacyDotAiSessionRoot(roots: SessionRoots): void {
  const { blocked, reason, blockedFields } = getLegacyDotAiSessionRootBlock(roots)
  if (!blocked) return
  // Reported before the throw, as nothing after it would run. The roots name no workspace, so the
  // payload is empty.
  reportOldPath({}, { blockedFields, reason, surface: 'session-root-validation' })
  throw new Error(reason)
}

/** Leaves a trace of a session or workspace that was turned away. */
export function reportOldPath(payload: { workspaceId?: string }, details: Record<string, unknown>): void {
  const event = 'runtime.compat.old-path-blocked'
  sessionLog.warn(event, { status: 'blocked', ...payload, ...details })
  writeRuntimeAuditEvent(event, { ...payload, status: 'blocked', details })
}

/**
 * Looks at the last part of the path alone: "/w/.ai/" is blocked, while "/w/.ai/notes" and
 * "/w/my.ai" are not.
 */
export const isLegacyDotAiPath = (path: string | undefined): boolean =>
  normalizeSessionPathForCompare(path).split('/').at(-1) === '.ai'

export function normalizeSessionPathForCompare(path: string | undefined): string {
  // A missing path must not reach resolve, which would turn an empty one into the current
  // directory. The empty result never equals ".ai".
  if (!path) return ''
  // Trailing slashes have to go, or the last part after splitting would be empty. Backslashes
  // become slashes so that one split serves both kinds of path.
  const absolute = resolve(path).replaceAll('\\', '/').replace(/\/+$/, '')
  // Windows paths are compared without regard to case, so "C:\W\.AI" becomes "c:/w/.ai" there.
  // Elsewhere ".AI" is another folder.
  return process.platform === 'win32' ? absolute.toLowerCase() : absolute
}
