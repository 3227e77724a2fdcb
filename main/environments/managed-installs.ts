/*
 * Installs Python or npm packages into the environment that a language's installs share, by
 * running pip or npm as a child process. The package specs are checked first, then the install
 * joins the queue of its language, so pip and npm may run side by side but two installs of one
 * language may not. When its turn comes, the folders are made, the command line is built for the
 * language, and the outcome of the process becomes either a result or a shortened error.
 */
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { npmRegistryUrl, pipIndexUrl } from '../config/endpoints'
import { venvState } from './create-venv'
import {
  buildManagedDependencyEnvOverrides,
  getManagedExecutionEnvironmentPaths,
  type ManagedEnvironmentOptions,
  type ManagedExecutionEnvironmentPaths,
  resolveNpmCliPath,
} from './managed-environments'
import { executeScriptProcess } from './script-process'
import { resolveScriptRuntime } from './script-runtimes'

const DEFAULT_INSTALL_TIMEOUT_MS = 5 * 60_000
const MAX_INSTALL_OUTPUT_CHARS = 1_000_000
const MAX_ERROR_CHARS = 1_200
const MAX_SPEC_CHARS = 256

export interface InstallRequest extends ManagedEnvironmentOptions {
  language: 'python3' | 'node'
  /** As pip or npm take them. Never from a model or a page: npm also takes folders, addresses and repositories. */
  packages: readonly string[]
  /**
   * Limits the installer process alone; time spent waiting in the queue does not count.
   */
  timeoutMs?: number
  /** Node only. */
  ignoreScripts?: boolean
}

/**
 * Given only for a run that ended with status 0. The output is passed on as captured, so unlike
 * the error messages it may still name the user's folders.
 */
export interface InstallResult {
  language: InstallRequest['language']
  packages: string[]
  stdout: string
  stderr: string
}

// The last install that was asked for in each language.
const installQueues = new Map<InstallRequest['language'], Promise<unknown>>()

/** Installs packages into the shared environment of a language, one install at a time. */
export async function installManagedDependencies(request: InstallRequest): Promise<InstallResult> {
  // Checked before queueing, so a bad spec fails at once and takes no place in the queue.
  const packages = normalizePackageSpecs(request.packages)
  const previous = installQueues.get(request.language)
  // A failure of the install before belongs to its own caller; it is swallowed here so that this
  // one still runs.
  const install = Promise.resolve(previous?.catch(() => {})).then(() => runInstall(request, packages))
  installQueues.set(request.language, install)
  try {
    return await install
  } finally {
    // A later request may have put its own promise here by now. Deleting that would let the next
    // request start beside it.
    if (installQueues.get(request.language) === install) installQueues.delete(request.language)
  }
}

function normalizePackageSpecs(specs: readonly string[]): string[] {
  // Trimmed before the set is built, so " numpy" and "numpy" count as one.
  const packages = [...new Set(specs.map(spec => spec.trim()))]
  for (const spec of packages) {
    // pip and npm would read a spec with a leading dash as an option.
    if (!spec || spec.length > MAX_SPEC_CHARS || spec.startsWith('-') || /[\x00-\x1f\x7f]/.test(spec)) {
      throw new Error(`Invalid dependency package spec: ${JSON.stringify(spec)}`)
    }
  }
  if (packages.length === 0) throw new Error('At least one dependency package is required.')
  return packages
}

async function runInstall(request: InstallRequest, packages: string[]): Promise<InstallResult> {
  const { language, baseEnv = process.env, timeoutMs = DEFAULT_INSTALL_TIMEOUT_MS } = request
  const paths = getManagedExecutionEnvironmentPaths(baseEnv)
  // The overrides win over the caller's environment, and the temp variables set further down win
  // over both.
  const env = { ...baseEnv, ...buildManagedDependencyEnvOverrides(request) }
  for (const folder of [paths.python.tmp, paths.node.cache, paths.node.tmp]) await mkdir(folder, { recursive: true })

  const { root, tmp } = language === 'python3' ? paths.python : paths.node
  const [command, ...args] = language === 'python3' ? pipCommand(paths) : await npmCommand(paths, env, request)
  const run = await executeScriptProcess({
    command,
    args: [...args, ...packages],
    cwd: root,
    env: { ...env, TMPDIR: tmp, TMP: tmp, TEMP: tmp },
    timeoutMs,
    maxCaptureChars: MAX_INSTALL_OUTPUT_CHARS,
  }).catch((error: Error) => {
    throw installerError(error.message, paths.root)
  })
  if (run.timedOut) throw installerError(`Dependency installation timed out after ${timeoutMs}ms`, paths.root)
  if (run.code !== 0) {
    // Blank stderr gives way to stdout, and the exit status is named only when both are blank.
    const said = run.stderr.trim() || run.stdout.trim()
    throw installerError(said || `dependency installer exited with status ${run.code}`, paths.root)
  }
  return { language, packages, stdout: run.stdout, stderr: run.stderr }
}

function pipCommand({ python }: ManagedExecutionEnvironmentPaths): [string, ...string[]] {
  // pip runs as a module of the environment's own interpreter, so that must be there already;
  // nothing here creates it.
  if (!venvState(python).ready) throw new Error('The default Python environment is not ready.')
  const index = pipIndexUrl()
  const flags = ['--disable-pip-version-check', '--no-input', ...(index ? ['--index-url', index] : [])]
  return [python.executable, '-m', 'pip', 'install', ...flags]
}

async function npmCommand(
  { node }: ManagedExecutionEnvironmentPaths,
  env: NodeJS.ProcessEnv,
  { hostRuntime, ignoreScripts }: InstallRequest,
): Promise<[string, ...string[]]> {
  // Written only when missing, because npm records installed packages in this file and a new one
  // would forget them.
  if (!existsSync(node.packageJson)) {
    const manifest = { name: 'korvane-runtime-dependencies', private: true }
    await writeFile(node.packageJson, `${JSON.stringify(manifest, null, 2)}\n`)
  }
  const { command } = resolveScriptRuntime('node', hostRuntime, env)
  const npm = resolveNpmCliPath(command, env)
  if (!npm) throw new Error('The npm client for the bundled Node.js runtime was not found.')
  const registry = npmRegistryUrl()
  const flags = [
    ...['--prefix', node.root],
    ...(registry ? ['--registry', registry] : []),
    ...['--no-audit', '--no-fund', '--save-exact'],
    ...(ignoreScripts ? ['--ignore-scripts'] : []),
  ]
  return [command, npm, 'install', ...flags]
}

/** Installer errors end in logs and on pages: one short line without the user's folders. */
function installerError(text: string, environmentsHome: string): Error {
  // Folders are replaced before blanks are collapsed, since a path with two blanks in a row would
  // no longer match afterwards. The second replacement catches Windows paths written with forward
  // slashes.
  const cleaned = text
    .replaceAll(environmentsHome, '<execution-environments>')
    .replaceAll(environmentsHome.replaceAll('\\', '/'), '<execution-environments>')
    .replace(/\s+/g, ' ')
    .trim()
  return new Error(cleaned.slice(0, MAX_ERROR_CHARS))
}
