/*
 * Checks which interpreter is chosen for a language, which environment its scripts get, and what
 * the launch probe says about it. Each test gets a fresh folder, in which `program` creates small
 * executable files that stand for shipped or installed interpreters. The choice depends on the
 * files there and on the variables passed in, not on what the machine has installed. The module
 * tests of the probe are different: they start the real Python and Node.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { probeScriptRuntime } from './runtime-probe'
import { createScriptRuntimeEnv, resolveScriptRuntime, type ScriptLanguage } from './script-runtimes'

const UV = ['run', '--python', '3.12']
/**
 * A fixed platform keeps the `linux-x64` paths of the table valid on every machine that runs the
 * tests.
 */
const PLACE = { platform: 'linux', arch: 'x64' }
const PYTHON = 'resources/actuator/linux-x64/python3'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-runtimes-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * The file must be executable, because the probe tests really start it. Writing to the same name
 * again replaces the text, which one test uses to change an interpreter.
 */
function program(name: string, text = '#!/bin/sh\n'): string {
  const path = join(folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  chmodSync(path, 0o755)
  return path
}

describe('the interpreter of a script', () => {
  it.each<[string, ScriptLanguage, Record<string, string>, string[], string, object?]>([
    [
      'a variable wins over what is shipped',
      'python3',
      { DRELLIS_PYTHON: 'mine', KORVANE_PYTHON: 'x' },
      [PYTHON],
      'mine',
    ],
    ['an empty variable does not count', 'python3', { DRELLIS_PYTHON: '', KORVANE_PYTHON: 'mine' }, [], 'mine'],
    ['uv from a variable', 'python3', { DRELLIS_UV: 'uv' }, [PYTHON], 'uv'],
    [
      'shipped Python when asked for',
      'python3',
      { DRELLIS_PYTHON: 'x' },
      [PYTHON],
      PYTHON,
      { preferBundledPython: true },
    ],
    ['shipped Python before shipped uv', 'python3', {}, [PYTHON, 'resources/bin/linux-x64/uv'], PYTHON],
    ['shipped uv', 'python3', {}, ['resources/bin/linux-x64/uv'], 'resources/bin/linux-x64/uv'],
    ['uv on the search path of a development build', 'python3', {}, ['path/uv'], 'path/uv'],
    ['shipped Node', 'node', {}, ['resources/nodejs/linux-x64/node', 'path/node'], 'resources/nodejs/linux-x64/node'],
    ['a folder is no interpreter', 'bun', {}, ['vendor/bun/bun/file', 'path/bun'], 'path/bun'],
  ])('%s', (_case, language, env, files, command, context = {}) => {
    // A file also creates the folders above it. That is how `vendor/bun/bun/file` makes a folder
    // out of `vendor/bun/bun`, where the shipped Bun would be.
    for (const file of files) program(file)
    const found = resolveScriptRuntime(
      language,
      { ...PLACE, appRootPath: folder, resourcesPath: join(folder, 'none'), isPackaged: false, ...context },
      { PATH: join(folder, 'path'), ...env },
    )
    // A command with a slash is a file in the test's folder. A bare name such as `mine` comes from
    // a variable and must come back unchanged, since a development build does not check it.
    const expected = command.includes('/') ? join(folder, command) : command
    // Commands that end in `uv` must carry the arguments that make it run Python; the others must
    // carry none.
    expect(found).toMatchObject({ command: expected, argsPrefix: command.endsWith('uv') ? UV : [] })
  })

  it('is the Node of the program itself when no other came along', () => {
    // No variable is set and a packaged program skips the search path, so this answer can come
    // only from the lookup of the shipped Node.
    expect(resolveScriptRuntime('node', { isPackaged: true }, {}).command).toBe(process.execPath)
  })

  it.each<[ScriptLanguage, Record<string, string>, string]>([
    ['python3', { DRELLIS_PYTHON: 'python3' }, 'Python runtime from env is not an absolute/bundled path (python3).'],
    ['python3', { DRELLIS_PYTHON: '/no/python' }, 'Python runtime from env does not exist: /no/python.'],
    ['python3', {}, 'Python runtime unavailable in packaged app'],
    ['bun', {}, 'Bun runtime unavailable in packaged app'],
  ])('never comes from the search path of an installed program: %s %j', (language, env, message) => {
    // Both programs lie on the search path and would be found there in a development build. The
    // error therefore shows that the path was not asked.
    program('uv')
    program('bun')
    const resolve = () => resolveScriptRuntime(language, { isPackaged: true }, { PATH: folder, ...env })
    // `toThrow` looks for a part of the message, so the table holds just the beginnings.
    expect(resolve).toThrow(message)
  })
})

it('runs scripts without credentials and with folders of their own', () => {
  const env = createScriptRuntimeEnv({ language: 'python3', dataDir: folder }, { GH_TOKEN: 'secret', LANG: 'C' })
  expect(env).toMatchObject({ LANG: 'C', TMPDIR: join(folder, '.tmp'), PYTHONPYCACHEPREFIX: join(folder, '.pycache') })
  expect(env).not.toHaveProperty('GH_TOKEN')
  // The folder has to exist and not just be named, since programs expect to write there at once.
  expect(existsSync(env.TMPDIR ?? '')).toBe(true)
})

describe('the launch probe', () => {
  const env = { PATH: process.env.PATH }

  it.each<[ScriptLanguage, string, string, string]>([
    ['python3', 'python3', 'json', 'no_such.module'],
    ['node', process.execPath, 'fs', 'no-such/module'],
  ])('names the modules that %s lacks', async (language, command, present, missing) => {
    const runtime = { command, argsPrefix: [], source: 'env' as const }
    const probe = (...requiredModules: string[]) =>
      probeScriptRuntime({ language, runtime, env, requiredModules, timeoutMs: 20_000 })
    expect(await probe(present)).toMatchObject({ status: 'ready' })
    // The missing module is asked for twice and reported once. `no_such.module` also covers a name
    // whose outer package is absent, which must lead to a list and not to a Python error.
    expect(await probe(missing, present, missing)).toMatchObject({
      status: 'unavailable',
      error: `Runtime dependencies are unavailable: ${missing}.`,
      missingModules: [missing],
    })
  })

  it('keeps its answer for five minutes, unless the interpreter changes', async () => {
    const command = program('python3', '#!/bin/sh\nexit 7\n')
    const runtime = { command, argsPrefix: [], source: 'env' as const }
    let minutes = 0
    // The clock belongs to the test: `minutes` moves it on without waiting.
    const probe = () => probeScriptRuntime({ language: 'python3', runtime, env, now: () => minutes * 60_000 })
    const failed = { status: 'unavailable', error: 'Runtime launch probe exited with code 7.' }
    expect(await probe()).toMatchObject({ ...failed, cacheHit: false })
    minutes = 4
    expect(await probe()).toMatchObject({ ...failed, cacheHit: true })
    // Stored at 0, the answer expires at 300,000 ms. An answer counts only while its expiry lies
    // ahead, so exactly five minutes later the program runs again.
    minutes = 5
    expect(await probe()).toMatchObject({ ...failed, cacheHit: false })
    // The added words change the size of the file, so the key differs even if the time stamp does
    // not. The clock stands still, so the stored failure would otherwise still be valid.
    program('python3', '#!/bin/sh\nexit 0 # repaired\n')
    expect(await probe()).toMatchObject({ status: 'ready', cacheHit: false })
  })
})
