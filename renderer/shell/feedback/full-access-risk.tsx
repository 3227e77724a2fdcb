/*
 * Holds the warning texts for full file access and the question that shows them. One function
 * tells whether a change of mode needs asking, another asks and resolves to the answer; neither
 * calls the other, so the caller has to join them.
 */
import { ShieldAlert } from 'lucide-react'
import type { FilePermissionMode } from '../../../common/config/permission-modes'
import { confirm } from './confirm-requests'

export const FULL_ACCESS_RISK_TITLE = '开启全部权限？'

/**
 * Each line also serves as its React key in the dialog, so no two may be equal.
 */
export const getFullAccessRiskLines = () => [
  '开启后，AI 可访问当前系统用户可访问的普通文件，包括工作区外文件和用户自己的凭据文件。',
  '在“执行”模式下，命令会绕过 OS 沙箱直接运行；应用内部控制面和整机级灾难命令仍会被拦截。',
]

/**
 * Only the step into full access asks: from 'full-access' to itself, or away from it, gives false.
 */
export const shouldConfirmFullAccess = (previousMode: FilePermissionMode, nextMode: FilePermissionMode): boolean =>
  previousMode !== 'full-access' && nextMode === 'full-access'

/** Asks whether the agent may reach every file of the user. */
export const confirmFullAccessRisk = (signal?: AbortSignal): Promise<boolean> =>
  confirm({
    title: (
      <span className="flex items-center gap-2">
        <ShieldAlert aria-hidden className="size-4.5 shrink-0 text-warning" />
        {FULL_ACCESS_RISK_TITLE}
      </span>
    ),
    description: getFullAccessRiskLines().map(line => (
      <span key={line} className="mt-2 block first:mt-0">
        {line}
      </span>
    )),
    confirmLabel: '开启',
    intent: 'destructive',
    signal,
  })
