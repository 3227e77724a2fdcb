const REASONS = [
  [/token|令牌|credential|secret|password|api[_-]?key/i, 'missing_or_invalid_credential'],
  [/官方|official|https|endpoint|mineru/i, 'invalid_endpoint'],
  [/permission|forbidden|unauthorized|无权限|暂无/i, 'permission_denied'],
  [/runtime prompt asset|runtime_policy|运行时|初始化/i, 'runtime_policy_missing'],
  [/workspaceSessionApi|digitalHumanTemplateApi|aiApi|ipc|preload|not available|不可用/i, 'missing_bridge'],
  [/timeout|超时/i, 'timeout'],
  [/fetch|network|http|upload|download|oss|cdn|url/i, 'network_or_provider_error'],
  [/required|invalid|validate|校验|必须|缺少|不能为空/i, 'validation_failed'],
] as const

export type FailureReasonCode = (typeof REASONS)[number][1] | 'failed'

/** What kind of failure it was, for log lines: the text itself may hold paths and names. The first match counts. */
export function failureReasonCode(failure: unknown): FailureReasonCode {
  const text = failure instanceof Error ? failure.message : typeof failure === 'string' ? failure : ''
  return REASONS.find(([words]) => words.test(text))?.[1] ?? 'failed'
}
