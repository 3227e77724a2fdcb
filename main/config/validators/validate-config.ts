/*
 * Checks the stored application configuration and the user's preferences, and can join both with
 * the check of a workspace's sources. The validators load their data themselves and hand it to the
 * shared document check, which applies the schema before the rules given here. These rules cover
 * what spans several fields or is merely advisable.
 */
import { isValidProviderAuthCombination } from '../../../common/model-catalogue'
import { loadPreferences } from '../preferences'
import { StoredConfigSchema, UserPreferencesSchema } from '../schemas/stored-config-schema'
import type { ValidationResult } from '../schemas/validation-result'
import { loadStoredConfig } from '../stored-config'
import { validateAllSources } from './validate-sources'
import { checkDocument, combineResults, singleError } from './validation-report'

export function validateConfig(): ValidationResult {
  const config = loadStoredConfig()
  // A missing configuration is caught before the schema check so that the message can point to the
  // setup instead of listing schema errors.
  if (!config) {
    return singleError(
      'database:app_settings/global_config',
      'Application configuration is not initialized',
      'Run setup to create initial configuration',
    )
  }
  return checkDocument(
    config,
    StoredConfigSchema,
    'database:app_config',
    ({ llmConnections, defaultLlmConnection }, report) => {
      // Without a list the default connection isn't checked either. An empty list does go on, so a
      // default slug then gets a warning.
      if (!llmConnections) return
      const slugs = new Set<string>()
      for (const [index, { slug, providerType, authType }] of llmConnections.entries()) {
        const path = `llmConnections[${index}]`
        // The set holds only the slugs of earlier entries, so the first holder of a slug passes
        // and later ones are reported: for `main`, `main`, `odd` the error is at index 1.
        if (slugs.has(slug)) {
          report.error(`${path}.slug`, `Duplicate connection slug '${slug}'`, 'Each connection must have a unique slug')
        }
        slugs.add(slug)
        if (!isValidProviderAuthCombination(providerType, authType)) {
          report.warning(
            path,
            `Invalid provider/auth combination: providerType='${providerType}' with authType='${authType}'`,
            'Check supported auth types for this provider',
          )
        }
      }
      // This has to follow the loop, because the set is complete only then.
      if (defaultLlmConnection && !slugs.has(defaultLlmConnection)) {
        report.warning(
          'defaultLlmConnection',
          `Default LLM connection '${defaultLlmConnection}' does not exist in llmConnections array`,
          'Set defaultLlmConnection to an existing connection slug',
        )
      }
    },
  )
}

/**
 * Both rules give warnings, so missing values leave the result valid. An empty string counts as
 * not set.
 */
export const validatePreferences = (): ValidationResult =>
  checkDocument(
    loadPreferences(),
    UserPreferencesSchema,
    'database:user_preferences/profile',
    ({ name, timezone }, report) => {
      if (!name) report.warning('name', 'User name is not set', 'Setting a name helps personalize agent responses')
      if (!timezone) {
        report.warning('timezone', 'Timezone is not set', 'Setting timezone helps with date/time formatting')
      }
    },
  )

/** The configuration, the preferences and, for a workspace, its sources. */
export const validateAll = (workspaceRootPath?: string): ValidationResult =>
  combineResults([
    validateConfig(),
    validatePreferences(),
    ...(workspaceRootPath ? [validateAllSources(workspaceRootPath)] : []),
  ])
