/*
 * Locates the vendors' scripts in the managed Node environment and runs them with its Node. Each
 * run goes through execute, which sets the environment, logs start and end, and, if asked, opens
 * the pages that the program prints. The login check builds on it and reads the answer with the
 * parser of that connector. Setup uses the same path for download, configuration and login.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import {
  buildManagedDependencyEnvOverrides,
  getManagedExecutionEnvironmentPaths,
  type ManagedEnvironmentOptions,
} from '../../environments/managed-environments'
import { type CliProcessResult, runCliProcess } from './cli-process'
import type { CliConnectorDefinition } from './connector-definitions'
import {
  describeUrl,
  isTrustedAuthorizationUrl,
  parseDingtalkAuthenticated,
  parseFeishuAuthenticated,
  toUserError,
} from './connector-output'
import { type ConnectorTrace, logConnectorStage } from './connector-trace'

/**
 * Setup uses it too, for the look at Feishu's configuration.
 */
export const STATUS_TIMEOUT_MS = 30_000

/** Below the packages of the managed Node environment. */
const SCRIPTS = {
  dws: 'dingtalk-workspace-cli/bin/dws.js',
  'lark-cli': '@larksuite/cli/scripts/run.js',
  'feishu-installer': '@larksuite/cli/scripts/install.js',
}
/** The installer downloads it, and the Lark script starts it. */
const FEISHU_NATIVE_PROGRAM = `@larksuite/cli/bin/lark-cli${process.platform === 'win32' ? '.exe' : ''}`

/**
 * Spread last into the environment, so it wins over the user's own settings. Colours and notices
 * would otherwise mix with the text that the parsers read.
 */
const PLAIN_OUTPUT = {
  FORCE_COLOR: '0',
  NO_COLOR: '1',
  LARKSUITE_CLI_NO_UPDATE_NOTIFIER: '1',
  LARKSUITE_CLI_NO_SKILLS_NOTIFIER: '1',
}

/**
 * Arguments and parser belong together: each parser expects the JSON that these arguments ask for.
 */
const LOGIN_STATUS = {
  dingtalk: { args: ['auth', 'status', '--format', 'json'], parse: parseDingtalkAuthenticated },
  feishu: { args: ['auth', 'status', '--json', '--verify'], parse: parseFeishuAuthenticated },
}

export interface ProgramOptions extends ManagedEnvironmentOptions {
  /** Shows a page in the user's browser, or fails. */
  openExternal(url: string): Promise<void>
  runProcess?: typeof runCliProcess
}

interface RunOptions {
  timeoutMs: number
  /** Opens the vendors' pages that the program prints. */
  openAuthorizationUrl?: boolean
  trace?: ConnectorTrace
}

/** The vendors' programs in the managed Node environment: whether they are there, and running them. */
export class ConnectorPrograms {
  constructor(private readonly options: ProgramOptions) {}

  /** Looks at files only. */
  isInstalled({ id, binary }: CliConnectorDefinition): boolean {
    // Feishu's script alone isn't enough, since it only starts the native program, which arrives
    // in a separate step.
    return existsSync(this.pathOf(SCRIPTS[binary])) && (id !== 'feishu' || this.hasFeishuNativeProgram())
  }

  hasFeishuNativeProgram(): boolean {
    return existsSync(this.pathOf(FEISHU_NATIVE_PROGRAM))
  }

  /** Fails when the program can't tell, which is not the same as being signed out. */
  async isAuthenticated({ id, binary }: CliConnectorDefinition, trace?: ConnectorTrace): Promise<boolean> {
    const { args, parse } = LOGIN_STATUS[id]
    const { status, stdout, stderr } = await this.execute(binary, args, { timeoutMs: STATUS_TIMEOUT_MS, trace })
    // A failed command is an error here and not a false, so that a caller can tell "signed out"
    // from "couldn't find out".
    if (status !== 0) throw new Error('连接器登录状态检查失败，请重试')
    // The answer may stand in either stream, and the parser finds the object among the other text.
    const authenticated = parse(`${stdout}\n${stderr}`)
    logConnectorStage(trace, 'auth-status-resolved', { authenticated, exitStatus: status })
    return authenticated
  }

  async execute(
    binary: keyof typeof SCRIPTS,
    args: readonly string[],
    { timeoutMs, openAuthorizationUrl, trace }: RunOptions,
  ): Promise<CliProcessResult & { openedAuthorizationUrlCount: number }> {
    const { baseEnv = process.env, runProcess = runCliProcess } = this.options
    const overrides = buildManagedDependencyEnvOverrides(this.options)
    if (!overrides.KORVANE_NODE) throw new Error('应用内置 Node.js 尚未准备好')
    // For the log, at most two arguments: a Feishu login becomes 'lark-cli auth login', and the
    // installer, which has none, just 'feishu-installer'.
    const operation = [binary, ...args.slice(0, 2)].join(' ')
    const startedAt = Date.now()
    let openedUrlCount = 0
    // Counts only pages that were really opened. If the browser can't be opened, the error passes
    // through here, and runCliProcess ends the program and fails the run.
    const onUrl = async (url: string) => {
      if (await this.openIfTrusted(url, trace)) openedUrlCount++
    }
    logConnectorStage(trace, 'process-started', { operation, timeoutMs })
    try {
      // The script is started through Node by its full path, so neither a shell nor the user's
      // PATH has a say in which program runs.
      const result = await runProcess(overrides.KORVANE_NODE, [this.pathOf(SCRIPTS[binary]), ...args], {
        cwd: getManagedExecutionEnvironmentPaths(baseEnv).node.root,
        env: { ...baseEnv, ...overrides, ...PLAIN_OUTPUT },
        timeoutMs,
        onUrl: openAuthorizationUrl ? onUrl : undefined,
      })
      logConnectorStage(trace, 'process-completed', {
        operation,
        durationMs: Date.now() - startedAt,
        exitStatus: result.status,
        stdoutChars: result.stdout.length,
        stderrChars: result.stderr.length,
        detectedUrlCount: result.urlCount,
        openedUrlCount,
      })
      // The count is final by now, because runCliProcess waits for the calls of onUrl before it
      // returns.
      return { ...result, openedAuthorizationUrlCount: openedUrlCount }
    } catch (error) {
      const durationMs = Date.now() - startedAt
      logConnectorStage(trace, 'process-failed', { operation, durationMs, error: toUserError(error) })
      throw error
    }
  }

  private async openIfTrusted(url: string, trace?: ConnectorTrace): Promise<boolean> {
    const place = describeUrl(url)
    const trusted = isTrustedAuthorizationUrl(url)
    logConnectorStage(trace, 'authorization-url-detected', { ...place, trusted })
    // An address of another domain is logged and left alone, and the program runs on; it may
    // simply be a link to some documentation.
    if (!trusted) return false
    logConnectorStage(trace, 'browser-open-started', place)
    const startedAt = Date.now()
    // In the spelling that was judged; a browser might read an odd one differently.
    await this.options.openExternal(new URL(url).href)
    logConnectorStage(trace, 'browser-open-completed', { ...place, durationMs: Date.now() - startedAt })
    return true
  }

  private pathOf(file: string): string {
    return join(getManagedExecutionEnvironmentPaths(this.options.baseEnv).node.nodeModules, file)
  }
}
