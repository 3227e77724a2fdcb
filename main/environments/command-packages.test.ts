/*
 * Runs `prepareCommandPackages` in a throwaway folder that serves as runtime home and as the
 * user's home, then hands the variables it returns to real programs. The checks therefore rest on
 * what `python3` and `git` do with those variables, and both have to be on the search path.
 * Folders survive between calls within a test, which is how the later tests compare a second call
 * with the first.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { prepareCommandPackages } from './command-packages'

let folder: string
const at = (path: string) => join(folder, path)
beforeEach(() => {
  // On macOS the temporary folder is reached through a link. The real path is taken because paths
  // are compared as text below.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-packages-')))
  vi.stubEnv('KORVANE_RUNTIME_HOME', at('runtime'))
  vi.stubEnv('HOME', folder)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const python = process.platform === 'win32' ? 'Scripts/python.exe' : 'bin/python'

it('leads pip to the partner’s folder from the managed environment alone', () => {
  // Two environments made alike, of which only `managed` is passed as `KORVANE_PYTHON_VENV`, so
  // only that one gets the start module. `own` shows that the same variables change nothing
  // elsewhere.
  for (const name of ['managed', 'own']) execFileSync('python3', ['-m', 'venv', '--without-pip', at(name)])
  const { folder: packages, variables } = prepareCommandPackages('w', 'default', { KORVANE_PYTHON_VENV: at('managed') })
  // Takes pip's place and prints the arguments it is left with after the interpreter's start, so
  // nothing is installed.
  writeFileSync(at('pip'), 'import sys; print(" ".join(sys.argv[1:]))')
  const install = (environment: string, env: Record<string, string>) =>
    execFileSync(at(`${environment}/${python}`), [at('pip'), 'install', '--user', 'x'], {
      env,
      encoding: 'utf8',
    }).trim()
  expect(install('managed', variables)).toContain(`install --prefix ${join(packages, 'python')}`)
  expect(install('managed', variables)).toMatch(/ x$/)
  expect(install('own', variables)).toBe('install --user x')
  // The application's own installs go into the environment.
  expect(install('managed', {})).toBe('install --user x')
})

it('keeps Git’s settings apart, and reads the user’s', () => {
  writeFileSync(at('.gitconfig'), '[user]\n\tname = Ann\n')
  const { variables } = prepareCommandPackages('w', 'default', { PATH: process.env.PATH })
  const git = (...args: string[]) =>
    execFileSync('git', ['config', ...args], {
      env: { ...variables, HOME: folder },
      cwd: folder,
      encoding: 'utf8',
    }).trim()
  // Git writes this to the file that `GIT_CONFIG_GLOBAL` names. That file includes `~/.gitconfig`,
  // so `user.name` is still found, while the alias must not show up in the user's file.
  git('--global', 'alias.s', 'status')
  expect([git('user.name'), git('alias.s')]).toEqual(['Ann', 'status'])
  expect(readFileSync(at('.gitconfig'), 'utf8')).not.toContain('alias')
})

it('gives commands whose home is there already a folder for GnuPG', () => {
  const { variables } = prepareCommandPackages('w', 'default', {})
  // The `home` folder stays and only this one goes. `makeOnce` looks at each folder by itself, so
  // the second call has to fill this one again.
  rmSync(variables.GNUPGHOME ?? '', { recursive: true })
  prepareCommandPackages('w', 'default', {})
  expect(readFileSync(join(variables.GNUPGHOME ?? '', 'S.gpg-agent'), 'utf8')).toContain('%Assuan%')
})

it('gives commands with full access nothing that a confined one has written', () => {
  const confined = prepareCommandPackages('w', 'default', {})
  const { variables } = prepareCommandPackages('w', 'full-access', {})
  // The slash matters: the folder for full access is named like the confined one plus
  // `-full-access`, so without it the confined path would be found as a prefix.
  expect(JSON.stringify(variables)).not.toContain(`${confined.folder}/`)
  expect(variables).not.toHaveProperty('GIT_CONFIG_GLOBAL')
})
