import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type AgentShellRuntime, resolveAgentShellRuntime } from '../../permissions/sandbox/agent-shell-runtime'
import type { BackendHostRuntimeContext } from './backend-context'

export interface BackendRuntimePaths {
  /** The agent program. */
  claudeCliPath?: string
  /** Loaded before the agent program. */
  claudeInterceptorPath?: string
  agentShellRuntime: AgentShellRuntime
}

const PROGRAM_FILE = 'scripts/claude-agent-cli.mjs'
const INTERCEPTOR_FILE = 'packages/shared/src/unified-network-interceptor.mjs'

/** Looks anew each time, so that a repaired installation works without a restart. */
export function resolveBackendRuntimePaths(host: BackendHostRuntimeContext): BackendRuntimePaths {
  const { appRootPath, resourcesPath } = host
  // The build writes into "dist"; a package may hold the same files directly.
  const find = (file: string) =>
    [join(appRootPath, 'dist', file), join(appRootPath, file)].find(path => existsSync(path))
  return {
    claudeCliPath: find(PROGRAM_FILE),
    claudeInterceptorPath: find(INTERCEPTOR_FILE),
    agentShellRuntime: resolveAgentShellRuntime({
      resourcesRoots: [...(resourcesPath ? [resourcesPath] : []), join(appRootPath, 'resources')],
    }),
  }
}
