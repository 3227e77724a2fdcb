/*
 * Tests the Python environment service, the runtime home paths and the JSON file class against
 * real files in a temporary folder. A small shell script plays the base Python, so the service
 * starts real processes, and the script's log of runs shows how often that happened. Each test
 * gets a new folder, and the environment variables must be stubbed before the paths are created,
 * because the paths read them at that moment.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { RuntimeHomeJsonFile } from './json-file'
import { RuntimePythonEnvironmentService } from './python-environment'
import { createRuntimeHomePaths, type RuntimeHomePaths } from './runtime-home'

let folder: string
let paths: RuntimeHomePaths
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-python-'))
  vi.stubEnv('KORVANE_RUNTIME_HOME', join(folder, 'runtime'))
  vi.stubEnv('KORVANE_EXECUTION_ENVS_HOME', join(folder, 'envs'))
  // With only the test's own folder on the search path, a Python installed on the machine is not
  // found there.
  vi.stubEnv('PATH', folder)
  paths = createRuntimeHomePaths()
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

/** Stands for a Python whose `venv` module makes an environment at once and counts its runs. */
function basePython(venvProgram = 'mkdir -p "$3/bin" "$3/lib" && echo > "$3/bin/python" && echo made'): string {
  // The script takes the folder to make from its third argument, as in "-m venv folder". It sets
  // its own PATH because the stubbed one has no mkdir or ln. A second call overwrites the same
  // file, which lets a test swap the program behind one path.
  const path = join(folder, 'base-python')
  writeFileSync(path, `#!/bin/sh\nexport PATH=/usr/bin:/bin\necho run >> "${folder}/runs"\n${venvProgram}\n`, {
    mode: 0o755,
  })
  return path
}

/**
 * A clock that hands out the listed times one by one and then says "later", so a test can tell
 * which call wrote a time.
 */
const times = (...list: string[]) => ({ now: () => list.shift() ?? 'later' })

