/*
 * Packages a made-up git into a temporary folder, then checks that resolving and self-testing
 * accept it as shipped and refuse it once it was altered. The fake git is a shell script that
 * prints a chosen version, so the tests control what the self-test hears. The last test leaves
 * packaging aside and runs plain shell commands through runProcess.
 */
import { execFileSync } from 'node:child_process'
import * as fs from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { sha256 } from '../../../platform/sha256'
import { packageSystemGit } from '../../../scripts/package-system-git.mjs'
import { RunningWork } from '../running-work'
import { runProcess } from './run-git'
import { resolveManagedGitRuntime, selfTestManagedGitRuntime } from './runtime'

let folder: string
beforeEach(() => {
  // The temporary folder can itself lie behind a link, as on macOS, so its real path is used from
  // the start.
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'korvane-git-')))
})
afterEach(() => fs.rmSync(folder, { recursive: true }))

/** Packages a made-up installation, whose git says the given text. */
async function ship(platform: string, arch = 'x64', says = 'git version 2.45.2.windows.1') {
  // The space and the apostrophe make sure that packaging copes with such a path.
  const prefix = join(folder, "it's git")
  for (const path of ['libexec/git-core/git', 'bin/git.exe', 'bin/zlib1.dll', 'bin/curl.exe']) {
    fs.mkdirSync(dirname(join(prefix, path)), { recursive: true })
    fs.writeFileSync(join(prefix, path), `#!/bin/sh\necho '${says}'\n`, { mode: 0o755 })
  }
  const place = { resourcesRoot: join(folder, 'resources'), platform, arch }
  const execPath = join(prefix, 'libexec/git-core')
  await packageSystemGit(place.resourcesRoot, { platform, arch, execPath, version: '2.45.2' })
  return place
}

// The last column is what lies beside the shipped executable. On Windows the library comes along,
// but curl.exe, which ship also creates, does not.
it.each([
  ['linux', 'x64', ['git']],
  ['darwin', 'arm64', ['git']],
  ['win32', 'x64', ['git.exe', 'zlib1.dll']],
])('ships a git for %s that passes the checks of the start', async (platform, arch, files) => {
  const runtime = await resolveManagedGitRuntime(await ship(platform, arch))
  await selfTestManagedGitRuntime(runtime)
  expect(fs.readdirSync(dirname(runtime.executablePath))).toEqual(files)
})

it('refuses a git that is not as it was shipped', async () => {
  const place = await ship('linux')
  const git = join(place.resourcesRoot, 'git')
  const at = (path: string) => join(git, 'linux-x64', path)
  const edit = (file: string, from: string | RegExp, to: string) =>
    fs.writeFileSync(file, fs.readFileSync(file, 'utf8').replace(from, to))
  const editManifest = (from: string | RegExp, to: string) => edit(join(git, 'runtime-manifest.json'), from, to)
  // Changes the inventory and puts its new hash into the manifest. The checksum then matches, and
  // the later checks of the inventory's form get their turn. The old hash must be taken before the
  // edit, as it is the text to replace.
  const editPinnedInventory = (from: string, to: string) => {
    const file = at('.runtime-files.json')
    const before = sha256(fs.readFileSync(file))
    edit(file, from, to)
    editManifest(before, sha256(fs.readFileSync(file)))
  }
  // Each damage is meant for one check. After chmod the content still fits the inventory, so only
  // the missing permission is left to refuse. In the license case "$&" puts the matched text back,
  // which lists LICENSE.txt twice. The 64 ones have the form of a hash, so only comparing with the
  // file itself finds them wrong.
  const cases: [damage: () => void, refusal: string][] = [
    [() => edit(at('core/git'), '2', '3'), 'payload does not match its inventory: linux-x64'],
    [() => fs.writeFileSync(at('more'), ''), 'payload does not match its inventory'],
    [() => fs.chmodSync(at('core/git'), 0o644), 'file is not executable: core/git'],
    [() => fs.symlinkSync('../..', at('out')), 'path escapes its target root'],
    [() => fs.symlinkSync(folder, at('out')), 'symlink target is invalid: out'],
    [() => execFileSync('mkfifo', [at('pipe')]), 'contains a special file: pipe'],
    [() => edit(at('.runtime-files.json'), '  ', ' '), 'inventory checksum mismatch'],
    [() => editPinnedInventory('  ', ' '), 'inventory is not canonical'],
    [() => editPinnedInventory('core/git', 'Z'), 'paths must be unique and sorted'],
    [() => editManifest('darwin-x64', 'sunos-x64'), 'must declare exactly all V1 package targets'],
    [() => editManifest('"execPath"', '"more": 1, "execPath"'), 'contains unknown fields: win32-x64'],
    [() => editManifest('"licenseFiles": [', '$&"LICENSE.txt",'), 'license list is incomplete: win32-x64'],
    [() => editManifest('core/git.exe', '../git.exe'), 'resource path is invalid'],
    [() => editManifest(/"sha256": "\w+"/, `"sha256": "${'1'.repeat(64)}"`), 'changed: linux-x64/LICENSE.txt'],
  ]
  // An untouched copy, put back after each case so that no damage carries over to the next.
  const sound = join(folder, 'sound')
  fs.cpSync(git, sound, { recursive: true })
  for (const [damage, refusal] of cases) {
    damage()
    await expect(resolveManagedGitRuntime(place)).rejects.toThrow(refusal)
    fs.rmSync(git, { recursive: true })
    fs.cpSync(sound, git, { recursive: true })
  }
  await expect(resolveManagedGitRuntime({ ...place, arch: 'arm64' })).rejects.toThrow('package target: linux-arm64')
})

it('refuses a git of another version', async () => {
  // "2.45.20" begins with the expected "2.45.2", so comparing only the beginning would let it
  // pass. Resolving succeeds, since the files match their inventory.
  const runtime = await resolveManagedGitRuntime(await ship('linux', 'x64', 'git version 2.45.20'))
  await expect(selfTestManagedGitRuntime(runtime)).rejects.toThrow('expected git version 2.45.2, received')
})

it('kills a process that hangs, floods, or still runs at the quit', async () => {
  // In the scripts, exec replaces the shell, so the kill hits the command itself and not a shell
  // waiting for it.
  const run = (script: string, timeout: number, signal?: AbortSignal) =>
    runProcess('/bin/sh', ['-c', script], { env: process.env, timeout, signal })
  await expect(run('exec sleep 600', 50)).rejects.toThrow('gave no answer')
  // The time limit of ten minutes is out of reach here, so it must be the amount of output that
  // ends the process.
  await expect(run('exec yes', 600_000)).rejects.toThrow('exceeded its bounded buffer')
  const work = new RunningWork()
  // The expectation is attached before endAll, so the rejection already has a handler when it
  // comes.
  const ended = expect(work.run(signal => run('exec sleep 600', 600_000, signal))).rejects.toThrow('quitting')
  await work.endAll()
  await ended
})
