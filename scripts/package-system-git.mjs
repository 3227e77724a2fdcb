// The program runs no git but the one in its resources. This makes that one from the installed git.
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const GIT_TARGETS = ['win32-x64', 'darwin-x64', 'darwin-arm64', 'linux-x64']

const INVENTORY_SOURCE = fileURLToPath(new URL('../main/content/git/runtime-inventory.ts', import.meta.url))
const HOME_PAGE = 'https://git-scm.com/'
const NO_SUM = '0'.repeat(64)
const LICENSE = 'LICENSE.txt'
const INVENTORY = '.runtime-files.json'
const EXEC_FOLDER = 'exec'

/** From the installation's prefix: Debian, Fedora, Arch, Homebrew, Windows. */
const LICENSE_PLACES = [
  'share/doc/git/copyright',
  'share/licenses/git-core/COPYING',
  'share/licenses/git/COPYING',
  'COPYING',
  '../LICENSE.txt',
]
const LICENSE_NOTICE =
  'Git is free software under the GNU General Public License, version 2: https://www.gnu.org/licenses/old-licenses/gpl-2.0.txt\n'

const sha256 = data => createHash('sha256').update(data).digest('hex')

// Not "bin/git": a folder of that name would come first on the PATH of the agent's shell.
const executablePathOf = target => (target.startsWith('win32') ? 'core/git.exe' : 'core/git')

export function findSystemGit() {
  const ask = option => execFileSync('git', [option], { encoding: 'utf8' }).trim()
  const version = ask('--version').replace('git version ', '')
  return { platform: process.platform, arch: process.arch, execPath: ask('--exec-path'), version }
}

/** What the PATH offers is only a shim on macOS and Windows. */
export const realExecutable = ({ platform, execPath }) =>
  realpathSync(join(execPath, platform === 'win32' ? '../../bin/git.exe' : 'git'))

export async function packageSystemGit(resourcesRoot, git = findSystemGit()) {
  const target = `${git.platform}-${git.arch}`
  const folder = join(resourcesRoot, 'git', target)
  rmSync(dirname(folder), { recursive: true, force: true })
  for (const name of ['core', EXEC_FOLDER]) mkdirSync(join(folder, name), { recursive: true })

  placeExecutable(git, join(folder, executablePathOf(target)))
  writeFileSync(join(folder, EXEC_FOLDER, 'README.txt'), 'Every command that Korvane uses is built into git itself.\n')
  const licenseFile = LICENSE_PLACES.map(place => join(git.execPath, '../..', place)).find(existsSync)
  const license = licenseFile ? readFileSync(licenseFile) : LICENSE_NOTICE
  writeFileSync(join(folder, LICENSE), license)

  const { runnerImport } = await import('vite')
  const { module: inventories } = await runnerImport(INVENTORY_SOURCE)
  const inventory = inventories.serializeManagedGitRuntimeInventory(
    await inventories.buildManagedGitRuntimeInventory(folder, INVENTORY),
  )
  writeFileSync(join(folder, INVENTORY), inventory)

  const { version } = git
  const entryOf = name => ({
    version,
    distributionSource: HOME_PAGE,
    distributionSha256: name === target ? sha256(readFileSync(realExecutable(git))) : NO_SUM,
    executablePath: executablePathOf(name),
    execPath: EXEC_FOLDER,
    inventoryPath: INVENTORY,
    inventorySha256: name === target ? sha256(inventory) : NO_SUM,
    licenseFiles: [LICENSE],
  })
  const manifest = {
    schemaVersion: 1,
    distributionCommit: '0'.repeat(40),
    managedFiles: [
      { component: 'git', version, path: LICENSE, source: HOME_PAGE, sha256: sha256(license), purpose: 'license' },
    ],
    targets: Object.fromEntries(GIT_TARGETS.map(name => [name, entryOf(name)])),
  }
  // Last, since the build takes it for the sign that all is there.
  writeFileSync(join(resourcesRoot, 'git/runtime-manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`)
}

function placeExecutable(git, place) {
  const executable = realExecutable(git)
  if (git.platform === 'darwin') {
    // There, git finds its libraries only from its own place.
    writeFileSync(place, `#!/bin/sh\nexec '${executable.replaceAll("'", "'\\''")}' "$@"\n`, { mode: 0o755 })
    return
  }
  copyFileSync(executable, place)
  if (git.platform !== 'win32') return
  for (const name of readdirSync(dirname(executable))) {
    if (/\.dll$/i.test(name)) copyFileSync(join(dirname(executable), name), join(dirname(place), name))
  }
}
