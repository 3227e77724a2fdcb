// Sets up what the program and its tests need and is still missing. Plain Node: it runs before any package is there.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { accessSync, constants, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromiumPlaces } from '../platform/desktop-shell/chromium/chromium-places.mjs'
import { GIT_TARGETS } from './package-system-git.mjs'

/**
 * Commands run from here and the lock file and marker are looked up here, so the script works from
 * whatever folder it is called.
 */
const root = resolve(dirname(fileURLToPath(import.meta.url)), '..')

const [major, minor] = process.versions.node.split('.').map(Number)
// Compares major and minor as numbers: 20.18 is refused, 20.19 and 22.0 pass. As text, "9" would
// sort after "20".
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Korvane needs Node.js 20.19 or later; this is ${process.versions.node}.`)
  process.exit(1)
}

const system = `${process.platform}-${process.arch}`
// The targets are those the git manifest is written for, so linux-arm64, for example, stops here,
// before anything is installed.
if (!GIT_TARGETS.includes(system)) {
  console.error(`Korvane runs on ${GIT_TARGETS.join(', ')}; this is ${system}.`)
  process.exit(1)
}

/**
 * Ends the whole script when the command fails, so what follows a call can count on its success. A
 * command that couldn't start or was killed has the status null, which differs from 0 and so
 * counts as failed too. Options come last and can replace the folder and the output.
 */
function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options })
  if (result.status !== 0) {
    console.error(`"${command} ${args.join(' ')}" failed.`)
    process.exit(1)
  }
}

// Packages, by the lock file.
const lock = createHash('sha1')
  .update(readFileSync(join(root, 'package-lock.json')))
  .digest('hex')
/**
 * Lies inside node_modules, so deleting that folder also deletes the marker and leads to a new
 * installation.
 */
const marker = join(root, 'node_modules/.korvane-lock')
if (!existsSync(marker) || readFileSync(marker, 'utf8') !== lock) {
  console.log('Installing packages, which can take some minutes …')
  // Where the database's binary can't be fetched it is compiled, and then Node's headers can seldom be fetched either.
  const nodeFolder = resolve(process.execPath, '../..')
  // `??=` leaves a folder that the caller has set in the environment. npm inherits the variable
  // from this process.
  if (existsSync(join(nodeFolder, 'include/node/node.h'))) process.env.npm_config_nodedir ??= nodeFolder
  // On Windows npm is a batch file, which Node starts only through a shell.
  run(process.platform === 'win32' ? 'npm.cmd' : 'npm', ['ci', '--no-audit', '--no-fund'], {
    shell: process.platform === 'win32',
  })
  mkdirSync(dirname(marker), { recursive: true })
  // Written after the installation: `npm ci` removes node_modules first, and after a failure the
  // script has already ended, so the next run tries again.
  writeFileSync(marker, lock)
}

// Programs of the system.
const onPath = names =>
  (process.env.PATH ?? '').split(delimiter).some(folder =>
    names.some(name => {
      try {
        // Throws when the file is missing or may not be executed. Both mean "not here", and the
        // search goes on in the next folder.
        accessSync(join(folder, name), constants.X_OK)
        return true
      } catch {
        return false
      }
    }),
  )

const cjkFonts = [
  '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc',
  '/usr/share/fonts/truetype/wqy',
  '/usr/share/fonts/noto-cjk',
]
const linux = process.platform === 'linux'
const python = onPath(['python3', 'python', 'python.exe'])

/**
 * `present` decides, `debian` is the package for apt-get, and `name` is what a person reads in the
 * message.
 */
const needs = [
  {
    present: chromiumPlaces().some(place => existsSync(place)),
    debian: 'chromium',
    name: 'Chromium, Google Chrome or Microsoft Edge',
  },
  {
    present: !linux || cjkFonts.some(font => existsSync(font)),
    debian: 'fonts-noto-cjk',
    name: 'a Chinese font (Noto Sans CJK)',
  },
  { present: !linux || onPath(['bwrap']), debian: 'bubblewrap', name: 'bubblewrap' },
  { present: onPath(['git', 'git.exe']), debian: 'git', name: 'git' },
  {
    present: python && (!linux || existsSync('/usr/share/doc/python3-venv') || !existsSync('/etc/debian_version')),
    debian: 'python3-venv',
    name: 'Python 3 with venv',
  },
]
/**
 * Only root on a Debian-like system gets packages installed unasked; others get a message and the
 * exit code 1.
 */
const debianRoot = linux && existsSync('/etc/debian_version') && process.getuid?.() === 0
// Partners search files many times faster with it, and do without it where nobody can install it unasked.
if (debianRoot) needs.push({ present: onPath(['rg']), debian: 'ripgrep', name: 'ripgrep' })
// All but choosing files and the tray icon works without it, so its lack stops nobody.
if (linux && !onPath(['yad', 'zenity', 'kdialog'])) {
  if (debianRoot) needs.push({ present: false, debian: 'yad', name: 'yad' })
  else
    console.warn(
      "To choose files and for its tray icon Korvane needs yad: sudo apt-get install yad (or your system's package).",
    )
}
const missing = needs.filter(need => !need.present)
if (missing.length > 0) {
  if (debianRoot) {
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    console.log(`Installing ${missing.map(need => need.debian).join(', ')} …`)
    // Refreshes the package lists first, since a fresh system or container may have none and the
    // installation would find nothing.
    run('apt-get', ['update', '-qq'], { env })
    run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...missing.map(need => need.debian)], { env })
  } else {
    const names = missing.map(need => need.name).join(', ')
    const how = linux
      ? `sudo apt-get install ${missing.map(need => need.debian).join(' ')} (or your system's packages of these names)`
      : 'install them from their makers’ pages'
    console.error(`Korvane needs ${names}: ${how}.`)
    process.exit(1)
  }
}
