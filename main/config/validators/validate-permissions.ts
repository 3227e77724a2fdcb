/*
 * Checks permission rules from the bundled file, from the stored rules of a workspace or source,
 * and from JSON text. Each way ends in the same check, which applies the schema first and then the
 * further rules for permissions. A workspace or an existing source without rules of its own is
 * valid, since having them is optional.
 */
import { existsSync, readFileSync } from 'node:fs'
import { PermissionsConfigSchema, validatePermissionsConfig } from '../permission-rules/permissions-schema'
import {
  getBundledDefaultPermissionsPath,
  loadRawSourcePermissions,
  loadRawWorkspacePermissions,
} from '../permission-rules/rule-sets'
import type { ValidationResult } from '../schemas/validation-result'
import { loadSourceConfig, loadWorkspaceSources } from '../sources/sources'
import {
  checkDocument,
  checkJsonText,
  combineResults,
  messageOf,
  singleError,
  singleWarning,
  VALID,
} from './validation-report'

export const validatePermissionsContent = (jsonText: string, file = 'permissions.json'): ValidationResult =>
  checkJsonText(jsonText, file, document => checkPermissions(document, file))

const checkPermissions = (document: unknown, file: string): ValidationResult =>
  checkDocument(document, PermissionsConfigSchema, file, (config, report) => {
    // The part before the first colon serves as the path, while the message is kept whole: `a[0]:
    // bad` gives the path `a[0]`. A message without a colon becomes its own path.
    for (const message of validatePermissionsConfig(config)) report.error(message.split(':', 1)[0] ?? '', message)
  })

/** The rules that come with the program. */
export function validateDefaultPermissions(): ValidationResult {
  // This is the label shown in issues; the place that is read comes from the function below.
  const file = 'permissions/default.json'
  const path = getBundledDefaultPermissionsPath()
  // No known path is an error, but a known path without a file is only a warning and leaves the
  // result valid.
  if (!path) return singleError(file, 'Bundled permissions asset is unavailable')
  if (!existsSync(path)) return singleWarning(file, 'Permissions file does not exist (using defaults)')
  let text: string
  // The file can still be unreadable, or vanish after the existence check, so a failed read is
  // reported too.
  try {
    text = readFileSync(path, 'utf8')
  } catch (error) {
    return singleError(file, `Cannot read file: ${messageOf(error)}`)
  }
  return validatePermissionsContent(text, file)
}

export function validateWorkspacePermissions(workspaceRootPath: string): ValidationResult {
  const rules = loadRawWorkspacePermissions(workspaceRootPath)
  return rules ? checkPermissions(rules, 'SQLite workspace permissions') : VALID
}

export function validateSourcePermissions(workspaceRootPath: string, slug: string): ValidationResult {
  const file = `SQLite source permissions:${slug}`
  const rules = loadRawSourcePermissions(workspaceRootPath, slug)
  // The source itself is looked up only when there are no rules, to tell a source without rules
  // from an unknown slug.
  if (rules) return checkPermissions(rules, file)
  return loadSourceConfig(workspaceRootPath, slug) ? VALID : singleError(file, `Source '${slug}' does not exist`)
}

export const validateAllPermissions = (workspaceRootPath: string): ValidationResult =>
  combineResults([
    validateDefaultPermissions(),
    validateWorkspacePermissions(workspaceRootPath),
    ...loadWorkspaceSources(workspaceRootPath).map(({ config }) =>
      validateSourcePermissions(workspaceRootPath, config.slug),
    ),
  ])
