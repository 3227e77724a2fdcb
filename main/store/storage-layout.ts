/*
 * Works out the absolute path of each storage folder from three roots, and creates the few folders
 * that the user sees. Building a layout only joins strings; the disk is touched by the initializer
 * and `ensureHostDirectory` alone. The process shares one layout, built on first request from the
 * paths of the desktop shell, and its folders can be published as environment variables. An id
 * must pass `safeId` before it becomes part of a path, while the fixed folder names are joined as
 * they are.
 */
import { mkdirSync } from 'node:fs'
import { type PlatformPath, posix, win32 } from 'node:path'
import { desktopShell } from '../../platform/desktop-shell/main'

/**
 * Each root may have blanks around it but must be absolute once trimmed, or the layout's
 * constructor throws.
 */
export interface StorageRoots {
  userData: string
  home: string
  logs: string
}

const MAX_ID_LENGTH = 128
const SAFE_ID_PATTERN = /^[A-Za-z0-9_-]+$/
/**
 * Windows reserves these names in any letter case. The pattern covers the whole id, so "lpt9" is
 * refused and "lpt10" passes, and it applies on every system.
 */
const WINDOWS_DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)[1-9])$/i

/** The folders in which the main process keeps its files, all below the three roots that the desktop shell names. */
export class AppStorageLayout {
  readonly databaseDir: string
  readonly databaseFile: string
  readonly databaseBackupsDir: string
  /**
   * Has the same file name as the live database and differs only by its folder, so the two are
   * easy to mix up.
   */
  readonly databaseCopy: string
  readonly runtimeDir: string
  readonly contentDir: string
  readonly promptsDir: string
  readonly agentsDir: string
  readonly executionEnvsDir: string
  readonly workspaceContentRuntimeDir: string
  readonly workspaceContentRepositoriesDir: string
  readonly workspaceContentStagingDir: string
  readonly workspaceContentApplyStagingDir: string
  readonly workspaceContentExecutionStagingDir: string
  readonly workspaceContentGitHomeDir: string
  readonly browserDir: string
  /** Where the desktop shell's Chromium keeps what the pages store. */
  readonly windowProfileDir: string
  readonly sdkDir: string
  readonly sdkClaudeDir: string
  readonly securityDir: string
  readonly workspacesDir: string
  /**
   * Lies below home, not below userData like the other product folders.
   */
  readonly artifactsRootDir: string
  readonly logsDir: string
  /**
   * The two roots are kept because the methods below join folders for single ids later, by the
   * same path rules.
   */
  private readonly userData: StorageRoot
  private readonly home: StorageRoot

  constructor(roots: StorageRoots) {
    this.userData = new StorageRoot('userData', roots.userData)
    this.home = new StorageRoot('home', roots.home)
    // Needs `userData` to be set already, so the root objects are built before any folder.
    const inUserData = (...segments: string[]) => this.userData.join(...segments)
    this.databaseDir = inUserData('database')
    this.databaseFile = inUserData('database', 'korvane.db')
    this.databaseBackupsDir = inUserData('database', 'backups')
    this.databaseCopy = inUserData('database', 'backups', 'korvane.db')
    this.runtimeDir = inUserData('runtime')
    this.contentDir = inUserData('content')
    this.promptsDir = inUserData('content', 'prompts')
    this.agentsDir = inUserData('content', 'agents')
    this.executionEnvsDir = inUserData('execution-envs')
    this.workspaceContentRuntimeDir = inUserData('workspace-content')
    this.workspaceContentRepositoriesDir = inUserData('workspace-content', 'repositories')
    this.workspaceContentStagingDir = inUserData('workspace-content', 'staging')
    this.workspaceContentApplyStagingDir = inUserData('workspace-content', 'staging', 'apply')
    this.workspaceContentExecutionStagingDir = inUserData('workspace-content', 'staging', 'execution')
    this.workspaceContentGitHomeDir = inUserData('workspace-content', 'git-home')
    this.browserDir = inUserData('browser')
    this.windowProfileDir = inUserData('chromium')
    this.sdkDir = inUserData('sdk')
    this.sdkClaudeDir = inUserData('sdk', 'claude')
    this.securityDir = inUserData('security')
    this.workspacesDir = inUserData('workspaces')
    this.artifactsRootDir = this.home.join('Korvane')
    this.logsDir = new StorageRoot('logs', roots.logs).path
  }

