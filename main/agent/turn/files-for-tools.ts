import { homedir } from 'node:os'
import { relative, resolve } from 'node:path'
import { isRecord } from '../../../common/is-record'
import type { ToolInput } from '../../permissions/checks/check-types'
import { resolveRealFencePath } from '../../permissions/fence/paths'

const HANDING_TOOLS = ['mcp__session__spawn_session', 'mcp__session__send_agent_message']

/**
 * Names the files that a tool shows or hands on by their real paths. The checks judge these, and the tool opens nothing
 * else, wherever a command has let the given name lead meanwhile.
 */
export function withRealFiles(toolName: string, input: ToolInput, workspaceRoot: string): ToolInput {
  if (toolName === 'mcp__session__SubmitPlan') return { ...input, planPath: realPathOf(input.planPath) }
  if (toolName === 'mcp__workspace__knowledge_ingest' && typeof input.sourcePath === 'string') {
    const root = resolveRealFencePath(workspaceRoot) ?? workspaceRoot
    const realPath = resolveRealFencePath(resolve(workspaceRoot, input.sourcePath.trim()))
    return realPath === undefined ? input : { ...input, sourcePath: relative(root, realPath) }
  }
  if (!HANDING_TOOLS.includes(toolName) || !Array.isArray(input.attachments)) return input
  const attachments = input.attachments.map(file => (isRecord(file) ? { ...file, path: realPathOf(file.path) } : file))
  return { ...input, attachments }
}

/** A relative path stays for the tool to refuse. */
function realPathOf(path: unknown): unknown {
  if (typeof path !== 'string' || !/^(?:[/\\~]|[a-z]:)/i.test(path)) return path
  const absolute = resolve(path.replace(/^~/, homedir()))
  return resolveRealFencePath(absolute) ?? absolute
}
