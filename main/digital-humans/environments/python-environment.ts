/*
 * Finds out which state a Python environment is in and, if the caller allows it, has a missing one
 * created. ensure answers at once and leaves creation to run in the background, while ensureAsync
 * waits for it. Both turn their input into a request, look at venvState and pass the outcome to
 * record. Background creation goes through ensureAsync too, so the map of pending runs keeps two
 * callers from creating the same environment at the same time.
 */
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { z } from 'zod'
import { createLogger } from '../../shell/logging/debug-logger'
import { resolveBasePythonPath } from './base-python'
import { createVenv, type VenvCreation, venvState } from './create-venv'
import { RuntimeHomeJsonFile } from './json-file'
import { isResolvableExecutablePath, MISSING_BASE_PYTHON } from './managed-environments'
import type { RuntimeHomePaths } from './runtime-home'

const DEFAULT_RUNTIME_PYTHON_ENV_ID = 'default'
const MAX_ERROR_CHARS = 240

const statusSchema = z.enum(['ready', 'base-fallback', 'unavailable'])

/**
 * The version accepts nothing but 1, so a manifest with another number does not pass this schema.
 */
const manifestSchema = z.object({
  kind: z.enum(['runtime.python-env', 'digital-human.python-env']),
  id: z.string(),
  version: z.literal(1),
  ref: z.string(),
  venvPath: z.string(),
  /** The interpreter to use. When the status is "unavailable" it does not exist. */
  pythonPath: z.string(),
  basePythonPath: z.string().optional(),
  status: statusSchema,
  createdAt: z.string(),
  updatedAt: z.string(),
})

const healthSchema = z.object({
  kind: z.enum(['runtime.python-env.health', 'digital-human.python-env.health']),
  id: z.string(),
  status: statusSchema,
  checkedAt: z.string(),
  venvReady: z.boolean(),
  basePythonReady: z.boolean(),
  createAttempted: z.boolean(),
  created: z.boolean(),
  dependenciesReady: z.boolean(),
  installAttempted: z.boolean(),
  requiredModules: z.array(z.string()),
  requirementsFingerprint: z.string().optional(),
  error: z.string().optional(),
})

/**
 * The types are inferred from the schemas, so a field added to a schema reaches the type without a
 * second edit.
 */
export type RuntimePythonEnvStatus = z.infer<typeof statusSchema>
export type RuntimePythonEnvironmentManifest = z.infer<typeof manifestSchema>
export type RuntimePythonEnvironmentHealth = z.infer<typeof healthSchema>

export interface RuntimePythonEnsureInput {
  envId?: string
  /** Whether a missing environment is made. */
  createIfMissing?: boolean
  /**
   * When it is left out, an interpreter is looked up with resolveBasePythonPath.
   */
  basePythonPath?: string
  /** Laid over the environment of this process. */
  baseEnv?: NodeJS.ProcessEnv
  /**
   * Limits the creation itself. A caller who joins a run already under way gets the limit of
   * whoever started it.
   */
  timeoutMs?: number
}

export interface RuntimePythonEnsureResult {
  envId: string
  ref: string
  manifest: RuntimePythonEnvironmentManifest
  health: RuntimePythonEnvironmentHealth
}

/**
 * createVenv reports how creation went. Whether it was needed and allowed at all is decided here,
 * so that is carried alongside.
 */
type Creation = VenvCreation & { attempted: boolean }

// The environment has no packages of its own to check. Readers compare this text with that of their lists.
const NO_REQUIREMENTS = createHash('sha256').update('{"requiredModules":[],"requirements":[]}').digest('hex')

const logger = createLogger('runtime:python-env')

/** Says which Python digital humans work with, and keeps the answer beside the environment. */
export class RuntimePythonEnvironmentService {
  /**
   * Runs in progress, by environment id. An entry lives from the start of a run until it succeeds
   * or fails.
   */
  private readonly pending = new Map<string, Promise<RuntimePythonEnsureResult>>()
  private readonly now: () => string
  /**
   * Lie under each input. A key that the input holds wins, even when its value is undefined.
   */
  private readonly defaults: RuntimePythonEnsureInput

  constructor(
    private readonly paths: RuntimeHomePaths,
    options: { now?: () => string; defaultEnsureOptions?: RuntimePythonEnsureInput } = {},
  ) {
    this.now = options.now ?? (() => new Date().toISOString())
    this.defaults = options.defaultEnsureOptions ?? {}
  }

