/*
 * Tests one source of a workspace and answers with a report in five sections and a verdict. The
 * handler loads the stored source, fills in its secrets for the checks, runs these one after
 * another, and notes the result of the connection test in the config. Checks report through lines
 * and an outcome; the outcomes alone decide the verdict and whether the answer is an error. The
 * note is based on a fresh load of the config and has to come after the checks, because these can
 * change what is stored.
 */
import type { z } from 'zod'
import type { FolderSourceConfig, LoadedSource } from '../../../common/sources/source-types'
import { SourceTypeSchema } from '../../config/schemas/source-config-schema'
import { getSourcesBySlugs, loadSourceConfig, saveSourceConfig } from '../../config/sources/sources'
import { getSourceCredentialManager } from '../../sources/credentials/source-credential-manager'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { SourceTestSchema } from '../session-server/session-tool-schemas'
import { getSourceConfigPath, getWorkspaceSourceFolderPath, workspaceSourceFolderExists } from '../source-folders'
import { errorResponse, reportResponse, type SessionToolResult } from '../tool-result'
import {
  invalidResult,
  mergeResults,
  type SessionValidationResult,
  validateJsonFileHasFields,
  validateSlug,
  validResult,
} from '../validation-result'
import { testApiConnection } from './api-probe'
import type { CheckSection, ConnectionSection } from './check-section'
import { testMcpConnection } from './mcp-check'
import { checkAuthStatus, checkCompleteness, checkIcon, testLocalConnection } from './source-checks'

/**
 * Used twice: for the agent's config.json and for the stored config.
 */
const REQUIRED_FIELDS = ['slug', 'name', 'type'] as const

/** Reports on a source from its files to its sign-in, and notes at the source how the connection stands. */
export async function handleSourceTest(
  { workspacePath }: SessionToolContext,
  { sourceSlug: slug }: z.output<typeof SourceTestSchema>,
): Promise<SessionToolResult> {
  const [stored] = getSourcesBySlugs(workspacePath, [slug])
  // The folder that an agent sets a source up in. Sources that the application creates have none.
  const hasOwnFolder = workspaceSourceFolderExists(workspacePath, slug)
  if (!stored) {
    return errorResponse(
      hasOwnFolder ? `Failed to load source config for '${slug}'.` : `Source '${slug}' not found in workspace.`,
    )
  }
  // An agent's own folder goes first, so the icon and the guide are looked for among the files
  // that the agent wrote.
  const folderPath = hasOwnFolder ? getWorkspaceSourceFolderPath(workspacePath, slug) : stored.folderPath
  // With its secrets, so never to be saved.
  const source = await getSourceCredentialManager().hydratePrivateConfig({ ...stored, folderPath })

  // Without a folder of its own the source has no config.json to look at, so that part counts as
  // valid and the stored config decides.
  const schema = checkSchema(
    hasOwnFolder
      ? await validateJsonFileHasFields(getSourceConfigPath(workspacePath, slug), REQUIRED_FIELDS)
      : validResult(),
    source.config,
  )
  const icon = await checkIcon(source)
  const completeness = await checkCompleteness(source)
  const connection = await testConnection(source)
  const authentication = await checkAuthStatus(source)
  // Passes the source as it was loaded before the checks, since its sign-in flag is compared with
  // the one stored now.
  const isNoted = noteConnection(stored, connection)

  const sections: [title: string, section: CheckSection][] = [
    ['Schema Validation', schema],
    ['Icon Status', icon],
    ['Completeness Check', completeness],
    ['Connection Test', connection],
    ['Authentication', authentication],
  ]
  const outcomes = sections.map(([, { outcome }]) => outcome)
  const report = [
    sections.map(([title, { lines }]) => [`## ${title}`, ...lines].join('\n')).join('\n\n'),
    ...(isNoted ? ['', '_Config updated with test results._'] : []),
    '',
    '---',
    `**Result: ${verdict(outcomes)}**`,
  ]
  // One section with an error makes the answer an error; warnings don't.
  return reportResponse(report.join('\n'), outcomes.includes('error'))
}

function checkSchema(file: SessionValidationResult, config: FolderSourceConfig): CheckSection {
  const record = validateSourceConfigBasic(config)
  const lines = [
    ...(file.valid ? ['✓ Config schema valid'] : ['✗ Config schema invalid:']),
    ...file.errors.map(({ message }) => `  - ${message}`),
    ...record.errors.map(({ path, message }) => `  - ${path}: ${message}`),
  ]
  return { lines, outcome: file.valid && record.valid ? 'passed' : 'error' }
}

function validateSourceConfigBasic(config: FolderSourceConfig): SessionValidationResult {
  // Only undefined counts as missing, so an empty string passes this step.
  const missing = REQUIRED_FIELDS.filter(field => config[field] === undefined)
  const types = SourceTypeSchema.options
  // A missing type is already reported as a missing field and shouldn't appear a second time as an
  // unknown one.
  const hasUnknownType = config.type !== undefined && !types.includes(config.type)
  return mergeResults(
    invalidResult(missing.map(field => ({ path: field, message: `Missing required field: ${field}` }))),
    invalidResult(
      hasUnknownType
        ? [{ path: 'type', message: `Invalid type: ${config.type}. Must be one of: ${types.join(', ')}` }]
        : [],
    ),
    validateSlug(config.slug),
  )
}

async function testConnection(source: LoadedSource): Promise<ConnectionSection> {
  switch (source.config.type) {
    case 'api':
      return testApiConnection(source)
    case 'mcp':
      return testMcpConnection(source)
    case 'local':
      return testLocalConnection(source)
    default:
      // Being marked as connected matters beyond the report: noteConnection stores the status
      // "connected" for such a source.
      return { lines: ['ℹ No connection test available for this source type'], outcome: 'passed', isConnected: true }
  }
}

/** Answers whether the source was saved. The report doesn't depend on it. */
function noteConnection({ workspaceRootPath, config: tested }: LoadedSource, result: ConnectionSection): boolean {
  try {
    // Loaded again because a check may have changed the config in the meantime; saving the one
    // from before would undo that.
    const current = loadSourceConfig(workspaceRootPath, tested.slug)
    if (!current) return false
    // The old error is taken out so that a successful test clears it. A new one is added below if
    // the result has one.
    const { connectionError: _previous, ...config } = current
    // An error goes before isConnected. A 401 from an API without credentials is a warning with
    // isConnected set, and so becomes "connected".
    const status = result.outcome === 'error' ? 'error' : result.isConnected ? 'connected' : 'disconnected'
    // A refresh that failed during the test has marked the source: it still needs a new sign-in.
    const lostSignIn = tested.isAuthenticated && !current.isAuthenticated
    // When the sign-in was lost during the test, the stored status and error stay as they are and
    // only the time is new. A plain "connected" would hide that the user has to sign in again.
    saveSourceConfig(workspaceRootPath, {
      ...(lostSignIn
        ? current
        : { ...config, connectionStatus: status, ...(result.error && { connectionError: result.error }) }),
      lastTestedAt: Date.now(),
    })
    return true
  } catch {
    // A config that can't be loaded or saved only costs the line about the update, not the report.
    return false
  }
}

/**
 * The worst outcome wins: one error among four passed sections fails the whole, and a warning
 * shows only when there is no error.
 */
function verdict(outcomes: CheckSection['outcome'][]): string {
  if (outcomes.includes('error')) return '✗ Validation failed with errors'
  return outcomes.includes('warning') ? '⚠ Validation passed with warnings' : '✓ Validation passed'
}