  /**
   * Each id becomes one folder level, so "ws1", "s1" and "conversation" end in
   * runtime/work/ws1/s1/conversation. A single bad id throws, and no path is returned.
   */
  workspaceWorkingDir(workspaceId: string, sessionId: string, taskOrRunId: string): string {
    return this.userData.join(
      'runtime',
      'work',
      safeId('workspaceId', workspaceId),
      safeId('sessionId', sessionId),
      safeId('taskOrRunId', taskOrRunId),
    )
  }

  promptDir(digitalHumanInstanceId: string): string {
    return this.userData.join('content', 'prompts', safeId('digitalHumanInstanceId', digitalHumanInstanceId))
  }

  /**
   * This is the parent of the knowledge, materials and skills folders below, which repeat its
   * segments. A change here has to be made there too.
   */
  workspaceContentDir(workspaceId: string): string {
    return this.userData.join('content', 'workspaces', safeId('workspaceId', workspaceId))
  }

  workspaceKnowledgeDir(workspaceId: string): string {
    return this.userData.join('content', 'workspaces', safeId('workspaceId', workspaceId), 'knowledge')
  }

  workspaceMaterialsDir(workspaceId: string): string {
    return this.userData.join('content', 'workspaces', safeId('workspaceId', workspaceId), 'materials')
  }

  workspaceSkillsDir(workspaceId: string): string {
    return this.userData.join('content', 'workspaces', safeId('workspaceId', workspaceId), 'skills')
  }

  sessionContentDir(sessionId: string): string {
    return this.userData.join('content', 'sessions', safeId('sessionId', sessionId))
  }

  sessionAttachmentsDir(sessionId: string): string {
    return this.userData.join('content', 'sessions', safeId('sessionId', sessionId), 'attachments')
  }

  sessionDownloadsDir(sessionId: string): string {
    return this.userData.join('content', 'sessions', safeId('sessionId', sessionId), 'downloads')
  }

  sessionLargeResponsesDir(sessionId: string): string {
    return this.userData.join('content', 'sessions', safeId('sessionId', sessionId), 'large-responses')
  }

  browserWorkspaceDir(workspaceId: string): string {
    return this.userData.join('browser', safeId('workspaceId', workspaceId))
  }

  /**
   * Gives a folder directly inside `artifactsRootDir`. Both spell out the same first segment, so
   * they must change together.
   */
  workspaceDeliveryDir(workspaceId: string): string {
    return this.home.join('Korvane', safeId('workspaceId', workspaceId))
  }
}

/** A root keeps its own path rules: a Windows root gives Windows paths whatever system the process runs on. */
class StorageRoot {
  readonly path: string
  private readonly rules: PlatformPath

  /**
   * Anything that is not a string counts as an empty text, which is not absolute and so fails with
   * the label of its root.
   */
  constructor(label: keyof StorageRoots, value: unknown) {
    const trimmed = typeof value === 'string' ? value.trim() : ''
    // A drive letter with a slash, or two leading backslashes, selects the Windows rules.
    // "C:\Users" is thus a Windows root and "/data" a POSIX one, while "C:data" falls to the POSIX
    // rules, where it is not absolute and is refused.
    this.rules = /^([A-Za-z]:[\\/]|\\\\)/.test(trimmed) ? win32 : posix
    if (!this.rules.isAbsolute(trimmed)) throw new Error(`${label} must be an absolute path`)
    this.path = this.rules.normalize(trimmed)
  }