  defaultRef(): string {
    return environmentRef(DEFAULT_RUNTIME_PYTHON_ENV_ID)
  }

  ensureDefault(input: RuntimePythonEnsureInput = {}): RuntimePythonEnsureResult {
    // The id comes after the spread, so an envId in the input cannot redirect this call to another
    // environment.
    return this.ensure({ ...input, envId: DEFAULT_RUNTIME_PYTHON_ENV_ID })
  }

  async ensureDefaultAsync(input: RuntimePythonEnsureInput = {}): Promise<RuntimePythonEnsureResult> {
    return this.ensureAsync({ ...input, envId: DEFAULT_RUNTIME_PYTHON_ENV_ID })
  }

  /** Answers with the present state. A missing environment is made in the background, if that is allowed. */
  ensure(input: RuntimePythonEnsureInput = {}): RuntimePythonEnsureResult {
    const request = this.request(input)
    // An attempt means that the environment is not ready and that the caller allowed creation. It
    // counts as one even if no base interpreter exists, and the error then says so.
    const attempted = !venvState(request.env).ready && request.createIfMissing
    const error = attempted && !request.canCreate ? MISSING_BASE_PYTHON : venvState(request.env).error
    // Recorded before creation starts, so the caller gets the state as it is now, with created
    // false. A later call or ensureAsync shows the result.
    const result = this.record(request, { attempted, created: false, error })
    if (attempted && request.canCreate) {
      // The original input is passed on and worked out again there. The catch is needed because
      // nobody awaits this promise, and a failure would otherwise be an unhandled rejection.
      this.ensureAsync(input).catch(error => logger.error('[runtime:python-env] background creation failed', error))
    }
    return result
  }

  /** Waits for the environment to be made, if that is allowed and needed. */
  async ensureAsync(input: RuntimePythonEnsureInput = {}): Promise<RuntimePythonEnsureResult> {
    // Works out the id from the merged input, as request does, so that the key here and the
    // environment used there agree.
    const envId = environmentId({ ...this.defaults, ...input })
    const pending = this.pending.get(envId)
    // Whoever comes second gets the first run's result, and the other options of the second call
    // have no effect.
    if (pending) return pending
    // Removed on failure as well, so a failed run is not handed out for good and the next call
    // tries again. The removal cannot come before the set below, as finally callbacks run later.
    const ensuring = this.createAndRecord(input).finally(() => this.pending.delete(envId))
    this.pending.set(envId, ensuring)
    return ensuring
  }

  readManifest(envId: string): RuntimePythonEnvironmentManifest | null {
    return this.manifestFile(envId).read()
  }

  readHealth(envId: string): RuntimePythonEnvironmentHealth | null {
    return this.healthFile(envId).read()
  }

  private async createAndRecord(input: RuntimePythonEnsureInput): Promise<RuntimePythonEnsureResult> {
    const request = this.request(input)
    const known = this.knownReady(request)
    // An answer from knownReady ends the run here, without creating or recording anything.
    if (known) return known
    const attempted = !venvState(request.env).ready && request.createIfMissing
    // Either the environment is ready or creation was not allowed. The present state is recorded
    // with whatever error venvState reports.
    if (!attempted) return this.record(request, { attempted, created: false, error: venvState(request.env).error })
    const creation = request.canCreate
      ? await createVenv(request.env, {
          basePythonPath: request.basePythonPath,
          env: { ...process.env, ...request.baseEnv },
          timeoutMs: request.timeoutMs,
        })
      : { created: false, error: MISSING_BASE_PYTHON }
    return this.record(request, { ...creation, attempted })
  }

  private request(input: RuntimePythonEnsureInput) {
    const merged = { ...this.defaults, ...input }
    const envId = environmentId(merged)
    const env = this.paths.pythonEnv(envId)
    // Runs for each request, even one that may not create an environment, so the root folder
    // exists afterwards in any case.
    mkdirSync(env.root, { recursive: true })
    const found = merged.basePythonPath ?? resolveBasePythonPath({}, { ...process.env, ...merged.baseEnv })
    // An empty path must not reach resolve, which would turn it into the working directory. That
    // directory exists, so canCreate would come out true without an interpreter. existsSync is
    // false for the empty string.
    const basePythonPath = found ? resolve(found) : ''
    return {
      ...merged,
      envId,
      env,
      createIfMissing: merged.createIfMissing ?? false,
      basePythonPath,
      canCreate: existsSync(basePythonPath),
      startedAt: this.now(),
    }
  }
}
