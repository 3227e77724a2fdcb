/*
 * Checks source configurations, given as JSON text or loaded by slug, with the same validator for
 * both. Checking a workspace lists its sources first and then loads and checks each one again by
 * its slug.
 */
import { validateSourceConfig } from '../schemas/source-config-schema'
import type { ValidationResult } from '../schemas/validation-result'
import { loadSourceConfig, loadWorkspaceSources } from '../sources/sources'
import { checkJsonText, combineResults, messageOf, singleError, singleWarning } from './validation-report'

export const validateSourceConfigContent = (jsonText: string): ValidationResult =>
  checkJsonText(jsonText, 'config.json', validateSourceConfig)

export function validateSource(workspaceRootPath: string, slug: string): ValidationResult {
  const file = `sources/${slug}/config.json`
  // An exception from loading or checking becomes an error for this one source, so the check of a
  // whole workspace goes on with the next.
  try {
    const config = loadSourceConfig(workspaceRootPath, slug)
    return config ? validateSourceConfig(config) : singleError(file, `Source '${slug}' does not exist`)
  } catch (error) {
    return singleError(file, `Invalid JSON: ${messageOf(error)}`)
  }
}

export function validateAllSources(workspaceRootPath: string): ValidationResult {
  const sources = loadWorkspaceSources(workspaceRootPath)
  // Having no sources is allowed: the warning leaves the result valid.
  if (sources.length === 0) return singleWarning('sources/', 'No sources configured')
  return combineResults(sources.map(({ config }) => validateSource(workspaceRootPath, config.slug)))
}
