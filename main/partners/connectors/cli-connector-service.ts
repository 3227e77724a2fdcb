/*
 * Finds out for a partner which connectors are installed, signed in and enabled, and changes that
 * on request. The program and its login are shared by the partners, while skills and their enabled
 * state belong to one partner, so a view joins a probe of the program with a reading of that
 * partner's skills. Authorising goes in a fixed order: program, login, skill folders, import, then
 * a fresh view that has to confirm the result. The two maps hold only work in progress: one lines
 * up the authorisations of a connector, the other lets turns share a login check.
 */
import { homedir } from 'node:os'
import { basename } from 'node:path'
import type { CliConnectorId, CliConnectorView } from '../../../common/partners/cli-connector'
import { endsWithin } from '../../../platform/ends-within'
import { startDebugTraceRun } from '../../agent/observability/debug-trace-run'
import { log } from '../../logging/product-log'
import { type ConnectorSnapshot, formatConnectorContext } from './connector-context'
import { CLI_CONNECTOR_IDS, type CliConnectorDefinition, getConnector } from './connector-definitions'
import { toUserError } from './connector-output'
import { ConnectorPrograms, type ProgramOptions } from './connector-programs'
import { ConnectorSetup, type SetupOptions } from './connector-setup'
import { type ConnectorTrace, createConnectorTrace, logConnectorStage } from './connector-trace'
import { OfficialSkills } from './official-skills'

/**
 * How long a turn waits for a login check before it goes on with a failed state. The check itself
 * may run on until STATUS_TIMEOUT_MS.
 */
const TURN_WAIT_MS = 2_000

type MaybePromise<T> = T | Promise<T>

/** A partner's skills, and which of them it uses. */
export interface ConnectorSkillGateway {
  listSkillSlugs(wkpCode: string): string[]
  listEnabledSkillSlugs(wkpCode: string): MaybePromise<string[]>
  /**
   * Callers here pass the partner's whole list, skills of no connector included, not just the
   * slugs that change.
   */
  setEnabledSkillSlugs(wkpCode: string, slugs: string[]): MaybePromise<unknown>
  importSkill(skill: { wkpCode: string; sourcePath: string; slug: string }): MaybePromise<unknown>
}

export interface CliConnectorOptions extends ProgramOptions, SetupOptions {
  skillGateway: ConnectorSkillGateway
  homeDir?: string
}

/**
 * The part of a view that doesn't depend on the partner; toView adds the skills to it.
 */
type ProgramState = Pick<CliConnectorView, 'installed' | 'authenticated' | 'error'>

/** Lets partners use DingTalk and Feishu through their makers' programs. Each view is found anew, never remembered. */
export class CliConnectorService {
  private readonly programs: ConnectorPrograms
  private readonly officialSkills: OfficialSkills
  private readonly setup: ConnectorSetup
  private readonly skills: ConnectorSkillGateway
  /** The newest authorisation of each connector, for whichever partner. */
  private readonly authorizationQueues = new Map<CliConnectorId, Promise<unknown>>()

  /** Of the programs' logins, for turns. */
  private readonly checks = new Map<CliConnectorId, { state: Promise<ProgramState>; isLate: boolean }>()

  constructor(options: CliConnectorOptions) {
    this.programs = new ConnectorPrograms(options)
    this.officialSkills = new OfficialSkills(this.programs, options.homeDir ?? homedir())
    this.setup = new ConnectorSetup(this.programs, this.officialSkills, options)
    this.skills = options.skillGateway
  }

  /**
   * Views come in the order of CLI_CONNECTOR_IDS. A program that fails shows up as an error in its
   * own view, but a failure to read the partner's skills rejects the whole list.
   */
  async list(code: string): Promise<CliConnectorView[]> {
    const wkpCode = requirePartner(code)
    return Promise.all(CLI_CONNECTOR_IDS.map(id => this.inspect(wkpCode, getConnector(id))))
  }

