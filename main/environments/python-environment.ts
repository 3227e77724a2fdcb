/*
 * Decides which Python interpreter an environment id stands for, creates the virtual environment
 * when asked to, and stores the decision as a manifest and a health record. A call is first turned
 * into a request that fixes the base Python, the child environment and the start time; the state
 * is then looked up or changed, and recorded. The synchronous way answers with the present state
 * and leaves creation to the asynchronous one, which runs one creation per id and shares its
 * promise with whoever asks meanwhile.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { resolve } from 'node:path'
import { sha256 } from '../../platform/sha256'
import { createLogger } from '../logging/debug-logger'
import { prepareBasePython, resolveBasePythonPath } from './base-python'
import { createVenv, type PythonEnvironmentPaths, type VenvCreation, venvState } from './create-venv'
import { RuntimeHomeJsonFile } from './json-file'
import { MISSING_BASE_PYTHON } from './managed-environments'
import {
  isRuntimePythonEnvironmentHealth,
  isRuntimePythonEnvironmentManifest,
  type RuntimePythonEnvironmentHealth,
  type RuntimePythonEnvironmentManifest,
} from './python-environment-records'
import type { RuntimeHomePaths } from './runtime-home'

export const DEFAULT_RUNTIME_PYTHON_ENV_ID = 'default'
/**
 * The three dots of a shortened message are included.
 */
const MAX_ERROR_CHARS = 240

/**
 * Laid over the defaults given to the constructor, key by key. A key that is present but undefined
 * also hides its default.
 */
export interface RuntimePythonEnsureInput {
  envId?: string
  /** Whether a missing environment is made. */
  createIfMissing?: boolean
  basePythonPath?: string
  /** Laid over the environment of this process. */
  baseEnv?: NodeJS.ProcessEnv
  timeoutMs?: number
}

export interface RuntimePythonEnsureResult {
  envId: string
  ref: string
  manifest: RuntimePythonEnvironmentManifest
  health: RuntimePythonEnvironmentHealth
}

// The environment has no packages of its own that would need a check.
const NO_REQUIREMENTS = sha256('{"requiredModules":[],"requirements":[]}')

const logger = createLogger('runtime:python-env')

/**
 * One call's input after defaults and lookups. The base Python is an absolute path that existed
 * when the request was built, or undefined.
 */
interface EnsureRequest {
  envId: string
  env: PythonEnvironmentPaths
  basePythonPath?: string
  /** The environment is missing and may be made. */
  toBeCreated: boolean
  childEnv: NodeJS.ProcessEnv
  timeoutMs?: number
  startedAt: string
}

