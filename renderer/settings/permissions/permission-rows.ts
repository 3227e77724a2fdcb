import { type PatternEntry, type PermissionsConfig, patternToValue } from '../../../common/config/permissions'

export interface PermissionsTableRow {
  access: 'allowed' | 'blocked'
  type: 'bash' | 'mcp' | 'api' | 'tool'
  pattern: string
  /**
   * Null means that neither the rule nor a fallback label gave a text.
   */
  comment: string | null
}

/** The comments of rules that have none. */
export type PermissionFallbackLabels = Record<
  'blockedTool' | 'bashPattern' | 'mcpPattern' | 'apiEndpoint' | 'writePath',
  string
>

/**
 * An absent list counts as empty. The comment is picked with `||`, so an empty one also yields to
 * the fallback: `{ pattern: 'ls', comment: '' }` gets the label if there is one, else null.
 */
const rowsOf = (
  type: PermissionsTableRow['type'],
  entries: readonly PatternEntry[] = [],
  fallback?: string,
  prefix = '',
): PermissionsTableRow[] =>
  entries.map(patternToValue).map(({ value, comment }) => ({
    access: 'allowed',
    type,
    pattern: prefix + value,
    comment: comment || fallback || null,
  }))

/**
 * Sets the order of the rows: bash, mcp, api, then write paths.
 */
function allowedRows(config: PermissionsConfig, labels?: PermissionFallbackLabels): PermissionsTableRow[] {
  // Method and path become one pattern, such as `GET /a`.
  const endpoints = config.allowedApiEndpoints?.map(({ method, path, comment }) => ({
    pattern: `${method} ${path}`,
    comment,
  }))
  return [
    ...rowsOf('bash', config.allowedBashPatterns, labels?.bashPattern),
    ...rowsOf('mcp', config.allowedMcpPatterns, labels?.mcpPattern),
    ...rowsOf('api', endpoints, labels?.apiEndpoint),
    ...rowsOf('tool', config.allowedWritePaths, labels?.writePath, 'Write to: '),
  ]
}

/**
 * A null config gives no rows, and without labels an uncommented rule keeps null.
 */
export const buildDefaultPermissionsData = (config: PermissionsConfig | null): PermissionsTableRow[] =>
  config ? allowedRows(config) : []

/**
 * Blocked tools come first. `rowsOf` marks its rows as allowed, so their access is overwritten
 * after the spread.
 */
export const buildCustomPermissionsData = (
  config: PermissionsConfig,
  labels: PermissionFallbackLabels,
): PermissionsTableRow[] => [
  ...rowsOf('tool', config.blockedTools, labels.blockedTool).map(row => ({ ...row, access: 'blocked' as const })),
  ...allowedRows(config, labels),
]
