import { escapeRegexLiteral } from './regex-safety'

function requireConfigDir(): string {
  const folder = process.env.DRELLIS_CONFIG_DIR?.trim()
  if (!folder) throw new Error('DRELLIS_CONFIG_DIR is required for app-owned configuration storage')
  return folder
}

/** The folder of the program's own configuration files. Start-up names it before anything imports this module. */
export const CONFIG_DIR = requireConfigDir()

/** The folder names by which path checks know a configuration folder, the current name first. */
export const CONFIG_DIR_NAMES: readonly string[] = ['.korvane', '.drellis-agent']

/** Any of the names, for use inside a larger regular expression. */
export const CONFIG_DIR_SEGMENT_PATTERN = CONFIG_DIR_NAMES.map(escapeRegexLiteral).join('|')
