/*
 * Puts a permission request into words: a title and summary by prompt type, a reason and impact
 * from the request where it gives them, and the target that the approval is about. Writes outside
 * the default scope are recognised by the text of their reason and worded separately.
 */
import type { TaskPermissionRequest } from '../../shell/bridge/task-records'

type AskedFor = Pick<TaskPermissionRequest, 'promptType' | 'reason' | 'impact'>

interface PermissionCopy {
  title: string
  summary: string
  /** Why consent is needed. */
  reason: string
  /** What an approval does. */
  impact: string
}

/**
 * Used when the prompt type is absent or has no entry in `COPY`.
 */
const OTHER: PermissionCopy = {
  title: '执行一个操作',
  summary: 'AI 想执行一个需要确认的操作。',
  reason: '该操作超出了自动放行范围。',
  impact: '允许后，AI 会继续执行当前请求。',
}

const EXTERNAL_TOOL: PermissionCopy = {
  title: '调用外部工具',
  summary: 'AI 想调用外部工具执行变更操作。',
  reason: '该操作可能修改外部系统中的数据。',
  impact: '允许后，外部系统可能产生新增、更新或删除。',
}

/** Reason and impact hold where the request gives none. */
const COPY: Record<NonNullable<TaskPermissionRequest['promptType']>, PermissionCopy> = {
  file_write: {
    title: '写入或修改文件',
    summary: 'AI 想创建或修改文件，请确认这符合你的预期。',
    reason: '文件写入会改变当前工作内容。',
    impact: '允许后，AI 会执行这次文件写入。',
  },
  bash: {
    title: '运行一条命令',
    summary: 'AI 想执行一条本机命令，请确认是否允许。',
    reason: '命令可能读取或改变本机环境。',
    impact: '允许后，AI 会执行这条命令。',
  },
  admin_approval: {
    title: '需要管理员授权',
    summary: '此操作需要系统级授权，确认前请仔细核对。',
    reason: '该操作可能访问系统管理目录或安装应用。',
    impact: '允许后，系统可能弹出管理员授权窗口。',
  },
  mcp_mutation: EXTERNAL_TOOL,
  api_mutation: EXTERNAL_TOOL,
}

/** How the permission checks say that a write falls outside the folders in which it is free. */
const DEFAULT_SCOPE_REASON = /Default file access permits read-only inspection|默认文件访问允许只读/

export function getFriendlyPermissionCopy({ promptType, reason = '', impact }: AskedFor): PermissionCopy {
  const copy = (promptType && COPY[promptType]) ?? OTHER
  // The pattern has no `g` flag, so `test` keeps no position from one call to the next.
  const isDefaultScope = DEFAULT_SCOPE_REASON.test(reason)
  if (isDefaultScope && promptType === 'file_write') {
    // Here the request's own reason and impact are both left out, even if filled.
    return {
      title: copy.title,
      summary: 'AI 想在默认写入范围之外改动文件，需要你确认。',
      reason: '读取普通文件不需要打扰你；创建、修改、删除或移动文件会改变本机内容，所以需要审批。',
      impact: '允许后只放行本次请求；敏感目录和凭据类文件仍会继续被拦截。',
    }
  }
  const isScopedCommand = isDefaultScope && promptType === 'bash'
  // The later fields override the spread copy. `||` rather than `??` lets an empty string fall
  // back to the standard text as well.
  return {
    ...copy,
    reason: isScopedCommand ? '这条命令可能在默认写入范围之外改动文件，因此需要审批。' : reason || copy.reason,
    impact: impact || copy.impact,
  }
}

/** The command, path, tool or endpoint that the approval is for. */
export const getRequestTarget = ({
  filePath,
  reason,
  question,
  toolName,
}: Pick<TaskPermissionRequest, 'filePath' | 'reason' | 'question' | 'toolName'>): string =>
  filePath || readTarget(reason) || question || toolName || '未提供目标'

/**
 * Takes the rest of the line after the first "Target:" or "目标：", with either kind of colon:
 * "目标：/etc/hosts \n其余" gives "/etc/hosts". An empty result is falsy, so the caller moves on to the
 * question.
 */
const readTarget = (reason = ''): string | undefined => /(?:Target|目标)\s*[:：]\s*([^\r\n]*)/.exec(reason)?.[1]?.trim()