/** Says which Python digital humans work with, and keeps the answer beside the environment. */
export class RuntimePythonEnvironmentService {
  /**
   * Running calls by trimmed environment id. A caller who joins one gets the result of the first
   * caller's input, not of its own.
   */
  private readonly pending = new Map<string, Promise<RuntimePythonEnsureResult>>()
  private readonly now: () => string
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
    // The id comes last so that one in the input can't replace it.
    return this.ensure({ ...input, envId: DEFAULT_RUNTIME_PYTHON_ENV_ID })
  }

  ensureDefaultAsync(input: RuntimePythonEnsureInput = {}): Promise<RuntimePythonEnsureResult> {
    return this.ensureAsync({ ...input, envId: DEFAULT_RUNTIME_PYTHON_ENV_ID })
  }

  /** Answers with the present state at once. What is missing and may be made is made in the background. */
  ensure(input: RuntimePythonEnsureInput = {}): RuntimePythonEnsureResult {
    const request = this.request(input)
    // Recorded before the creation starts, so the answer and the files show the base Python for
    // the time being.
    const result = this.record(request, { created: false, error: creationObstacle(request) })
    if (request.toBeCreated && !result.health.error) {
      // Nobody waits for this promise, so a failure must be caught here or it would be an
      // unhandled rejection.
      this.ensureAsync(input).catch(error => logger.error('[runtime:python-env] creation failed', error))
    }
    return result
  }

  /** Waits until the environment is made, if it is missing and may be made. */
  async ensureAsync(input: RuntimePythonEnsureInput = {}): Promise<RuntimePythonEnsureResult> {
    const envId = this.environmentId(input)
    const pending = this.pending.get(envId)
    if (pending) return pending
    // There is no await between the lookup above and the entry below, so two calls can't both
    // start. The entry goes away after a failure too, which lets the next call try again.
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
    // Has to finish before the request is built, because the request looks up the base Python
    // synchronously.
    await prepareBasePython(this.childEnvironment(input))
    const request = this.request(input)
    // An environment that is ready and recorded as such returns here, without a write.
    const known = this.recordedAsReady(request)
    if (known) return known
    const { env, basePythonPath, childEnv, timeoutMs } = request
    const obstacle = creationObstacle(request)
    // A wanted environment without a base Python already has an obstacle; the separate check also
    // tells the compiler that the path is defined below.
    if (!request.toBeCreated || !basePythonPath || obstacle) {
      return this.record(request, { created: false, error: obstacle })
    }
    return this.record(request, await createVenv(env, { basePythonPath, env: childEnv, timeoutMs }))
  }

  private request(input: RuntimePythonEnsureInput): EnsureRequest {
    const { createIfMissing = false, timeoutMs, ...options } = { ...this.defaults, ...input }
    const envId = this.environmentId(input)
    const env = this.paths.pythonEnv(envId)
    mkdirSync(env.root, { recursive: true })
    const childEnv = this.childEnvironment(input)
    // A given path that does not exist counts as no base Python. No other one is searched for in
    // its place.
    const basePython = options.basePythonPath || resolveBasePythonPath({}, childEnv)
    return {
      envId,
      env,
      basePythonPath: basePython && existsSync(basePython) ? resolve(basePython) : undefined,
      toBeCreated: createIfMissing && !venvState(env).ready,
      childEnv,
      timeoutMs,
      startedAt: this.now(),
    }
  }

  private childEnvironment(input: RuntimePythonEnsureInput): NodeJS.ProcessEnv {
    const { baseEnv } = { ...this.defaults, ...input }
    return { ...process.env, ...baseEnv }
  }

  private environmentId(input: RuntimePythonEnsureInput): string {
    // A blank id falls back to "default" just like a missing one.
    return { ...this.defaults, ...input }.envId?.trim() || DEFAULT_RUNTIME_PYTHON_ENV_ID
  }

  /** Every start of the program asks; it should cost a few file reads once the environment is there. */
  private recordedAsReady({ envId, env }: EnsureRequest): RuntimePythonEnsureResult | undefined {
    const manifest = this.readManifest(envId)
    const health = this.readHealth(envId)
    // The records may be older than the folder, so the environment itself is looked at as well.
    if (!manifest || !health || !venvState(env).ready) return undefined
    // The stored interpreter path must be the present one, so records that name another location
    // are not reused. A missing or different fingerprint also leads to a new record.
    const isCurrent =
      manifest.status === 'ready' &&
      manifest.pythonPath === env.executable &&
      health.status === 'ready' &&
      health.dependenciesReady &&
      health.requirementsFingerprint === NO_REQUIREMENTS
    return isCurrent ? { envId, ref: manifest.ref, manifest, health } : undefined
  }

  private record(request: EnsureRequest, { created, error }: VenvCreation): RuntimePythonEnsureResult {
    const { envId, env, basePythonPath, toBeCreated, startedAt } = request
    // Looked at again, since the environment may have been created after the request was built.
    const venvReady = venvState(env).ready
    // A ready environment wins even if the base Python is gone. Without it, an existing base
    // Python gives "base-fallback", and only when both are missing is it "unavailable".
    const status = venvReady ? 'ready' : basePythonPath ? 'base-fallback' : 'unavailable'
    const ref = environmentRef(envId)
    // Until the environment is ready, pythonPath is the base Python, for example /usr/bin/python3.
    // With neither there, it names the environment's interpreter although that does not exist. The
    // creation time is carried over from the stored manifest, so it must be read before the write
    // below.
    const manifest: RuntimePythonEnvironmentManifest = {
      kind: 'runtime.python-env',
      id: envId,
      version: 1,
      ref,
      venvPath: env.venv,
      pythonPath: (!venvReady && basePythonPath) || env.executable,
      basePythonPath,
      status,
      createdAt: this.readManifest(envId)?.createdAt ?? startedAt,
      updatedAt: startedAt,
    }
    // createAttempted says that the environment was missing and wanted, so it is true even when no
    // base Python was there to make it. The dependencies count as ready with the base Python too,
    // as none are required.
    const health: RuntimePythonEnvironmentHealth = {
      kind: 'runtime.python-env.health',
      id: envId,
      status,
      checkedAt: startedAt,
      venvReady,
      basePythonReady: basePythonPath !== undefined,
      createAttempted: toBeCreated,
      created,
      dependenciesReady: status !== 'unavailable',
      installAttempted: false,
      requiredModules: [],
      requirementsFingerprint: NO_REQUIREMENTS,
      error:
        error && summarizePythonEnvError(error, [this.paths.root, env.root, env.venv, env.executable, basePythonPath]),
    }
    writeChange(this.manifestFile(envId), manifest, 'updatedAt')
    writeChange(this.healthFile(envId), health, 'checkedAt')
    logger.debug('[runtime:python-env] ensured', { envId, ref, status, toBeCreated, created, error: health.error })
    return { envId, ref, manifest, health }
  }

  /**
   * The file object checks what it reads, and a missing or damaged record comes back as null.
   */
  private manifestFile(envId: string) {
    return new RuntimeHomeJsonFile<RuntimePythonEnvironmentManifest | null>(
      this.paths.pythonEnvManifestFile(envId),
      () => null,
      isRuntimePythonEnvironmentManifest,
    )
  }

  private healthFile(envId: string) {
    return new RuntimeHomeJsonFile<RuntimePythonEnvironmentHealth | null>(
      this.paths.pythonEnvHealthFile(envId),
      () => null,
      isRuntimePythonEnvironmentHealth,
    )
  }
}

