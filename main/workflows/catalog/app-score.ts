import { collectManifestValues, normalizeText, splitIntoWords } from '../../apps/bridge/app-search'
import { type AppCatalogEntry, byLevelThenName } from './catalog-entry'
import { createTextFinder } from './text-finder'
import { createPatternMatcher } from './url-patterns'
import { hostsInText, isOnDomain, reduceToHost } from './urls-in-text'

const DOMAIN_POINTS = 8
const PATTERN_POINTS = 10

/** The whole text and its words, each once. */
function extractTerms(text: string): string[] {
  const whole = normalizeText(text)
  return whole.length < 2 ? [] : [...new Set([whole, ...splitIntoWords(whole)])]
}

/** The apps that have something in common with the text, the best first. A text without terms keeps them all. */
export function rankEntries(entries: readonly AppCatalogEntry[], text: string): AppCatalogEntry[] {
  const terms = extractTerms(text)
  if (terms.length === 0) return entries.toSorted(byLevelThenName)
  const termScores = countMatchingTerms(terms, entries.map(searchedFields))
  const hosts = hostsInText(text)
  const matchesPattern = createPatternMatcher(text)
  return entries
    .map((entry, place) => {
      const domains = entry.triggerDomains.map(reduceToHost).filter(domain => isOnDomain(hosts, domain))
      const patterns = entry.triggerUrlPatterns.filter(matchesPattern)
      return {
        entry,
        score: (termScores[place] ?? 0) + domains.length * DOMAIN_POINTS + patterns.length * PATTERN_POINTS,
      }
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score + b.entry.level - (a.score + a.entry.level) || b.entry.level - a.entry.level)
    .map(({ entry }) => entry)
}

function searchedFields({ appName, appCode, triggerExamples, manifest }: AppCatalogEntry): string[] {
  const values = [appName, appCode, ...triggerExamples, ...collectManifestValues(manifest)]
  return values.map(value => normalizeText(String(value || ''))).filter(Boolean)
}

/**
 * For each app, how many terms hold one of its fields or stand in one. A long goal has thousands of terms, and so have
 * all manifests together: no term is held against each field.
 */
function countMatchingTerms(terms: readonly string[], fieldsOfApps: readonly string[][]): number[] {
  const fields = [...new Set(fieldsOfApps.flat())]
  const termsIn = createTextFinder(terms)
  const fieldsIn = createTextFinder(fields)
  const termsOfField = fields.map(field => [...termsIn(field)])
  for (const [term, text] of terms.entries()) for (const field of fieldsIn(text)) termsOfField[field]?.push(term)

  const matches = new Map(fields.map((field, place) => [field, termsOfField[place]]))
  const lastCountedFor = new Int32Array(terms.length).fill(-1)
  return fieldsOfApps.map((ownFields, app) => {
    let count = 0
    for (const field of new Set(ownFields)) {
      for (const term of matches.get(field) ?? []) {
        if (lastCountedFor[term] !== app) count++
        lastCountedFor[term] = app
      }
    }
    return count
  })
}
