/*
 * Turns paths into comparable forms and tells from them whether a file is configuration and of
 * what format. The work is on the text of a path, and no file is opened here. Recognising a
 * configuration file expands the path, makes it absolute with forward slashes, and then tries the
 * patterns.
 */
import { homedir } from 'node:os'
import { basename, resolve } from 'node:path'
import { CONFIG_DIR_SEGMENT_PATTERN } from '../../config/config-dir'
import { expandPath, toPortablePath } from '../../store/paths'

/**
 * The group keeps alternatives inside the imported pattern from spilling into the rest of each
 * expression.
 */
const CONFIG_FOLDER = `(?:${CONFIG_DIR_SEGMENT_PATTERN})`

/** Files of a fixed format: a malformed one breaks what reads it. */
const CONFIG_FILE_PATTERNS = [
  `${CONFIG_FOLDER}/.*/(?:config|permissions|theme|guide|labels|statuses)\\.json$`,
  `${CONFIG_FOLDER}/config\\.json$`,
  `${CONFIG_FOLDER}/preferences\\.json$`,
  `${CONFIG_FOLDER}/.*/SKILL\\.md$`,
  'package\\.json$',
  'tsconfig\\.json$',
  '\\.eslintrc(?:\\.json)?$',
  '\\.prettierrc(?:\\.json)?$',
  'pyproject\\.toml$',
  'Cargo\\.toml$',
  '\\.env(?:\\..+)?$',
].map(pattern => new RegExp(pattern, process.platform === 'win32' ? 'i' : ''))

export type ConfigFileType = 'json' | 'toml' | 'yaml' | 'env' | 'md'

/** Brings the paths that an agent writes into one form. */
export class PathProcessor {
  readonly homeDir: string

  constructor({ homeDir = homedir() }: { homeDir?: string } = {}) {
    this.homeDir = homeDir
  }

  expandPath(path: string, basePath?: string): string {
    return expandPath(path, basePath)
  }

  /**
   * With a home of "/home/u", "~/a" becomes "/home/u/a". "~bob/a" stays as it is, because only the
   * caller's own home is known.
   */
  expandTilde(path: string): string {
    return path === '~' || path.startsWith('~/') ? this.homeDir + path.slice(1) : path
  }

  normalize(path: string): string {
    return path.replaceAll('\\', '/')
  }

  /**
   * Lower case on Windows, where names differing only in case mean the same file. That is why the
   * patterns, which contain capitals such as SKILL, ignore case there.
   */
  normalizeForComparison(path: string): string {
    const absolute = this.normalize(resolve(path))
    return process.platform === 'win32' ? absolute.toLowerCase() : absolute
  }

  toPortable(absolutePath: string): string {
    return toPortablePath(absolutePath)
  }

  /** Compares the texts only. What guards files follows links as well. */
  isWithinDirectory(filePath: string, directory: string): boolean {
    const [file, folder] = [this.normalize(filePath), this.normalize(directory)]
    // The added slash keeps siblings apart: "/a/bc" isn't within "/a/b", while "/a/b/c" and "/a/b"
    // itself are.
    return file === folder || file.startsWith(`${folder}/`)
  }

  isConfigFile(path: string): boolean {
    const absolute = this.normalizeForComparison(this.expandPath(path))
    return CONFIG_FILE_PATTERNS.some(pattern => pattern.test(absolute))
  }

  /**
   * The order decides mixed names: ".env.json" is json, while ".env.local" reaches the env check.
   * A name such as ".prettierrc" has no known ending and gives undefined.
   */
  getConfigType(path: string): ConfigFileType | undefined {
    const name = basename(path).toLowerCase()
    if (name.endsWith('.json')) return 'json'
    if (name.endsWith('.toml')) return 'toml'
    if (/\.ya?ml$/.test(name)) return 'yaml'
    if (name.startsWith('.env')) return 'env'
    return name.endsWith('.md') ? 'md' : undefined
  }
}