  /** Empty when the partner's skills can't be read: the turn matters more. */
  async getRuntimeContext(code: string): Promise<string> {
    // Stands outside the try, so a blank code throws here and doesn't pass for a partner without
    // connectors.
    const wkpCode = requirePartner(code)
    try {
      // Each start of a program holds up the next one, and Feishu's program starts a second, so it goes first.
      const inspections = CLI_CONNECTOR_IDS.toReversed().map(id => this.inspectForTurn(wkpCode, getConnector(id)))
      // The second reversal brings the entries back into the order of CLI_CONNECTOR_IDS; only the
      // starts were turned round.
      return formatConnectorContext((await Promise.all(inspections)).reverse())
    } catch (error) {
      log.warn('[cli-connector] the turn goes without the connectors', { wkpCode, error: toUserError(error) })
      return ''
    }
  }

  /** Asks the user for nothing, and tells only the log of a failure. */
  async prepareInBackground(): Promise<void> {
    const prepare = async (connector: CliConnectorDefinition) => {
      // A connector that may not be installed unasked is still prepared when its program is
      // already there, since then only its skills can be lacking.
      if (!connector.installsUnasked && !this.setup.isInstalled(connector)) return
      const trace = createConnectorTrace(connector.id)
      logConnectorStage(trace, 'background-prepare-started')
      try {
        await this.setup.ensurePrepared(connector, trace)
        logConnectorStage(trace, 'background-prepare-completed')
      } catch (error) {
        logConnectorStage(trace, 'background-prepare-failed', { error: toUserError(error) })
      }
    }
    await Promise.all(CLI_CONNECTOR_IDS.map(getConnector).map(prepare))
  }

  /** What went wrong on the way stands in the view. */
  async authorize(code: string, id: string, askingSessionId?: string): Promise<CliConnectorView> {
    const wkpCode = requirePartner(code)
    const connector = getConnector(id)
    const sessionId = askingSessionId?.trim() || undefined
    const trace = createConnectorTrace(connector.id)
    const inputs = { connectorId: connector.id, workspaceId: wkpCode }
    const run = startDebugTraceRun({ name: `connector.authorize.${id}`, inputs, metadata: { ...inputs, sessionId } })
    // No await may come between this read and the set below. Otherwise two requests could see the
    // same predecessor and run their logins side by side.
    const previous = this.authorizationQueues.get(connector.id)
    logConnectorStage(trace, 'request-received', { wkpCode, sessionId, queued: previous !== undefined })
    // allSettled lets a request go on after its predecessor has failed, and settles at once when
    // there is none. A second partner that waited here usually finds the program prepared and the
    // user signed in, so only its own skills remain to be imported.
    const flow = Promise.allSettled([previous]).then(() => this.authorizeConnector(wkpCode, connector, trace))
    this.authorizationQueues.set(connector.id, flow)
    try {
      const view = await flow
      const { status, authenticated, skillInstalled, enabled, error } = view
      const result = { connectorId: id, status, authenticated, skillInstalled, enabled, error }
      // A failed authorisation normally comes back as a view and doesn't throw, so the debug run
      // has to be closed by status.
      run[status === 'failed' ? 'error' : 'end'](result)
      return view
    } catch (error) {
      run.error(error)
      throw error
    } finally {
      // If A is running and B has queued behind it, the map holds B's flow when A ends. Deleting
      // it then would let a third request start beside B.
      if (this.authorizationQueues.get(connector.id) === flow) this.authorizationQueues.delete(connector.id)
    }
  }

