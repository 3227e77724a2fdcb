import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { getKorvaneRuntimeHome } from './session-folders'

export { getKorvaneRuntimeHome as resolveRuntimeHome }

/** The folders of one run of a session's agent. Naming them creates none. */
export interface AgentSessionFolders {
  runFolderPath: string
  /** Files that one turn was given. */
  inputsFolderPath: string
  plansFolderPath: string
  dataFolderPath: string
  /** What the agent delivers. */
  outputsFolderPath: string
  uploadsFolderPath: string
  /** The backend's own files, such as the skills of the run. */
  runtimeFolderPath: string
}

export function resolveAgentSessionFolders(run: {
  workspaceId: string
  sessionId: string
  taskOrRunId?: string
}): AgentSessionFolders {
  const runFolderPath = join(
    getKorvaneRuntimeHome(),
    'work',
    safeSegment(run.workspaceId, 'workspaceId'),
    safeSegment(run.sessionId, 'sessionId'),
    safeSegment(run.taskOrRunId ?? 'conversation', 'taskOrRunId'),
  )
  return {
    runFolderPath,
    inputsFolderPath: join(runFolderPath, 'inputs'),
    plansFolderPath: join(runFolderPath, 'plans'),
    dataFolderPath: join(runFolderPath, 'data'),
    outputsFolderPath: join(runFolderPath, 'outputs'),
    uploadsFolderPath: join(runFolderPath, 'uploads'),
    runtimeFolderPath: join(runFolderPath, '.runtime'),
  }
}

function safeSegment(value: string, label: string): string {
  const segment = value.trim()
  if (!/^[A-Za-z0-9_-]+$/.test(segment)) throw new Error(`Invalid ${label}: ${value}`)
  return segment
}

/** The id under which a session's runs are kept: a partner's conversations belong to the partner. */
export const resolveRuntimeWorkspaceId = (session: {
  workspaceId: string
  businessWorkspaceCode?: string
  agentId?: string
}): string => session.businessWorkspaceCode?.trim() || session.agentId?.trim() || session.workspaceId.trim()

const pluginManifestSchema = z.object({ name: z.string().min(1) })

/** The name that the workspace's plugin manifest gives it. */
export function readPluginName(workspaceRootPath: string): string | undefined {
  try {
    const manifest = readFileSync(join(workspaceRootPath, '.claude-plugin', 'plugin.json'), 'utf8')
    return pluginManifestSchema.parse(JSON.parse(manifest)).name
  } catch {
    return undefined
  }
}

/** How skills and permission checks call the workspace. */
export const extractWorkspaceSlug = (workspaceRootPath: string, fallbackId: string): string =>
  readPluginName(workspaceRootPath) ?? workspaceRootPath.split(/[/\\]/).findLast(Boolean) ?? fallbackId
