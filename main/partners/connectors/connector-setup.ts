/*
 * Brings a connector to the point where its program runs and the user is signed in. Preparation
 * installs the packages, adds Feishu's native program and fetches the vendor's skills; callers
 * share one preparation for each connector, and one that fails is forgotten so that the next call
 * tries again. Signing in comes after that, since it runs the installed program, and for Feishu it
 * needs an app configuration first.
 */
import { errorText } from '../../../common/error-text'
import type { CliConnectorId } from '../../../common/partners/cli-connector'
import type { ManagedEnvironmentOptions } from '../../environments/managed-environments'
import { installManagedDependencies } from '../../environments/managed-installs'
import { log } from '../../logging/product-log'
import type { CliConnectorDefinition } from './connector-definitions'
import { assertSuccessful } from './connector-output'
import { type ConnectorPrograms, STATUS_TIMEOUT_MS } from './connector-programs'
import { type ConnectorTrace, logConnectorStage } from './connector-trace'
import type { OfficialSkills } from './official-skills'

/**
 * Long, because the user has to act in the browser meanwhile. It holds for each command by itself,
 * so Feishu's configuration and login have twelve minutes each.
 */
export const AUTH_TIMEOUT_MS = 12 * 60_000
const INSTALL_TIMEOUT_MS = 10 * 60_000
const DOWNLOAD_TIMEOUT_MS = 3 * 60_000

/**
 * The DingTalk program is told not to open a browser itself; the pages of both are opened from
 * what they print.
 */
const LOGIN_ARGUMENTS = {
  dingtalk: ['auth', 'login', '-y', '--no-browser'],
  feishu: ['auth', 'login', '--recommend', '--json'],
}

export interface SetupOptions extends ManagedEnvironmentOptions {
  installDependencies?: typeof installManagedDependencies
}

/** What all partners share of a connector: its program, the vendor's skills and the user's login. */
export class ConnectorSetup {
  /** One that has succeeded stays. */
  private readonly preparations = new Map<CliConnectorId, Promise<unknown>>()
  /**
   * Filled only while ensureInstalled works; isInstalled reports these connectors as missing, so
   * nobody starts a half-written program.
   */
  private readonly installing = new Set<CliConnectorId>()

  constructor(
    private readonly programs: ConnectorPrograms,
    private readonly skills: OfficialSkills,
    private readonly options: SetupOptions,
  ) {}

  /** While npm works, a script can be there long before it runs. */
  isInstalled(connector: CliConnectorDefinition): boolean {
    // Callers outside should ask here and not ConnectorPrograms, which knows nothing of a running
    // installation.
    return !this.installing.has(connector.id) && this.programs.isInstalled(connector)
  }

  async ensurePrepared(connector: CliConnectorDefinition, trace: ConnectorTrace): Promise<void> {
    // Between this lookup and the set below nothing is awaited, so two callers at the same moment
    // get the same promise and npm runs once. The stages are logged under the trace of the caller
    // that came first.
    const preparation =
      this.preparations.get(connector.id) ??
      this.ensureInstalled(connector, trace)
        .then(() => this.skills.ensureOfficialSkills(connector, trace))
        .catch(error => {
          this.preparations.delete(connector.id)
          throw error
        })
    this.preparations.set(connector.id, preparation)
    await preparation
  }

  /** Without a login, the user gets the vendor's pages in the browser. */
  async ensureSignedIn(connector: CliConnectorDefinition, trace: ConnectorTrace): Promise<void> {
    // Here a check that fails counts as signed out, because a new login may well cure it. The
    // check after the login has no such catch, so its error reaches the caller.
    if (await this.programs.isAuthenticated(connector, trace).catch(() => false)) return
    // Has to come before the login, which works with the app that this step sets up.
    if (connector.id === 'feishu') await this.ensureFeishuConfiguration(trace)
    await this.runAuthorization(connector, trace)
    if (!(await this.programs.isAuthenticated(connector, trace))) throw new Error('网页授权尚未完成，请完成授权后重试')
  }