  async setEnabled(code: string, connectorId: string, enabled: boolean): Promise<CliConnectorView> {
    const wkpCode = requirePartner(code)
    const connector = getConnector(connectorId)
    // Only switching on needs a program and a login; switching off works without either. The file
    // check comes first, so no process is started for a missing program. A login check that fails
    // throws its own error here.
    if (enabled && !(this.setup.isInstalled(connector) && (await this.programs.isAuthenticated(connector)))) {
      throw new Error(`请先完成${connector.name}授权`)
    }
    const owned = this.skills.listSkillSlugs(wkpCode).filter(connector.ownsSkill)
    if (enabled && owned.length === 0) throw new Error(`${connector.name}能力尚未安装，请重新授权`)
    const before = await this.skills.listEnabledSkillSlugs(wkpCode)
    // Other skills keep their place and state. With owned ['dws'] and before ['notes'], enabling
    // gives ['notes', 'dws'], and disabling that again gives ['notes']. The Set keeps a slug that
    // was already on from appearing twice.
    const after = enabled ? [...new Set([...before, ...owned])] : before.filter(slug => !owned.includes(slug))
    await this.skills.setEnabledSkillSlugs(wkpCode, after)
    const connectorSkillCount = owned.length
    log.info('[cli-connector] enabled state changed', { wkpCode, connectorId, enabled, connectorSkillCount })
    return this.inspect(wkpCode, connector)
  }

  private async authorizeConnector(
    wkpCode: string,
    connector: CliConnectorDefinition,
    trace: ConnectorTrace,
  ): Promise<CliConnectorView> {
    logConnectorStage(trace, 'flow-started', { wkpCode })
    try {
      await this.setup.ensurePrepared(connector, trace)
      await this.setup.ensureSignedIn(connector, trace)
      // The preparation has already seen to these skills for all partners; this call is for the
      // folders, which the import needs.
      const folders = await this.officialSkills.ensureOfficialSkills(connector, trace)
      await this.importSkills(wkpCode, connector, folders, trace)
      const view = await this.inspect(wkpCode, connector)
      // Checks the outcome against a fresh reading of the gateway. One owned skill that is still
      // off makes enabled false and fails the flow.
      if (!view.enabled) throw new Error('连接成功，但对应能力未能加入当前数字伙伴')
      logConnectorStage(trace, 'flow-completed', { wkpCode, skillCount: folders.length })
      return view
    } catch (cause) {
      const error = toUserError(cause)
      logConnectorStage(trace, 'flow-failed', { wkpCode, error })
      // The probe runs again, so the view still tells whether the program is there and the user
      // signed in. The flow's error comes last in the spread and replaces one that the probe may
      // have met.
      return this.toView(wkpCode, connector, { ...(await this.probe(connector, trace)), error })
    }
  }

  /** A skill that the partner has already stays as it is; the user may have changed it. */
  private async importSkills(
    wkpCode: string,
    connector: CliConnectorDefinition,
    folders: string[],
    trace: ConnectorTrace,
  ): Promise<void> {
    // The filter returns a new array, so the push below changes no list of the gateway.
    const owned = this.skills.listSkillSlugs(wkpCode).filter(connector.ownsSkill)
    for (const sourcePath of folders) {
      const slug = basename(sourcePath)
      if (owned.includes(slug)) continue
      await this.skills.importSkill({ wkpCode, sourcePath, slug })
      // Keeps the list current: a second folder of the same name is skipped, and the new slug is
      // among those to be enabled below.
      owned.push(slug)
    }
    const enabled = await this.skills.listEnabledSkillSlugs(wkpCode)
    // Covers skills the partner had before as well as new ones, so authorising also switches on an
    // owned skill that was off. With owned ['lark-a', 'lark-b'] and enabled ['notes', 'lark-a'],
    // only 'lark-b' is missing and is added at the end.
    const missing = owned.filter(slug => !enabled.includes(slug))
    const enabledChanged = missing.length > 0
    if (enabledChanged) await this.skills.setEnabledSkillSlugs(wkpCode, [...enabled, ...missing])
    const counts = { scopedSkillCount: owned.length, enabledSkillCount: owned.length }
    logConnectorStage(trace, 'skill-scope-synced', { wkpCode, ...counts, enabledChanged })
  }

  private async inspect(wkpCode: string, connector: CliConnectorDefinition): Promise<CliConnectorView> {
    return this.toView(wkpCode, connector, await this.probe(connector))
  }

