import { getOfficialMcpToolDisplayName } from '../../../common/sessions/official-tool-names'
import type { AITaskMessage } from '../../shell/bridge/task-records'

const KEYS_BY_LABEL = {
  网络搜索: ['web search', 'websearch', 'searching web', 'search'],
  读取网页: ['web fetch', 'webfetch', 'fetching url'],
  执行命令: ['bash', 'shell', 'run command', 'running command', 'execute command', 'terminal command'],
  读取文件: ['read', 'read file', 'reading file'],
  创建文件: ['write', 'write file', 'writing file', 'create file', 'creating file', 'content write'],
  修改文件: ['edit', 'edit file', 'editing file', 'modify file', 'content edit'],
  批量修改文件: ['multiedit', 'multi edit', 'batch edit'],
  查找文件: ['glob', 'find files', 'finding files'],
  搜索文件: ['grep', 'search files', 'searching files'],
  查看目录: ['ls', 'list', 'list directory', 'listing directory', 'list files'],
  启动子任务: ['task'],
  启动智能体: ['agent', 'running agent'],
  更新任务清单: ['todowrite', 'todo write', 'updatetodo', 'update todo', 'update tasks', 'updating tasks'],
  更新计划: ['update plan', 'updating plan'],
  提交计划: ['submitplan', 'submit plan'],
  创建任务: ['task create', 'create task'],
  更新任务: ['task update', 'update task'],
  查看任务: ['task list', 'list tasks', 'task get', 'get task'],
  修改笔记本: ['notebookedit', 'notebook edit'],
}

/** What the user reads in the place of a tool's name, by the name's table form. */
export const KNOWN_TOOL_LABELS: ReadonlyMap<string, string> = new Map(
  Object.entries(KEYS_BY_LABEL).flatMap(([label, keys]) => keys.map(key => [key, label] as const)),
)

/** The name that a tool has at its server. */
export function getToolBaseName(name: string | undefined): string | undefined {
  const trimmed = name?.trim()
  if (!trimmed) return undefined
  const baseName = getOfficialMcpToolDisplayName(trimmed) ?? trimmed
  return baseName.startsWith('mcp__') ? baseName.split('__').findLast(Boolean) : baseName
}

/** "TodoWrite", "todo_write" and "todo-write" are the same tool. */
export const normalizeToolKey = (text: string): string =>
  text
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .replace(/[\s_-]+/g, ' ')
    .trim()
    .toLowerCase()

export function localizeToolDisplayName(toolName: string | undefined): string | undefined {
  const key = normalizeToolKey(getToolBaseName(toolName) ?? '')
  return KNOWN_TOOL_LABELS.get(key) ?? KNOWN_TOOL_LABELS.get(key.replaceAll(' ', ''))
}

export const hasCjkText = (text: string): boolean => /[\u3400-\u9fff]/.test(text)

/** What these answer is our own text, in English for the model, and not something that they have found for the user. */
const ANSWERS_MODEL =
  /^(?:mcp__(?:session|workspace)__\w+|TodoWrite|Write|Edit|MultiEdit|NotebookEdit|Skill|KillShell)$/

export const isWrittenForModel = (toolName: string, result: string): boolean =>
  ANSWERS_MODEL.test(toolName) && !hasCjkText(result)

/** The partner looks for the right app before it does anything. The user only sees what comes of it. */
export const isWorkspacePlanningTool = (toolName: string): boolean =>
  /(?:^|_)workspace_app_(?:route|recommend)$/.test(toolName)

export const isHiddenMainTimelineTool = ({
  canonicalToolName,
  toolName = '',
}: Pick<AITaskMessage, 'canonicalToolName' | 'toolName'>): boolean =>
  isWorkspacePlanningTool(canonicalToolName || toolName)