  private async ensureInstalled(connector: CliConnectorDefinition, trace: ConnectorTrace): Promise<void> {
    if (this.programs.isInstalled(connector)) {
      return logConnectorStage(trace, 'install-skipped', { reason: 'already-installed' })
    }
    const startedAt = Date.now()
    logConnectorStage(trace, 'install-started', { packages: connector.packages })
    this.installing.add(connector.id)
    try {
      await this.installPackages(connector)
      // Only now, because the installer script that it runs is part of the package just installed.
      if (connector.id === 'feishu') await this.downloadFeishuProgram(trace)
    } finally {
      // Also after a failure; otherwise the connector would count as missing until the app
      // restarts.
      this.installing.delete(connector.id)
    }
    // npm may end without an error and still leave no script where it is expected.
    if (!this.programs.isInstalled(connector)) throw new Error(`${connector.name}连接程序安装失败`)
    logConnectorStage(trace, 'install-completed', { durationMs: Date.now() - startedAt })
  }

  private async installPackages({ id, name, packages }: CliConnectorDefinition): Promise<void> {
    const { installDependencies = installManagedDependencies, baseEnv = process.env, hostRuntime } = this.options
    try {
      // Feishu's package is installed without running its npm scripts; downloadFeishuProgram
      // starts its installer afterwards, with a time limit and an error message of its own.
      await installDependencies({
        language: 'node',
        packages,
        // Without a network, npm would go on trying for more than a minute.
        baseEnv: { ...baseEnv, npm_config_fetch_retries: '0' },
        hostRuntime,
        timeoutMs: INSTALL_TIMEOUT_MS,
        ignoreScripts: id === 'feishu',
      })
    } catch (error) {
      const said = errorText(error)
      log.warn('[cli-connector] the installer failed', { connectorId: id, said })
      // Both spellings of npm are matched: 'npm error code ENOTFOUND' and 'npm ERR! code
      // ENOTFOUND' give ENOTFOUND. The user sees only that code, while the full text goes to the
      // log.
      const code = /npm (?:error|ERR!) code (\w+)/.exec(said)?.[1]
      throw new Error(`${name}连接程序安装失败，请检查网络后重试${code ? `（${code}）` : ''}`)
    }
  }

  private async downloadFeishuProgram(trace: ConnectorTrace): Promise<void> {
    const download = await this.programs.execute('feishu-installer', [], { timeoutMs: DOWNLOAD_TIMEOUT_MS, trace })
    assertSuccessful(download, '飞书连接程序下载失败')
    // An exit code of 0 doesn't prove that the file is in its place.
    if (!this.programs.hasFeishuNativeProgram()) throw new Error('飞书连接程序下载后未找到可执行文件')
  }

  private async ensureFeishuConfiguration(trace: ConnectorTrace): Promise<void> {
    const check = await this.programs.execute('lark-cli', ['config', 'show'], { timeoutMs: STATUS_TIMEOUT_MS, trace })
    // Any other status is taken to mean that there is no configuration yet, and starts a new one.
    if (check.status === 0) return logConnectorStage(trace, 'configuration-skipped', { reason: 'already-configured' })
    logConnectorStage(trace, 'configuration-started')
    const args = ['config', 'init', '--new', '--lang', 'zh_cn']
    assertSuccessful(await this.programs.execute('lark-cli', args, withPages(trace)), '飞书应用配置未完成')
    logConnectorStage(trace, 'configuration-completed')
  }

  private async runAuthorization({ id, name, binary }: CliConnectorDefinition, trace: ConnectorTrace): Promise<void> {
    logConnectorStage(trace, 'authorization-command-started')
    const login = await this.programs.execute(binary, LOGIN_ARGUMENTS[id], withPages(trace))
    assertSuccessful(login, `${name}授权未完成`)
    const { urlCount: detectedUrlCount, openedAuthorizationUrlCount: openedUrlCount } = login
    // Even a command that ended well fails here if no page was opened, whether it printed none or
    // only addresses of other domains. The two counts in the log tell these cases apart.
    if (openedUrlCount === 0) throw new Error('没有获取到授权页面，请重试；若仍未打开，请查看运行日志')
    logConnectorStage(trace, 'authorization-command-completed', { detectedUrlCount, openedUrlCount })
  }
}

/**
 * Shared by the commands in which the user has to do something in the browser; the others leave
 * printed addresses unopened.
 */
const withPages = (trace: ConnectorTrace) => ({ timeoutMs: AUTH_TIMEOUT_MS, openAuthorizationUrl: true, trace })