/** Every app tool and every agent asks first, and each write waits for the disk: a new time alone is not worth it. */
function writeChange<T extends object>(file: RuntimeHomeJsonFile<T | null>, value: T, time: keyof T): void {
  // JSON.stringify leaves out undefined values, so the time drops out of the comparison. A missing
  // record becomes "{}" and differs from any real one, so the first write happens. The time in the
  // file is therefore that of the last change, not of the last call.
  const withoutTime = (record: T | null) => JSON.stringify({ ...record, [time]: undefined })
  if (withoutTime(file.read()) !== withoutTime(value)) file.write(value)
}

const environmentRef = (envId: string) => `execution-envs/python/${envId}`

/** Why a wanted environment can't be made now. */
function creationObstacle({ env, basePythonPath, toBeCreated }: EnsureRequest): string | undefined {
  // A missing base Python is named first. Otherwise the error found in the environment's state
  // counts, which may be undefined, even if nothing is to be created.
  return toBeCreated && !basePythonPath ? MISSING_BASE_PYTHON : venvState(env).error
}

/** One short line for pages and logs, without the user's folders. */
export function summarizePythonEnvError(text: string, pathsToHide: readonly (string | undefined)[]): string {
  // Longer paths go first: if /envs were replaced before /envs/venv, the rest "/venv" would stay
  // in the text. The filter makes a new array, so sorting does not reorder the caller's.
  const paths = pathsToHide.filter(path => path !== undefined).sort((a, b) => b.length - a.length)
  const hidden = paths.reduce((rest, path) => rest.replaceAll(path, '<runtime-path>'), text)
  const line = hidden.replace(/\s+/g, ' ').trim()
  // A line of 240 characters stays whole; one of 241 keeps its first 237 and gets three dots.
  return line.length > MAX_ERROR_CHARS ? `${line.slice(0, MAX_ERROR_CHARS - 3)}...` : line
}
