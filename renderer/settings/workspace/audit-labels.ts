/*
 * Translates audit events into the texts and badge tones of the audit card. Lookups that may meet
 * an unknown or missing value have a fallback, so a line can still be drawn.
 */
import type { PermissionMode } from '../../../common/config/permission-modes'
import type { SecurityAuditAction, SecurityAuditEvent } from '../../../common/config/permissions'
import type { BadgeProps } from '../../ui'

/**
 * Label and tone sit together so that an action can't get one without the other.
 */
type Look = [label: string, tone: BadgeProps['tone']]

// Stored conversations may hold actions of other versions.
const ACTIONS: Record<string, Look> = {
  tool_hidden: ['隐藏工具', 'grey'],
  tool_allowed: ['允许', 'success'],
  tool_modified: ['改写', 'grey'],
  tool_blocked: ['阻断', 'danger'],
  permission_prompted: ['请求审批', 'warning'],
  permission_approved: ['已批准', 'success'],
  permission_denied: ['已拒绝', 'danger'],
  sandbox_degraded: ['沙盒降级', 'warning'],
  sandbox_bypassed: ['本机执行', 'warning'],
  managed_policy_applied: ['托管策略', 'grey'],
} satisfies Record<SecurityAuditAction, Look>

/**
 * An unlisted action, say `tool_renamed`, shows its raw name, in grey.
 */
export const getAuditActionLabel = ({ action }: SecurityAuditEvent): string => ACTIONS[action]?.[0] ?? action

export const getAuditTone = ({ action }: SecurityAuditEvent): BadgeProps['tone'] => ACTIONS[action]?.[1] ?? 'grey'

const CATEGORIES: Record<SecurityAuditEvent['category'], string> = {
  permission: '审批',
  visibility: '工具可见性',
  sandbox: '沙盒',
}

/**
 * An event with no tool name is called after its category.
 */
export const getAuditSubject = ({ toolName, category }: SecurityAuditEvent): string => toolName || CATEGORIES[category]

const MODES: Record<PermissionMode, string> = {
  safe: '探索模式',
  ask: '编辑前确认',
  'allow-all': '执行模式',
}

/**
 * Undefined when the event carries no mode, and the card then draws none.
 */
export const getAuditMode = ({ permissionMode }: SecurityAuditEvent): string | undefined =>
  permissionMode && MODES[permissionMode]