  /** A turn asks only for what its partner uses, and waits for no program that hangs. */
  private async inspectForTurn(wkpCode: string, connector: CliConnectorDefinition): Promise<ConnectorSnapshot> {
    const { isUsed } = await this.usageOf(wkpCode, connector)
    // One enabled skill is enough to ask for the login. A program that isn't installed also goes
    // this way, as its probe looks at files only.
    if (isUsed || !this.setup.isInstalled(connector)) {
      return this.toView(wkpCode, connector, await this.probeInTime(connector))
    }
    // The false only satisfies the type of ProgramState. The next line replaces it with null and
    // the status with 'unknown', so the model isn't told that the user is signed out when nobody
    // has asked.
    const view = await this.toView(wkpCode, connector, { installed: true, authenticated: false })
    return { ...view, authenticated: null, status: 'unknown' }
  }

  /** All turns share one check, and only the first waits for one that takes long. */
  private async probeInTime(connector: CliConnectorDefinition): Promise<ProgramState> {
    const { id, name } = connector
    const running = this.checks.get(id)
    // The entry goes when the probe ends, so the result is shared only by turns that overlap with
    // it, and the next turn asks anew. The removal can't come before the set below, because
    // finally runs its callback later.
    const check = running ?? { state: this.probe(connector).finally(() => this.checks.delete(id)), isLate: false }
    this.checks.set(id, check)
    // Once the check is late, ||= skips the wait, and turns that come after get the late answer at
    // once until the probe has ended.
    check.isLate ||= !(await endsWithin(TURN_WAIT_MS, check.state))
    // The error makes the status 'failed', which the turn's context reports as an unknown login,
    // not as a missing one.
    return check.isLate ? { installed: true, authenticated: false, error: `${name}没有及时回应` } : check.state
  }

  /** Starts no process for a program that isn't there. */
  private async probe(connector: CliConnectorDefinition, trace?: ConnectorTrace): Promise<ProgramState> {
    if (!this.setup.isInstalled(connector)) return { installed: false, authenticated: false }
    try {
      return { installed: true, authenticated: await this.programs.isAuthenticated(connector, trace) }
    } catch (error) {
      return { installed: true, authenticated: false, error: toUserError(error) }
    }
  }

  private async toView(
    wkpCode: string,
    connector: CliConnectorDefinition,
    program: ProgramState,
  ): Promise<CliConnectorView> {
    const { id, name, description, capabilities, repository } = connector
    const { skillInstalled, enabled } = await this.usageOf(wkpCode, connector)
    // Derived before the view is put together, so status and the fields beside it rest on the same
    // readings.
    const status = statusOf(program, enabled)
    return { id, name, description, capabilities, repository, status, ...program, skillInstalled, enabled }
  }

  private async usageOf(wkpCode: string, { ownsSkill }: CliConnectorDefinition) {
    const owned = this.skills.listSkillSlugs(wkpCode).filter(ownsSkill)
    // A partner without skills of this connector spares the second call.
    const enabledSlugs = owned.length > 0 ? await this.skills.listEnabledSkillSlugs(wkpCode) : []
    const isOn = (slug: string) => enabledSlugs.includes(slug)
    // With two owned skills and one of them on, skillInstalled and isUsed are true but enabled is
    // false. The length is tested because every() is true for an empty list.
    return {
      skillInstalled: owned.length > 0,
      enabled: owned.length > 0 && owned.every(isOn),
      isUsed: owned.some(isOn),
    }
  }
}

/**
 * The order decides: a program whose check failed has authenticated false as well, and must show
 * as 'failed', not as 'needs-auth'.
 */
function statusOf({ error, installed, authenticated }: ProgramState, enabled: boolean): CliConnectorView['status'] {
  if (error) return 'failed'
  if (!installed) return 'not-installed'
  if (!authenticated) return 'needs-auth'
  return enabled ? 'connected' : 'ready'
}

/**
 * Callers go on with the trimmed code, so that ' a ' and 'a' mean the same partner.
 */
function requirePartner(wkpCode: string): string {
  if (!wkpCode.trim()) throw new Error('缺少数字伙伴工作空间')
  return wkpCode.trim()
}