  join(...segments: string[]): string {
    // Joining also resolves "..", so a segment could climb out of the root. That is why ids go
    // through `safeId` before they get here.
    return this.rules.join(this.path, ...segments)
  }
}

/** Ids become folder names, so one that is unsafe as such is refused, never altered. */
function safeId(label: string, id: string): string {
  // The type is tested at run time as well, since `test` would turn another value into text and
  // might accept it. An empty id fails because the pattern wants at least one character.
  const isSafe =
    typeof id === 'string' && id.length <= MAX_ID_LENGTH && SAFE_ID_PATTERN.test(id) && !WINDOWS_DEVICE_NAME.test(id)
  if (!isSafe) throw new Error(`Invalid ${label}: ${String(id)}`)
  return id
}

let processLayout: AppStorageLayout | undefined

export function getAppStorageLayout(): AppStorageLayout {
  if (!processLayout) {
    // The shell is asked on the first call and not on import, so loading this module needs no
    // running shell. If a root is refused, nothing is kept and the next call tries again.
    const { app } = desktopShell()
    processLayout = new AppStorageLayout({
      userData: app.path('userData'),
      home: app.path('home'),
      logs: app.path('logs'),
    })
  }
  return processLayout
}

/** Tells the configuration layer, the agent core and child processes where the folders are. */
export function applyAppStorageEnvironment(
  layout: AppStorageLayout,
  environment: NodeJS.ProcessEnv = process.env,
): void {
  // Existing values are overwritten and other variables stay. A child process that inherits the
  // environment sees these folders only if it starts after this call. The first two variables
  // carry the same folder.
  environment.DRELLIS_CONFIG_DIR = layout.runtimeDir
  environment.KORVANE_RUNTIME_HOME = layout.runtimeDir
  environment.KORVANE_CONTENT_HOME = layout.contentDir
  environment.KORVANE_EXECUTION_ENVS_HOME = layout.executionEnvsDir
  environment.KORVANE_BROWSER_HOME = layout.browserDir
  environment.KORVANE_SDK_HOME = layout.sdkDir
  environment.KORVANE_CLAUDE_HOME = layout.sdkClaudeDir
  environment.KORVANE_SECURITY_HOME = layout.securityDir
  environment.KORVANE_ARTIFACTS_HOME = layout.artifactsRootDir
  environment.KORVANE_DATABASE_HOME = layout.databaseDir
  environment.KORVANE_LOG_HOME = layout.logsDir
}

/** Creates the folders that the user sees, before anything is stored. */
export class AppStorageInitializer {
  constructor(private readonly layout: AppStorageLayout) {}

  ensureProductRoots(): void {
    // A home folder is often open to other users. A mode that the user gives this folder later stays.
    ensureHostDirectory(this.layout.artifactsRootDir, 0o700)
  }

  ensureWorkspaceRoot(workspaceRoot: string): string {
    // The product folder has to come first. The recursive call for the workspace would otherwise
    // create it as a missing parent with the default mode, and the later call with 0o700 would not
    // change an existing folder.
    this.ensureProductRoots()
    ensureHostDirectory(workspaceRoot)
    return workspaceRoot
  }
}

export function ensureHostDirectory(targetPath: string, mode?: number): void {
  try {
    // With `recursive`, missing parents are created and an existing directory is no error, so
    // repeated calls do no harm.
    mkdirSync(targetPath, { recursive: true, mode })
  } catch (cause) {
    const { code, message } = cause as NodeJS.ErrnoException
    // EEXIST means that a file stands at the path itself, ENOTDIR that one stands where a parent
    // folder should be.
    if (code === 'EEXIST' || code === 'ENOTDIR') {
      throw new Error(`Host storage path is not a directory: ${targetPath}`, { cause })
    }
    throw new Error(`Failed to initialize host storage directory ${targetPath}: ${message}`, { cause })
  }
}
