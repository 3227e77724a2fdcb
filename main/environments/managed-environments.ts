/*
 * Works out where the shared Python and Node environments live and which variables lead programs
 * to them. The functions build on each other: the paths come from the environment variables, the
 * status of Python from those paths and the files on disk, and the variables for sessions from
 * both. Nothing here waits for a creation: asking for the status, or for the variables of a
 * session, may start one in the background, and the base Python serves until a later call finds
 * the environment ready. Callers have to pass the same `baseEnv` settings throughout, since these
 * decide which folder is meant.
 */
import { existsSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { npmRegistryUrl, pipIndexUrl } from '../config/endpoints'
import { log } from '../logging/product-log'
import { expandPath } from '../store/paths'
import { resolveBasePythonPath } from './base-python'
import { firstSet } from './bundled-interpreters'
import { createVenv, type PythonEnvironmentPaths, pythonEnvironmentPaths, venvState } from './create-venv'
import { mergePathList, prependPathEntries } from './path-lists'
import { resolveScriptRuntime, type ScriptRuntimeContext } from './script-runtimes'

export const MISSING_BASE_PYTHON = 'Bundled/base Python was not found; runtime Python venv was not created.'

export interface ManagedExecutionEnvironmentPaths {
  root: string
  python: PythonEnvironmentPaths
  node: {
    root: string
    nodeModules: string
    bin: string
    cache: string
    tmp: string
    packageJson: string
    packageLock: string
  }
}

export interface ManagedEnvironmentOptions {
  baseEnv?: NodeJS.ProcessEnv
  hostRuntime?: ScriptRuntimeContext
}

export interface WorkspacePythonEnvOptions extends ManagedEnvironmentOptions {
  workspaceRootPath: string
  basePythonPath?: string
  /** True unless said otherwise. The creation then runs in the background. */
  createIfMissing?: boolean
}

export interface WorkspacePythonEnvStatus {
  status: 'ready' | 'base-fallback' | 'unavailable'
  workspaceRootPath: string
  paths: PythonEnvironmentPaths
  /**
   * Says only what is on disk. It can be true while sessions use another interpreter that the user
   * named.
   */
  venvReady: boolean
  /**
   * Also true for a bare name such as `python3`, which nobody has looked up yet.
   */
  basePythonReady: boolean
  /**
   * A creation was called for. It is also true while one is still running, and when there was no
   * base Python to start it with.
   */
  createAttempted: boolean
  /** The interpreter that sessions use. */
  activePythonPath?: string
  basePythonPath?: string
  /**
   * Can come with `base-fallback` too: sessions work, but the last creation failed.
   */
  error?: string
}

/** The folder of the Python and Node environments that all partners share. */
export function resolveManagedExecutionEnvironmentsHome(baseEnv: NodeJS.ProcessEnv = process.env): string {
  // The caller's value goes before that of the process, and a blank one counts as not set.
  const named = (name: string) => baseEnv[name]?.trim() || process.env[name]?.trim()
  const home = named('KORVANE_EXECUTION_ENVS_HOME')
  if (home) return expandPath(home)
  // The fallback adds a folder: `/srv/k` as runtime home gives `/srv/k/execution-envs`, while the
  // variable above is taken as the folder itself.
  const runtimeHome = named('KORVANE_RUNTIME_HOME')
  if (runtimeHome) return join(expandPath(runtimeHome), 'execution-envs')
  // There is no default place, so a caller without either variable fails here instead of filling
  // some unexpected folder.
  throw new Error('KORVANE_EXECUTION_ENVS_HOME or KORVANE_RUNTIME_HOME is required')
}

export function getManagedExecutionEnvironmentPaths(
  baseEnv: NodeJS.ProcessEnv = process.env,
): ManagedExecutionEnvironmentPaths {
  const root = resolveManagedExecutionEnvironmentsHome(baseEnv)
  const node = join(root, 'node/default')
  const nodeModules = join(node, 'node_modules')
  return {
    root,
    python: pythonEnvironmentPaths(join(root, 'python/default')),
    node: {
      root: node,
      nodeModules,
      bin: join(nodeModules, '.bin'),
      cache: join(node, 'cache'),
      tmp: join(node, 'tmp'),
      packageJson: join(node, 'package.json'),
      packageLock: join(node, 'package-lock.json'),
    },
  }
}

/** What installers and connector programs need on top of their environment. */
export function buildManagedDependencyEnvOverrides(options: ManagedEnvironmentOptions = {}): Record<string, string> {
  const { baseEnv = process.env, hostRuntime } = options
  const { root, node } = getManagedExecutionEnvironmentPaths(baseEnv)
  const pipIndex = pipIndexUrl()
  const registry = npmRegistryUrl()
  // Index and registry are left out when none is configured, so that no empty value hides the
  // tools' own settings. The npm names appear in both spellings because names are case-sensitive
  // outside Windows, and an inherited value in the other spelling would otherwise stay beside the
  // new one.
  return {
    KORVANE_EXECUTION_ENVS_HOME: root,
    KORVANE_NODE_ENV: node.root,
    KORVANE_NODE_MODULES: node.nodeModules,
    ...(pipIndex && { KORVANE_PIP_INDEX_URL: pipIndex, PIP_INDEX_URL: pipIndex }),
    PIP_DISABLE_PIP_VERSION_CHECK: '1',
    ...(registry && { KORVANE_NPM_REGISTRY: registry, NPM_CONFIG_REGISTRY: registry, npm_config_registry: registry }),
    NPM_CONFIG_CACHE: node.cache,
    npm_config_cache: node.cache,
    NODE_PATH: mergePathList(node.nodeModules, baseEnv.NODE_PATH),
    ...nodeVariables(node.bin, baseEnv, hostRuntime),
  }
}

function nodeVariables(
  binFolder: string,
  baseEnv: NodeJS.ProcessEnv,
  hostRuntime?: ScriptRuntimeContext,
): Record<string, string> {
  let command: string
  try {
    command = resolveScriptRuntime('node', hostRuntime, baseEnv).command
  } catch {
    // Without Node, what needs it says so itself.
    return {}
  }
  // The managed packages' programs come before the folder of Node itself. `path.name` keeps the
  // spelling that `baseEnv` uses, such as `Path`.
  const path = prependPathEntries(baseEnv, [binFolder, folderOf(command)])
  const npmCli = resolveNpmCliPath(command, baseEnv)
  return {
    KORVANE_NODE: command,
    DRELLIS_NODE: command,
    [path.name]: path.value,
    ...(npmCli && { KORVANE_NPM_CLI: npmCli }),
  }
}

/** The script of the npm that belongs to a Node. */
export function resolveNpmCliPath(nodeCommand: string, baseEnv: NodeJS.ProcessEnv = process.env): string | undefined {
  // A named script that does not exist is no error; the search beside Node goes on as if none were
  // named.
  const named = baseEnv.KORVANE_NPM_CLI?.trim()
  if (named && existsSync(named)) return resolve(named)
  // A bare `node` does not tell where it is installed, so there is no folder to search from.
  if (!isAbsolute(nodeCommand)) return undefined
  const folder = dirname(nodeCommand)
  const parent = dirname(folder)
  // For `/opt/node/bin/node` this tries `/opt/node/bin`, `/opt/node/bin/lib`, `/opt/node/lib` and
  // `/opt/node`, and the usual Unix layout matches at the third. On Windows npm lies beside the
  // program, which the first covers.
  return [folder, join(folder, 'lib'), join(parent, 'lib'), parent]
    .map(place => join(place, 'node_modules/npm/bin/npm-cli.js'))
    .find(path => existsSync(path))
}

/** What sessions of the agent need on top of their environment: the managed Python and Node come first. */
export function buildManagedExecutionEnvOverrides(options: WorkspacePythonEnvOptions): Record<string, string> {
  const { baseEnv = process.env } = options
  // More than a look: this call may start the creation of the environment.
  const { paths, venvReady, activePythonPath, basePythonPath } = getWorkspacePythonEnvStatus(options)
  // Later entries win over those for installers. `VIRTUAL_ENV` is set once the environment is
  // ready, even if the user named another interpreter, but not while the base Python stands in for
  // an unfinished environment.
  const overrides: Record<string, string> = {
    ...buildManagedDependencyEnvOverrides(options),
    KORVANE_PYTHON_RUNTIME_DIR: paths.root,
    KORVANE_PYTHON_VENV: paths.venv,
    KORVANE_PYTHON_TMP_DIR: paths.tmp,
    ...(basePythonPath && { KORVANE_PYTHON_BASE: basePythonPath, DRELLIS_PYTHON_BASE: basePythonPath }),
    ...(activePythonPath && { KORVANE_PYTHON: activePythonPath, DRELLIS_PYTHON: activePythonPath }),
    ...((venvReady || activePythonPath === paths.executable) && { VIRTUAL_ENV: paths.venv }),
  }
  const baseFolder = folderOf(basePythonPath)
  const folders = [
    venvReady ? paths.bin : undefined,
    folderOf(activePythonPath),
    baseFolder,
    baseFolder && process.platform === 'win32' ? join(baseFolder, 'Scripts') : undefined,
  ]
  // The overrides are merged in first because they may already hold a search path with Node's
  // folders. Starting from `baseEnv` alone would drop those when the last line replaces the value.
  // Python's folders thus end up before Node's.
  const path = prependPathEntries({ ...baseEnv, ...overrides }, folders)
  return { ...overrides, [path.name]: path.value }
}

/** Looks at the shared Python environment without waiting for anything. */
export function getWorkspacePythonEnvStatus(options: WorkspacePythonEnvOptions): WorkspacePythonEnvStatus {
  const { baseEnv = process.env, createIfMissing = true } = options
  const paths = getManagedExecutionEnvironmentPaths(baseEnv).python
  const named = firstSet(baseEnv, 'DRELLIS_PYTHON', 'KORVANE_PYTHON')
  // A base Python from the variables goes before the one in the options, and only without both is
  // one searched for.
  const basePythonPath =
    firstSet(baseEnv, 'DRELLIS_PYTHON_BASE', 'KORVANE_PYTHON_BASE') ??
    (options.basePythonPath || resolveBasePythonPath(options.hostRuntime, baseEnv))
  const basePythonReady = isResolvableExecutablePath(basePythonPath)
  const { ready: venvReady, error } = venvState(paths)
  // Four things must hold: the user named no interpreter, the environment is not ready, the caller
  // allows a creation, and none has failed since the start. Without the last, each status call
  // after a failure would announce a creation that `createVenv` refuses to repeat.
  const createAttempted = !named && !venvReady && createIfMissing && !error
  if (createAttempted && basePythonPath && existsSync(basePythonPath))
    createInBackground(paths, basePythonPath, baseEnv)

  const facts = {
    workspaceRootPath: resolveWorkspaceRootPath(options.workspaceRootPath),
    paths,
    venvReady,
    basePythonReady,
    createAttempted,
    basePythonPath,
  }
  // A named interpreter is final. If it is missing, the answer is `unavailable` even when the
  // shared environment is ready, so the wrong setting shows instead of being passed over.
  if (named) {
    return isResolvableExecutablePath(named)
      ? { ...facts, status: 'ready', activePythonPath: named }
      : {
          ...facts,
          status: 'unavailable',
          activePythonPath: named,
          error: `Configured Python runtime was not found: ${named}`,
        }
  }
  if (venvReady) return { ...facts, status: 'ready', activePythonPath: paths.executable }
  // Carries the error of a failed creation along. While the first creation still runs there is
  // none.
  if (basePythonReady) return { ...facts, status: 'base-fallback', activePythonPath: basePythonPath, error }
  // No active interpreter is given here, so `buildManagedExecutionEnvOverrides` leaves
  // `KORVANE_PYTHON` out.
  return {
    ...facts,
    status: 'unavailable',
    error:
      error ??
      (createAttempted
        ? MISSING_BASE_PYTHON
        : 'Bundled/base Python was not found; runtime Python environment is unavailable.'),
  }
}

function createInBackground(paths: PythonEnvironmentPaths, basePythonPath: string, baseEnv: NodeJS.ProcessEnv): void {
  // The promise can go unawaited because `createVenv` turns a failed run into a result with
  // `error` instead of rejecting. Calls during a creation share it, so asking for the status often
  // starts no second process.
  void createVenv(paths, { basePythonPath, env: { ...process.env, ...baseEnv } }).then(({ error }) => {
    if (error) log.warn('The Python environment could not be created.', error)
  })
}

/** A bare name is left to the system's search, which happens when the program starts. */
function isResolvableExecutablePath(path: string | undefined): boolean {
  // `python3` gives true unchecked, `/no/python` gives false if there is no such file, and a
  // missing path gives false.
  return Boolean(path) && (!isAbsolute(path ?? '') || existsSync(path ?? ''))
}

function resolveWorkspaceRootPath(path: string): string {
  const root = resolve(path)
  // `/work/plan/.AI` becomes `/work/plan`, in whatever case the name is written. Only the last
  // part of the path counts, so a folder inside `.ai` stays as it is.
  return basename(root).toLowerCase() === '.ai' ? dirname(root) : root
}

/** A bare program name has no folder: "." would put the working folder on the search path. */
const folderOf = (program: string | undefined) => (program && isAbsolute(program) ? dirname(program) : undefined)
