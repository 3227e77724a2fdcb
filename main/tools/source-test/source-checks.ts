/*
 * Checks the parts of a source that can be judged without calling its API or MCP server: icon,
 * guide and tagline, local path, and sign-in. Each exported check takes the loaded source and
 * returns lines of text together with an outcome, so a caller can print the one and weigh the
 * other. The module keeps no state of its own, but the sign-in check may have the credential
 * manager refresh a token.
 */
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { LoadedSource } from '../../../common/sources/source-types'
import { isIconUrl } from '../../config/files/icons'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import { isApiOAuthProvider } from '../../sources/source-kinds'
import { readFileInside } from '../../store/path-containment'
import { type CheckSection, type ConnectionSection, connected, failed } from './check-section'

/**
 * The order decides which file is reported when several exist: with icon.svg and icon.png in the
 * folder, the line says PNG.
 */
const ICON_FORMATS = ['png', 'svg', 'jpg']
/**
 * Counted in words: 49 bring the hint, 50 don't.
 */
const SHORT_GUIDE_WORDS = 50
const LONG_TAGLINE = 100

const passed = (...lines: string[]): CheckSection => ({ lines, outcome: 'passed' })
const warned = (...lines: string[]): CheckSection => ({ lines, outcome: 'warning' })

export async function checkIcon({ folderPath, config }: LoadedSource): Promise<CheckSection> {
  const format = ICON_FORMATS.find(name => existsSync(join(folderPath, `icon.${name}`)))
  if (format) return passed(`✓ Icon file exists (${format.toUpperCase()})`)
  const { icon = '', type, api } = config
  if (isEmojiIcon(icon)) return passed(`✓ Emoji icon configured: ${icon}`)
  // The constructor throws on a malformed URL, so canParse has to come first. Without a host the
  // hint about fetching is left out.
  const host = type === 'api' && api && URL.canParse(api.baseUrl) && new URL(api.baseUrl).hostname
  return warned(
    ...(isIconUrl(icon) ? [`ℹ Icon URL configured but download not available: ${icon}`] : []),
    '⚠ No icon configured',
    '  Options:',
    '  - Add icon.png or icon.svg to source folder',
    '  - Set "icon" field to a URL or emoji in config.json',
    ...(host ? [`  - Icon may be auto-fetched from ${host}`] : []),
  )
}

/** Digits count too, as they do for Unicode. */
const isEmojiIcon = (icon: string): boolean =>
  /^\p{Emoji}$/u.test(icon) || (icon.length >= 2 && icon.length <= 8 && /[\u{1F300}-\u{1FAD6}]/u.test(icon))

export async function checkCompleteness({ folderPath, config }: LoadedSource): Promise<CheckSection> {
  const { name, tagline } = config
  const guide = await checkGuide(join(folderPath, 'guide.md'))
  const lines = [...guide.lines]
  if (tagline) {
    lines.push(`✓ Tagline: "${tagline}"`)
    if (tagline.length > LONG_TAGLINE) lines.push('  ℹ Tagline is long - consider shortening to < 100 chars')
  } else if ('description' in config && config.description) {
    lines.push('⚠ Found "description" field instead of "tagline"', '  Rename "description" to "tagline" in config.json')
  } else {
    lines.push('⚠ No tagline configured', '  Add "tagline": "Brief description" to config.json')
  }
  if (name) lines.push(`✓ Name: "${name}"`)
  // A missing tagline is a warning whatever the guide's outcome. The hint about length and a
  // missing name don't change the outcome.
  return { lines, outcome: tagline ? guide.outcome : 'warning' }
}

async function checkGuide(path: string): Promise<CheckSection> {
  if (!existsSync(path)) {
    return warned('⚠ No guide.md file', '  Recommended: Add guide.md with usage instructions for the agent')
  }
  // A guide that exists but can't be read still passes, only without its word count and size.
  const text = await readFileInside(dirname(path), path).catch(() => undefined)
  if (text === undefined) return passed('✓ guide.md exists')
  // A text without words gives null instead of an empty list, and so counts as 0.
  const words = text.match(/\S+/g)?.length ?? 0
  return passed(
    `✓ guide.md exists (${words} words, ${formatSize(Buffer.byteLength(text))})`,
    ...(words < SHORT_GUIDE_WORDS ? ['  ℹ Guide is short - consider adding more context'] : []),
  )
}

/**
 * Units go up in steps of 1024: 1023 stays "1023 bytes", 1536 becomes "1.5 KB" and 1048576 becomes
 * "1.0 MB".
 */
function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} bytes`
  const isSmall = bytes < 1024 ** 2
  return isSmall ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`
}

export async function testLocalConnection({ config }: LoadedSource): Promise<ConnectionSection> {
  const path = config.local?.path
  if (!path) return failed('No local path configured', '✗ No local path configured')
  // A failure of any kind, such as a missing path or a folder without access, ends in the same
  // "not found" answer.
  const info = await stat(path).catch(() => undefined)
  return info
    ? connected(`✓ Local path exists: ${path}`, `  Type: ${info.isDirectory() ? 'Directory' : 'File'}`)
    : failed('Path not found', `✗ Local path not found: ${path}`, '  Verify the path exists and is accessible')
}

/**
 * The flag in the config only chooses the way: when it is set, the credential itself is looked at,
 * otherwise the question is whether this kind of source needs a sign-in.
 */
export async function checkAuthStatus(source: LoadedSource): Promise<CheckSection> {
  if (source.config.isAuthenticated) return checkCredential(source)
  const tool = signInTool(source)
  return tool
    ? warned('⚠ Source not authenticated', `  Use ${tool}`)
    : passed('ℹ Source does not require authentication')
}

async function checkCredential(source: LoadedSource): Promise<CheckSection> {
  const credentials = getSourceCredentialManager()
  try {
    if (await credentials.getToken(source)) return passed('✓ Source is authenticated (token valid)')
    // Tried only when there is no token to use, so a working token costs no refresh.
    if (await credentials.refresh(source)) return passed('✓ Source is authenticated (token refreshed)')
    return warned(
      '⚠ Source marked authenticated but token missing or refresh failed',
      '  Re-authenticate to refresh credentials',
    )
  } catch {
    // An exception says nothing about the credential itself, so this text doesn't ask for a new
    // sign-in as the one above does.
    return warned('⚠ Credential check failed; authentication is unknown')
  }
}

/**
 * The result completes a sentence that starts with "Use". Undefined means that no sign-in is
 * needed. For an API, a provider with its own OAuth goes before the authType.
 */
function signInTool({ config: { type, provider, mcp, api } }: LoadedSource): string | undefined {
  if (type === 'mcp') return mcp?.authType === 'oauth' ? 'source_oauth_trigger to authenticate' : undefined
  if (type !== 'api') return undefined
  if (isApiOAuthProvider(provider)) return `source_${provider}_oauth_trigger to authenticate`
  return api?.authType && api.authType !== 'none' ? 'source_credential_prompt to enter credentials' : undefined
}
