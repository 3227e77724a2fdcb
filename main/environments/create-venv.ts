import { existsSync, realpathSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { executeScriptProcess } from './script-process'

const CREATION_TIMEOUT_MS = 60_000
const MAX_OUTPUT_CHARS = 1_000_000

export interface PythonEnvironmentPaths {
  root: string
  venv: string
  bin: string
  executable: string
  tmp: string
}

export interface VenvCreation {
  created: boolean
  error?: string
}

export function pythonEnvironmentPaths(root: string, platform: string = process.platform): PythonEnvironmentPaths {
  const venv = join(root, '.venv')
  const bin = join(venv, platform === 'win32' ? 'Scripts' : 'bin')
  const executable = join(bin, platform === 'win32' ? 'python.exe' : 'python')
  return { root, venv, bin, executable, tmp: join(root, 'tmp') }
}

// The interpreter is there seconds before pip is. This file says that the creation has not come to its end.
const unfinishedMark = (paths: PythonEnvironmentPaths) => join(paths.root, '.venv.unfinished')

const creations = new Map<string, Promise<VenvCreation>>()
const failures = new Map<string, string>()

/** Whether the virtual environment can be used, and why its last creation failed. */
export function venvState(paths: PythonEnvironmentPaths): { ready: boolean; error?: string } {
  const ready = existsSync(paths.executable) && hasLibrary(paths) && !existsSync(unfinishedMark(paths))
  return ready ? { ready } : { ready, error: failures.get(paths.root) }
}

/** Without it the interpreter still starts, but has neither pip nor packages. */
function hasLibrary({ venv, executable }: PythonEnvironmentPaths): boolean {
  // The environment links to the system's Python, and an upgrade puts another version in its place.
  const [version] = /python\d+\.\d+$/.exec(realpathSync(executable)) ?? []
  // Windows calls it "Lib", and copies the interpreter.
  return version ? existsSync(join(venv, 'lib', version)) : ['lib', 'Lib'].some(name => existsSync(join(venv, name)))
}

/**
 * Makes the virtual environment unless it is ready. Everybody who asks meanwhile gets the same creation, and one that
 * failed is tried again only after a restart, since each try takes long.
 */
export function createVenv(
  paths: PythonEnvironmentPaths,
  options: { basePythonPath: string; env: NodeJS.ProcessEnv; timeoutMs?: number },
): Promise<VenvCreation> {
  const pending = creations.get(paths.root)
  if (pending) return pending
  const { ready, error } = venvState(paths)
  if (ready || error) return Promise.resolve({ created: false, error })

  const creation = runCreation(paths, options)
    .catch((error: Error) => error.message)
    .then((failure): VenvCreation => {
      creations.delete(paths.root)
      if (failure === undefined) return { created: true }
      failures.set(paths.root, failure)
      return { created: false, error: failure }
    })
  creations.set(paths.root, creation)
  return creation
}

/** Answers with the reason of a failure. */
async function runCreation(
  paths: PythonEnvironmentPaths,
  { basePythonPath, env, timeoutMs = CREATION_TIMEOUT_MS }: Parameters<typeof createVenv>[1],
): Promise<string | undefined> {
  await mkdir(paths.tmp, { recursive: true })
  await writeFile(unfinishedMark(paths), '')
  // What an interrupted creation or a removed Python left behind: `venv` keeps dead links to interpreters. A creation
  // that outlived a crash may still write here, hence the retries.
  await rm(paths.venv, { recursive: true, force: true, maxRetries: 5 })

  const run = await executeScriptProcess({
    command: resolve(basePythonPath),
    args: ['-m', 'venv', paths.venv],
    cwd: paths.root,
    env: { ...env, PYTHONUTF8: env.PYTHONUTF8 ?? '1' },
    timeoutMs,
    maxCaptureChars: MAX_OUTPUT_CHARS,
  })
  const output = [run.stderr.trim(), run.stdout.trim()].filter(Boolean)
  await writeFile(join(paths.root, 'install.log'), [...output.toReversed(), ''].join('\n'))
  if (run.timedOut) return `Process timed out after ${timeoutMs}ms`
  if (run.code !== 0) return output[0] ?? `python -m venv exited with status ${run.code}`
  if (!existsSync(paths.executable)) return `python -m venv completed but ${paths.executable} was not created.`
  await rm(unfinishedMark(paths))
  return undefined
}
