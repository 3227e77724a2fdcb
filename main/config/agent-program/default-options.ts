import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { LaunchOptions } from '../../../platform/agent-sdk'
import { debug } from '../../logging/debug-logger'
import { ensureClaudeConfig } from './program-config-file'
import { isScriptEntrypoint, programSettings, setPathToClaudeCodeExecutable } from './program-settings'
import { buildClaudeSubprocessEnv, type Environment } from './subprocess-env'

/** The options that every query to the agent SDK starts from: which program, how it is run, with which environment. */
export function getDefaultOptions(envOverrides?: Environment): LaunchOptions {
  ensureClaudeConfig()
  const env = buildClaudeSubprocessEnv(envOverrides)
  // A ".env" file of the working folder could bring in another API key.
  const noEnvFile = `--env-file=${process.platform === 'win32' ? 'NUL' : '/dev/null'}`

  const { programPath, runtimePath = 'bun', interceptorPath } = programSettings
  if (!programPath || !existsSync(programPath)) {
    if (programPath) debug(`[options] Ignoring missing Claude executable: ${programPath}`)
    setPathToClaudeCodeExecutable(undefined)
    return { executableArgs: [noEnvFile], env }
  }
  if (!isScriptEntrypoint(programPath)) return { pathToClaudeCodeExecutable: programPath, executableArgs: [], env }
  return {
    pathToClaudeCodeExecutable: programPath,
    executable: runtimePath,
    executableArgs: [noEnvFile, ...(interceptorPath ? preloadArguments(runtimePath, interceptorPath) : [])],
    env,
  }
}

/** Node refuses to start with "--preload". */
const preloadArguments = (runtimePath: string, scriptPath: string): string[] =>
  /^node(\.exe)?$/i.test(basename(runtimePath))
    ? ['--import', pathToFileURL(scriptPath).href]
    : ['--preload', scriptPath]
