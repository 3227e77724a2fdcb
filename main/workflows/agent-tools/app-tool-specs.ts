/*
 * Turns the app catalog into the tools that the model can call, one for each app it keeps. Entries
 * with an invalid manifest are dropped first, the rest are sorted and cut to the limit, and each
 * then gets a unique tool name, a description and its parameters.
 */
import type { AppToolSpec } from '../../tools/workspace-server/workspace-tool-callbacks'
import { type AppCatalogEntry, byLevelThenName } from '../catalog/catalog-entry'

// Every turn sends the whole list to the model.
const MOST_APP_TOOLS = 40
const MOST_EXAMPLES = 5
/** Providers refuse the whole request for one tool name of more than 64 characters, with all its prefixes. */
const LONGEST_CODE = 40

/** One tool for each app with a valid manifest. */
export function buildAppToolSpecs(entries: readonly AppCatalogEntry[]): AppToolSpec[] {
  // Starts with the name of the catalog tool, so an app with the code "catalog" becomes
  // app_catalog_2 instead of clashing with it.
  const taken = new Set(['app_catalog'])
  return entries
    .filter(({ manifestValidation }) => manifestValidation.valid)
    .sort(byLevelThenName)
    .slice(0, MOST_APP_TOOLS)
    .map(entry => {
      const { appCode, appName, appVersion, manifestSignature } = entry
      const base = sanitizeToolName(appCode)
      let toolName = base
      // Different codes can come out alike: "a b" and "a.b" both give app_a_b, and the later one
      // in the sorted order becomes app_a_b_2.
      for (let suffix = 2; taken.has(toolName); suffix++) toolName = `${base}_${suffix}`
      taken.add(toolName)
      const parameters = [
        ...entry.inputRequired.map(({ name, type, description }) => ({ name, type, description, required: true })),
        ...entry.inputOptional.map(({ name, type, description, default: fallback }) => ({
          name,
          type,
          description,
          required: false,
          default: fallback,
        })),
      ]
      return {
        toolName,
        appCode,
        appName,
        appVersion,
        description: appToolDescription(entry),
        manifestSignature,
        parameters,
      }
    })
}

function sanitizeToolName(appCode: string): string {
  // Each run of other characters becomes one underscore, and underscores at the ends go: "Mail
  // 链接!" gives "mail_" and then "mail". A code with no usable character ends up empty and takes
  // the name app_workspace.
  const name = appCode
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '_')
    .replace(/^_+|(?<!_)_+$/g, '')
  return `app_${name.slice(0, LONGEST_CODE) || 'workspace'}`
}

function appToolDescription(entry: AppCatalogEntry): string {
  const { supported, itemsParam, maxItems } = entry.batch
  // Gives false for an empty list, and the filter at the end removes it, so the description has no
  // titles without content.
  const listing = (title: string, texts: readonly string[], separator: string) =>
    texts.length > 0 && `${title}: ${texts.join(separator)}.`
  return [
    `Run APP "${entry.appName}".`,
    entry.summary && `Summary: ${entry.summary}`,
    listing('Use when', entry.whenToUse, ' | '),
    listing('Do not use when', entry.whenNotToUse, ' | '),
    listing('Use when', entry.triggerKeywords, ', '),
    listing('Intents', entry.intents, ', '),
    listing('Domains', entry.triggerDomains, ', '),
    listing('Examples', entry.triggerExamples.slice(0, MOST_EXAMPLES), ' | '),
    supported && `Batch supported via parameter "${itemsParam}"${maxItems ? ` up to ${maxItems} items` : ''}.`,
    'Returns a submitted APP task context; do not expose internal task IDs unless the user asks for run status.',
  ]
    .filter(Boolean)
    .join(' ')
}
