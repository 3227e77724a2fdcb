/** The shell that the agent program runs commands in, as far as its environment depends on it. */
export interface AgentShell {
  status: 'ok' | 'missing'
  platform: string
  executablePath?: string | null
  /** Folders of the shipped tools, to be searched first. */
  toolchainBinPaths: readonly string[]
}

interface ProgramSettings {
  /** A native program, or a script that a runtime runs. Without one the SDK starts its own. */
  programPath?: string
  /** Loaded by the runtime before a script. */
  interceptorPath?: string
  runtimePath?: string
  shell?: AgentShell
}

const settings: ProgramSettings = {}

/** How the agent program is started. The agent backend sets it once, before the first query. */
export const programSettings: Readonly<ProgramSettings> = settings

export function setPathToClaudeCodeExecutable(path: string | undefined): void {
  settings.programPath = path
}

export function setInterceptorPath(path: string | undefined): void {
  settings.interceptorPath = path
}

export function setExecutable(path: string | undefined): void {
  settings.runtimePath = path
}

export function setAgentShellRuntime(shell: AgentShell | undefined): void {
  settings.shell = shell
}

export const isScriptEntrypoint = (path: string): boolean => /\.[cm]?js$/i.test(path)
