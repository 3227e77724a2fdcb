import {
  setAgentShellRuntime,
  setExecutable,
  setInterceptorPath,
  setPathToClaudeCodeExecutable,
} from '../../config/agent-program/program-settings'
import type { BackendHostRuntimeContext } from './backend-context'
import { type BackendRuntimePaths, resolveBackendRuntimePaths } from './runtime-paths'

/** Tells all later queries how to start the agent program. Unless lenient, it fails when a piece is missing. */
export function applyAnthropicRuntimeBootstrap(
  { nodeRuntimePath }: BackendHostRuntimeContext,
  { agentShellRuntime, claudeCliPath, claudeInterceptorPath }: BackendRuntimePaths,
  { strict = true } = {},
): void {
  const fail = (message: string) => {
    if (strict) throw new Error(message)
  }
  setAgentShellRuntime(agentShellRuntime)
  if (agentShellRuntime.status !== 'ok') {
    fail('Bash runtime missing. The app package or operating system may be incomplete.')
  }
  if (claudeCliPath) setPathToClaudeCodeExecutable(claudeCliPath)
  else fail('内置模型运行组件缺失，应用包可能已损坏。')
  if (claudeInterceptorPath) setInterceptorPath(claudeInterceptorPath)
  else fail('Network interceptor not found. The app package may be corrupted.')
  setExecutable(nodeRuntimePath)
}

/** For start-up: a connection can be tested before the first session has a backend. */
export function initializeBackendHostRuntime(host: BackendHostRuntimeContext): void {
  applyAnthropicRuntimeBootstrap(host, resolveBackendRuntimePaths(host), { strict: false })
}
