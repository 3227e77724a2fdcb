import {
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import type { FilePermissionMode } from '../../common/config/permission-modes'
import { sha256 } from '../../platform/sha256'
import { getKorvaneRuntimeHome } from '../config/sessions/session-folders'
import { log } from '../logging/product-log'
import pythonStart from './command-packages.py?raw'
import { getPathEnvKey } from './path-lists'

export interface CommandPackages {
  /** The sandbox opens it for writing. */
  folder: string
  variables: Record<string, string>
}

/** What programs go on finding in the user's own folders. */
const SHARED_SETTINGS = [
  ['.config', 'config', ['git', 'uv', 'fontconfig']],
  ['.local/share', 'data', ['fonts']],
  ['.cache', 'cache', ['ms-playwright', 'huggingface']],
  ['.cargo', 'cargo', ['config.toml']],
  ['.gradle', 'gradle', ['gradle.properties', 'init.d']],
] as const

/** What GnuPG's programs talk through. The folder's own path can be too long for a socket. */
const GNUPG_SOCKETS = [
  'gpg-agent',
  'gpg-agent.extra',
  'gpg-agent.browser',
  'gpg-agent.ssh',
  'dirmngr',
  'keyboxd',
  'scdaemon',
].map(name => `S.${name}`)

/**
 * Where a partner's shell commands keep packages, settings and caches, since the managed environments and the home
 * folder are read-only for them. Commands can put any code there, so these variables must reach nothing else: no probe,
 * installer or connector. And commands with full access have another folder than those that are confined.
 */
export function prepareCommandPackages(
  workspaceId: string,
  access: FilePermissionMode,
  env: Readonly<Record<string, string | undefined>>,
): CommandPackages {
  const hasFullAccess = access === 'full-access'
  const name = sha256(workspaceId).slice(0, 16) + (hasFullAccess ? '-full-access' : '')
  const folder = join(getKorvaneRuntimeHome(), 'command-packages', name)
  const inFolder = (path: string) => join(folder, path)
  mkdirSync(folder, { recursive: true })
  preparePython(env.KORVANE_PYTHON_VENV)
  const npmCache = inFolder('npm-cache')
  const path = getPathEnvKey(env)
  // Last, so that no package takes the name of a program that the checks know.
  const programs = ['python/bin', ...(hasFullAccess ? [] : ['npm/bin', 'pnpm'])].map(inFolder)
  return {
    folder,
    variables: {
      NPM_CONFIG_CACHE: npmCache,
      npm_config_cache: npmCache,
      PIP_CACHE_DIR: inFolder('pip-cache'),
      UV_CACHE_DIR: inFolder('uv-cache'),
      KORVANE_COMMAND_PACKAGES: inFolder('python'),
      ...(hasFullAccess ? {} : homeVariables(folder)),
      [path]: [env[path], ...programs].filter(Boolean).join(delimiter),
    },
  }
}

/** Leads programs that would write to the home folder or to the system's. */
function homeVariables(folder: string): Record<string, string> {
  const home = join(folder, 'home')
  const gnupgHome = join(folder, 'gnupg')
  const rLibrary = join(folder, 'r-library')
  makeOnce(home, made => fillHome(made, home))
  makeOnce(gnupgHome, fillGnupgHome)
  // R uses it only when it is there.
  makeOnce(rLibrary, () => {})
  return {
    XDG_CONFIG_HOME: join(home, 'config'),
    XDG_DATA_HOME: join(home, 'data'),
    XDG_CACHE_HOME: join(home, 'cache'),
    XDG_STATE_HOME: join(home, 'state'),
    GIT_CONFIG_GLOBAL: join(home, 'gitconfig'),
    GNUPGHOME: gnupgHome,
    CARGO_HOME: join(home, 'cargo'),
    GOPATH: join(home, 'go'),
    GRADLE_USER_HOME: join(home, 'gradle'),
    R_LIBS: rLibrary,
    IPYTHONDIR: join(home, 'ipython'),
    // Without a cache for fonts LuaLaTeX makes empty pages.
    TEXMFVAR: join(home, 'texmf-var'),
    // Maven's start script takes the options apart at each blank.
    ...(/\s/.test(home + homedir()) ? {} : { MAVEN_OPTS: mavenOptions(join(home, 'maven')) }),
    // Where this file is missing, pip reads the settings that a command has made.
    PIP_CONFIG_FILE: join(homedir(), '.config/pip/pip.conf'),
    NPM_CONFIG_PREFIX: join(folder, 'npm'),
    PNPM_HOME: join(folder, 'pnpm'),
    // For interpreters outside of any environment.
    PYTHONUSERBASE: join(folder, 'python'),
    PIP_BREAK_SYSTEM_PACKAGES: '1',
  }
}

/** The user's own store is read, too. */
const mavenOptions = (store: string): string =>
  `-Dmaven.repo.local=${store} -Dmaven.repo.local.tail=${join(homedir(), '.m2/repository')}`

/** Made where no command writes, and moved as a whole: a link could lead each later step elsewhere. */
function makeOnce(folder: string, fill: (made: string) => void): void {
  if (lstatSync(folder, { throwIfNoEntry: false })) return
  const made = mkdtempSync(join(getKorvaneRuntimeHome(), 'command-packages/new-'))
  fill(made)
  renameSync(made, folder)
}

function fillHome(made: string, home: string): void {
  for (const [inUsersHome, name, shared] of SHARED_SETTINGS) {
    mkdirSync(join(made, name))
    for (const entry of shared) linkTo(join(homedir(), inUsersHome, entry), join(made, name, entry))
  }
  writeFileSync(join(made, 'gitconfig'), '[include]\n\tpath = ~/.config/git/config\n\tpath = ~/.gitconfig\n')
  // Across the sandbox's mounts pnpm would put its store into the partner's folder.
  mkdirSync(join(made, 'config/pnpm'))
  writeFileSync(join(made, 'config/pnpm/rc'), `store-dir=${join(home, 'data/pnpm-store')}\n`)
}

function fillGnupgHome(folder: string): void {
  for (const name of GNUPG_SOCKETS) writeFileSync(join(folder, name), `%Assuan%\nsocket=\${TMPDIR}/${name}\n`)
  const publicKeys = join(homedir(), '.gnupg/pubring.kbx')
  if (existsSync(publicKeys)) copyFileSync(publicKeys, join(folder, 'pubring.kbx'))
}

function linkTo(target: string, link: string): void {
  if (!existsSync(target)) return
  try {
    symlinkSync(target, link, statSync(target).isDirectory() ? 'junction' : 'file')
  } catch (error) {
    log.warn('Commands do without some settings of the user.', error)
  }
}

/** The managed Python runs this at each start. It changes nothing unless a command started it. */
function preparePython(venv: string | undefined): void {
  const libraries = venv ? [join(venv, 'Lib'), ...listFolders(join(venv, 'lib'))] : []
  for (const library of libraries) {
    const module = join(library, 'site-packages/korvane_command_packages.py')
    if (!existsSync(dirname(module))) continue
    if (existsSync(module) && readFileSync(module, 'utf8') === pythonStart) continue
    writeFileSync(module, pythonStart)
    writeFileSync(join(dirname(module), 'korvane-command-packages.pth'), 'import korvane_command_packages\n')
  }
}

const listFolders = (folder: string): string[] =>
  existsSync(folder) ? readdirSync(folder).map(name => join(folder, name)) : []