describe('the Python of digital humans', () => {
  it('is made anew when it has lost its library folder', async () => {
    const service = new RuntimePythonEnvironmentService(paths)
    const input = { createIfMissing: true, basePythonPath: basePython() }
    await service.ensureDefaultAsync(input)
    // The records on disk still say "ready" at this point, so they alone must not decide.
    rmSync(join(paths.pythonEnv('default').venv, 'lib'), { recursive: true })
    expect((await service.ensureDefaultAsync(input)).health).toMatchObject({ status: 'ready', created: true })
    expect(existsSync(join(paths.pythonEnv('default').venv, 'lib'))).toBe(true)
  })

  it('is made anew when an upgrade has put another Python behind it', async () => {
    const service = new RuntimePythonEnvironmentService(paths)
    const system = (version: string) => {
      const python = join(folder, version)
      writeFileSync(python, '')
      return python
    }
    // Makes an environment whose library folder and interpreter link carry the same version name.
    const venvOf = (version: string) =>
      basePython(`mkdir -p "$3/bin" "$3/lib/${version}" && ln -s "${system(version)}" "$3/bin/python"`)
    const { venv, executable } = paths.pythonEnv('default')
    await service.ensureDefaultAsync({ createIfMissing: true, basePythonPath: venvOf('python3.11') })
    // Now the link leads to python3.12 while the library folder is still python3.11, as after a
    // system upgrade.
    rmSync(executable)
    symlinkSync(system('python3.12'), executable)
    await service.ensureDefaultAsync({ createIfMissing: true, basePythonPath: venvOf('python3.12') })
    // The old version folder must be gone too, not just joined by the new one.
    expect(readdirSync(join(venv, 'lib'))).toEqual(['python3.12'])
  })

  it('is made once for all who wait, and then only looked up', async () => {
    const service = new RuntimePythonEnvironmentService(paths, times('t1', 't2'))
    const input = { createIfMissing: true, basePythonPath: basePython() }
    // Both calls start before either has finished, so the second must get the very object of the
    // first.
    const [first, second] = await Promise.all([service.ensureDefaultAsync(input), service.ensureDefaultAsync(input)])
    expect(second).toBe(first)
    expect(first).toMatchObject({
      ref: 'execution-envs/python/default',
      manifest: { status: 'ready', pythonPath: paths.pythonEnv('default').executable, createdAt: 't1' },
      health: { created: true, createAttempted: true, dependenciesReady: true },
    })
    expect(readFileSync(join(paths.pythonEnvDir('default'), 'install.log'), 'utf8')).toBe('made\n')

    // This call draws "t2" from the clock but answers from the stored records, which still hold
    // "t1".
    expect((await service.ensureDefaultAsync(input)).health.checkedAt).toBe('t1')
    expect(readFileSync(join(folder, 'runs'), 'utf8')).toBe('run\n')
    // The synchronous way builds a new record: it keeps the creation time of the stored manifest
    // and takes the third time, "later", for the update.
    expect(service.ensureDefault().manifest).toMatchObject({ status: 'ready', createdAt: 't1', updatedAt: 'later' })
  })

  it('is the base Python until the environment is there', async () => {
    const service = new RuntimePythonEnvironmentService(paths)
    const basePythonPath = basePython()
    const { manifest, health } = service.ensureDefault({ basePythonPath })
    expect(manifest).toMatchObject({ status: 'base-fallback', pythonPath: basePythonPath })
    expect(health.createAttempted).toBe(false)

    // The answer comes before the environment exists; the poll below waits for the creation in the
    // background.
    expect(service.ensureDefault({ basePythonPath, createIfMissing: true }).manifest.status).toBe('base-fallback')
    await expect.poll(() => service.readManifest('default')?.status).toBe('ready')
  })

  it('is looked up without asking an interpreter or writing a file again', async () => {
    writeFileSync(join(folder, 'python3'), `#!/bin/sh\necho run >> "${folder}/runs"\n`, { mode: 0o755 })
    const service = new RuntimePythonEnvironmentService(paths, times('t1', 't2', 't3'))
    const { manifest } = await service.ensureDefaultAsync()
    expect(manifest.pythonPath).toBe(join(folder, 'python3'))
    // The answer carries the new time "t2", but the file keeps "t1", because nothing except the
    // time has changed.
    expect(service.ensureDefault().health).toMatchObject({ status: 'base-fallback', checkedAt: 't2' })
    expect(service.readHealth('default')?.checkedAt).toBe('t1')
    expect(readFileSync(join(folder, 'runs'), 'utf8')).toBe('run\n')
  })

  it('says in one short line why it could not be made', async () => {
    const service = new RuntimePythonEnvironmentService(paths)
    // The message spans two lines and names the environment's folder, so it tests joining, hiding
    // and cutting at once.
    const basePythonPath = basePython(`echo "cannot write\n  $3: ${'x'.repeat(300)}" >&2; exit 1`)
    const { health } = await service.ensureDefaultAsync({ createIfMissing: true, basePythonPath })
    expect(health).toMatchObject({ status: 'base-fallback', created: false })
    expect(health.error).toMatch(/^cannot write <runtime-path>: x+\.\.\.$/)
    // The first 29 characters end with the blank after the colon, so 208 of the 300 x's fit before
    // the three dots: 29 + 208 + 3 = 240.
    expect(health.error).toHaveLength(240)
  })

  it('is unavailable without any Python', async () => {
    const service = new RuntimePythonEnvironmentService(paths)
    const { manifest, health } = await service.ensureDefaultAsync({ createIfMissing: true })
    expect(manifest).toMatchObject({ status: 'unavailable', pythonPath: paths.pythonEnv('default').executable })
    // The key is there with the value undefined, which expect.anything() does not match.
    expect(manifest).not.toHaveProperty('basePythonPath', expect.anything())
    expect(health).toMatchObject({
      createAttempted: true,
      error: 'Bundled/base Python was not found; runtime Python venv was not created.',
    })
  })
})

describe('the runtime home', () => {
  it.each(['', '.', '..', '.hidden', 'a/b', 'a\\b'])('refuses the id %j', id => {
    expect(() => paths.fileResourceIndexFile(id)).toThrow(`Unsafe runtimeHome id: ${id}`)
  })

  it('takes ids without the blanks around them and does not follow links out of the folder', () => {
    const file = paths.fileResourceIndexFile(' ws1 ')
    expect(file).toBe(join(folder, 'runtime/file-resource-index/ws1.json'))
    // The index folder has not been made yet, so a link to a place outside the runtime home can
    // take its name. The same id that passed before must now be refused.
    symlinkSync(tmpdir(), dirname(file))
    expect(() => paths.fileResourceIndexFile('ws1')).toThrow('Path escapes runtimeHome: ')
  })

  it('keeps a JSON file whole and reads a damaged one as empty', () => {
    const isTexts = (value: unknown): value is string[] => Array.isArray(value)
    const file = new RuntimeHomeJsonFile<string[]>(join(folder, 'new/list.json'), () => [], isTexts)
    expect(file.read()).toEqual([])
    file.write(['a'])
    file.update(list => [...list, 'b'])
    expect(file.read()).toEqual(['a', 'b'])
    // No temporary file may stay behind after the writes.
    expect(readdirSync(join(folder, 'new'))).toEqual(['list.json'])

    // Valid JSON of the wrong shape counts as damaged too; reading it gives the default and leaves
    // the file in place.
    writeFileSync(file.path(), '{}')
    expect(file.read()).toEqual([])
    expect(existsSync(file.path())).toBe(true)
  })
})
