/*
 * Tests the managed environments with real processes: shell scripts play broken or slow
 * interpreters, a local server plays the package index, and npm installs from archives made here.
 * Each test passes its own `baseEnv`, whose `KORVANE_EXECUTION_ENVS_HOME` keeps environments
 * inside a temporary folder. The Python tests follow an environment from a cut-off or failed
 * creation to a usable one, the later ones check search paths and how installs queue, fail and
 * refuse input. They need a POSIX shell, `tar`, npm and a Python that can make virtual
 * environments.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { resolveSystemPythonPath } from './base-python'
import { createVenv, venvState } from './create-venv'
import {
  buildManagedDependencyEnvOverrides,
  buildManagedExecutionEnvOverrides,
  getManagedExecutionEnvironmentPaths,
  getWorkspacePythonEnvStatus,
} from './managed-environments'
import { installManagedDependencies } from './managed-installs'

const basePythonPath = resolveSystemPythonPath({ PATH: process.env.PATH }) ?? ''

let folder: string
let baseEnv: Record<string, string>
beforeEach(() => {
  // `create-venv` remembers failures by the environment's root for as long as the module lives. A
  // new folder for each test gives a new root, so one test's failure does not block the creation
  // in the next.
  folder = mkdtempSync(join(tmpdir(), 'korvane-envs-'))
  baseEnv = { PATH: process.env.PATH ?? '', HOME: folder, KORVANE_EXECUTION_ENVS_HOME: join(folder, 'envs') }
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

function script(name: string, text: string): string {
  const path = join(folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  return path
}

describe('the shared Python environment', () => {
  it('is made again after a creation that was cut off, and then installs packages', async () => {
    const { python } = getManagedExecutionEnvironmentPaths(baseEnv)
    // Ignores its arguments and leaves what an early interruption leaves: the interpreter is
    // linked, but there is no library yet. The sleep far outlasts the timeout of three seconds.
    const slowPython = script(
      'slow-python',
      `mkdir -p "${python.bin}"; ln -s "${basePythonPath}" "${python.executable}"; sleep 600`,
    )
    const cutOff = await createVenv(python, { basePythonPath: slowPython, env: baseEnv, timeoutMs: 3_000 })
    expect(cutOff).toEqual({ created: false, error: 'Process timed out after 3000ms' })
    expect(existsSync(python.executable)).toBe(true)
    // The interpreter alone must not count. The mark of an unfinished creation is still there, and
    // so is the gap where the library should be.
    expect(venvState(python).ready).toBe(false)
    await expect(installManagedDependencies({ language: 'python3', packages: ['hello'], baseEnv })).rejects.toThrow(
      'The default Python environment is not ready.',
    )

    // A restart forgets the failure.
    vi.resetModules()
    // The fresh module starts with empty maps of creations and failures. The functions imported at
    // the top keep the old module, yet they see the new environment as ready, because `venvState`
    // goes by the files before it looks at a remembered failure.
    const restarted = await import('./create-venv')
    const options = { basePythonPath, env: baseEnv }
    // The first call enters its promise in the map before it returns, so the second gets that same
    // promise. Two separate runs would delete each other's folder.
    const both = await Promise.all([restarted.createVenv(python, options), restarted.createVenv(python, options)])
    expect(both).toEqual([{ created: true }, { created: true }])

    const index = await startPackageIndex()
    vi.stubEnv('KORVANE_PIP_INDEX_URL', `${index.url}/simple`)
    // With the null device as its configuration file pip loads no configuration files at all, so
    // settings of the machine cannot lead it away from the local index.
    const env = { ...baseEnv, PIP_CONFIG_FILE: '/dev/null' }
    await installManagedDependencies({ language: 'python3', packages: ['hello', ' hello'], baseEnv: env })
    index.close()
    // Run by the environment's own interpreter, since the import shows that the package landed
    // there and not in the base Python.
    expect(spawnSync(python.executable, ['-c', 'import hello; print(hello.word)']).stdout.toString()).toBe('hi\n')
  })

  it('is made in the background while sessions work with the base Python', async () => {
    const { python } = getManagedExecutionEnvironmentPaths(baseEnv)
    const failing = script('bin/python3', 'echo "no ensurepip here" >&2; exit 1')
    // The path ends in `.AI`, so the status is expected to name the folder above it.
    const options = { workspaceRootPath: join(folder, '.AI'), basePythonPath: failing, baseEnv }
    // The failing script counts as a usable base because only its existence is checked. This call
    // also starts the creation, which nobody waits for.
    expect(getWorkspacePythonEnvStatus(options)).toMatchObject({
      status: 'base-fallback',
      workspaceRootPath: folder,
      activePythonPath: failing,
      createAttempted: true,
    })
    await expect.poll(() => venvState(python).error).toBe('no ensurepip here')
    // The remembered failure turns `createAttempted` off, so asking again does not start another
    // try, while sessions go on with the base Python.
    expect(getWorkspacePythonEnvStatus(options)).toMatchObject({ createAttempted: false, error: 'no ensurepip here' })

    const env = buildManagedExecutionEnvOverrides(options)
    expect(env).toMatchObject({ KORVANE_PYTHON: failing, DRELLIS_PYTHON_BASE: failing })
    expect(env).not.toHaveProperty('VIRTUAL_ENV')
    expect(env.PATH?.split(delimiter)[0]).toBe(dirname(failing))
  })

  it.each([
    ['/no/python', 'unavailable', 'Configured Python runtime was not found: /no/python'],
    ['python3', 'ready', undefined],
  ])('is passed over when the user names an interpreter: %s', (named, status, error) => {
    // A named interpreter settles the matter: no environment is created for it. The absolute path
    // is looked up and missed, whereas the bare `python3` passes without a search.
    const env = { ...baseEnv, DRELLIS_PYTHON: named }
    const answer = getWorkspacePythonEnvStatus({ workspaceRootPath: folder, baseEnv: env })
    expect(answer).toMatchObject({ status, activePythonPath: named, createAttempted: false })
    expect(answer.error).toBe(error)
  })

  it('is unavailable on a machine without Python', () => {
    // The search path holds only the empty test folder, so no base Python turns up and no creation
    // can start.
    const options = { workspaceRootPath: folder, baseEnv: { ...baseEnv, PATH: folder } }
    expect(getWorkspacePythonEnvStatus(options)).toMatchObject({
      status: 'unavailable',
      error: 'Bundled/base Python was not found; runtime Python venv was not created.',
    })
    expect(buildManagedExecutionEnvOverrides(options)).not.toHaveProperty('KORVANE_PYTHON')
  })

  it('comes from the first Python that is new enough', () => {
    script('old/python3', 'exit 1')
    const good = script('new/python3', 'exit 0')
    expect(resolveSystemPythonPath({ PATH: [join(folder, 'old'), join(folder, 'new')].join(delimiter) })).toBe(good)
  })
})

it('puts the managed Node first, under the name that the search path has', () => {
  // Moves the search path to the key `Path`, the spelling common on Windows. The result must
  // extend that key, as a second one named `PATH` would leave two competing values.
  const { PATH, ...rest } = baseEnv
  const node = script('node/bin/node', '')
  const env = buildManagedDependencyEnvOverrides({ baseEnv: { ...rest, Path: PATH ?? '', KORVANE_NODE: node } })
  const { node: managed } = getManagedExecutionEnvironmentPaths(baseEnv)
  expect(env.Path?.split(delimiter).slice(0, 2)).toEqual([managed.bin, dirname(node)])
  expect(env).not.toHaveProperty('PATH')
  expect(env).toMatchObject({ DRELLIS_NODE: node, NODE_PATH: managed.nodeModules })
  // The key is added only when an index is configured, so it is missing altogether rather than
  // empty.
  expect(env).not.toHaveProperty('PIP_INDEX_URL')
})

describe('installs', () => {
  it('run one after the other in each language, also when the first hangs', async () => {
    const install = (name: string, timeoutMs?: number) =>
      installManagedDependencies({ language: 'node', packages: [name], baseEnv, timeoutMs })
    // npm runs the package's install script, which sleeps until the timeout of four seconds ends
    // it.
    const hanging = install(npmPackage('hanging', { install: 'sleep 600' }), 4_000)
    const next = install(npmPackage('tiny', {}))
    // This script and the `lib` folder below are enough for `venvState` to call the environment
    // ready. Its name carries no version, so any `lib` folder will do. As the script exits with 0
    // at once, the install succeeds without pip.
    script('envs/python/default/.venv/bin/python', '')
    script('envs/python/default/.venv/lib/site.py', '')
    const python = installManagedDependencies({ language: 'python3', packages: ['hello'], baseEnv })
    // If Python waited behind Node, the hanging install would be settled first and its rejection
    // would fail the race.
    expect(await Promise.race([python, hanging])).toMatchObject({ language: 'python3' })
    await expect(hanging).rejects.toThrow('Dependency installation timed out after 4000ms')
    // Shows that a timeout does not block the queue: the install behind it still gets its turn.
    await next
    const { node } = getManagedExecutionEnvironmentPaths(baseEnv)
    expect(existsSync(join(node.nodeModules, 'tiny/package.json'))).toBe(true)
  })

  it('say what went wrong in one line without the folder', async () => {
    // Takes npm's place and fails with a message of two lines that contains the working folder.
    // The expected text has the line break and indent folded into one blank and the root replaced
    // by a placeholder.
    const npm = join(folder, 'npm.js')
    writeFileSync(npm, 'console.error("broken\\n  in " + process.cwd()); process.exit(1)')
    const install = installManagedDependencies({
      language: 'node',
      packages: ['x'],
      baseEnv: { ...baseEnv, KORVANE_NPM_CLI: npm },
    })
    await expect(install).rejects.toThrow(/^broken in <execution-environments>\/node\/default$/)
  })

  it.each([[[]], [['--global']], [['a\nb']], [[' ']], [['x'.repeat(257)]]])('refuse %j', async packages => {
    await expect(installManagedDependencies({ language: 'node', packages, baseEnv })).rejects.toThrow(
      /^(Invalid dependency package spec: |At least one dependency)/,
    )
  })
})

function npmPackage(name: string, scripts: Record<string, string>): string {
  // npm expects an archive's content under one top folder, here `package`. A path to such an
  // archive installs without a registry.
  const source = join(folder, name)
  mkdirSync(join(source, 'package'), { recursive: true })
  writeFileSync(join(source, 'package/package.json'), JSON.stringify({ name, version: '1.0.0', scripts }))
  spawnSync('tar', ['czf', `${source}.tgz`, '-C', source, 'package'])
  return `${source}.tgz`
}

/** A package index with one package, "hello". */
async function startPackageIndex() {
  // A wheel's file name states name, version and tags, and these have to agree with the metadata
  // written below.
  const name = 'hello-1.0-py3-none-any.whl'
  const wheel = join(folder, name)
  const info = 'hello-1.0.dist-info'
  const files = {
    'hello.py': 'word = "hi"\n',
    [`${info}/METADATA`]: 'Metadata-Version: 2.1\nName: hello\nVersion: 1.0\n',
    [`${info}/WHEEL`]: 'Wheel-Version: 1.0\nRoot-Is-Purelib: true\nTag: py3-none-any\n',
    [`${info}/RECORD`]: '',
  }
  // A wheel is a zip archive. The contents travel as one JSON argument, so neither quotes nor line
  // breaks in them need escaping.
  const pack = `import json, sys, zipfile
with zipfile.ZipFile(sys.argv[1], 'w') as wheel:
    for name, text in json.loads(sys.argv[2]).items(): wheel.writestr(name, text)`
  spawnSync(basePythonPath, ['-c', pack, wheel, JSON.stringify(files)])

  // pip first asks for the package's page and then follows the link on it. The link starts at the
  // server's root, so the second branch answers it with the wheel.
  const server = createServer((request, response) => {
    if (request.url === '/simple/hello/') {
      response.setHeader('Content-Type', 'text/html')
      response.end(`<!DOCTYPE html><a href="/${name}">${name}</a>`)
    } else {
      response.end(readFileSync(wheel))
    }
  })
  // Port 0 lets the system pick a free port, which `address()` knows only once the server listens.
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening))
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, close: () => server.close() }
}
