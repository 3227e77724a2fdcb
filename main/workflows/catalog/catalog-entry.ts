/*
 * Flattens a stored app and its manifest into the one record that search, routing and the agent
 * tools read, and holds the ordering and scope filter they share. buildEntry validates the
 * manifest first, because batch support and then the level depend on that result. An app without a
 * manifest still gets an entry, at level 0.
 */
import type { ManifestParameter, WorkspaceAppCapability } from '../../../common/apps/workspace-apps'
import { isRecord } from '../../../common/is-record'
import type { ManifestValidation } from '../../../common/workflows/app-manifest'
import { appManifestSignature } from '../../apps/workspaces/toolset-revision'
import { fieldsOf, itemsOf, namesOf, outputsOf, readBatch, textsOf } from './manifest-fields'
import { validateManifestV2 } from './validate-manifest'

/** An app of a partner as agents see it. */
export interface AppCatalogEntry {
  appCode: string
  appName: string
  wkpCode: string
  /**
   * Null when the app has no manifest, even if the app itself names a version.
   */
  appVersion: string | null
  /** Tells later whether the app is still the same. */
  manifestSignature: string
  summary: string | null
  whenToUse: string[]
  whenNotToUse: string[]
  triggerAliases: string[]
  triggerKeywords: string[]
  intents: string[]
  triggerDomains: string[]
  triggerUrlPatterns: string[]
  triggerExamples: string[]
  inputRequired: ManifestParameter[]
  inputOptional: ManifestParameter[]
  outputKeys: string[]
  batch: ReturnType<typeof readBatch>
  /** 3 takes a list in one run, 2 can be called and planned, 0 is only listed. */
  level: 0 | 2 | 3
  manifestValidation: ManifestValidation
  manifest: Record<string, unknown> | null
  /**
   * The catalog replaces this with the current app on each listing, while the other fields may
   * come from its cache.
   */
  app: WorkspaceAppCapability
}

export function buildEntry(app: WorkspaceAppCapability, manifest: Record<string, unknown> | null): AppCatalogEntry {
  const { appCode, appName, wkpCode } = app
  // The same identity goes into the entry and its signature, so the two cannot disagree on name or
  // version.
  const identity = { appCode, appName, wkpCode, appVersion: manifest && app.appVersion }
  const { summary, whenToUse, whenNotToUse, triggerHints, inputContract } = manifest ?? {}
  const hints = fieldsOf(triggerHints)
  const manifestValidation = validateManifestV2(app, manifest)
  const batch = readBatch(manifest, manifestValidation.valid)
  return {
    ...identity,
    manifestSignature: appManifestSignature({ ...identity, manifest }),
    summary: typeof summary === 'string' ? summary : null,
    whenToUse: textsOf(whenToUse),
    whenNotToUse: textsOf(whenNotToUse),
    triggerAliases: textsOf(hints.aliases),
    triggerKeywords: textsOf(hints.keywords),
    intents: textsOf(hints.intents),
    triggerDomains: textsOf(hints.domains),
    triggerUrlPatterns: textsOf(hints.urlPatterns),
    triggerExamples: textsOf(hints.examples),
    inputRequired: parametersOf(fieldsOf(inputContract).required),
    inputOptional: parametersOf(fieldsOf(inputContract).optional),
    outputKeys: namesOf(outputsOf(manifest)),
    batch,
    level: batch.supported ? 3 : manifestValidation.valid ? 2 : 0,
    manifestValidation,
    manifest,
    app,
  }
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/**
 * Entries that are not objects are dropped. Other properties of a parameter are kept, but its
 * three texts are made strings: { name: 'to', type: 5 } gets type '' and description ''.
 */
const parametersOf = (list: unknown): ManifestParameter[] =>
  itemsOf(list)
    .filter(isRecord)
    .map(item => ({ ...item, name: textOf(item.name), type: textOf(item.type), description: textOf(item.description) }))

export const inputsOf = (entry: AppCatalogEntry): ManifestParameter[] => [
  ...entry.inputRequired,
  ...entry.inputOptional,
]

/**
 * compare is bound to its collator, so it can be passed on as a plain function.
 */
export const compareNames = new Intl.Collator('zh-CN').compare

/**
 * Level 3 comes before 2 and 2 before 0; the name decides between equal levels.
 */
export const byLevelThenName = (a: AppCatalogEntry, b: AppCatalogEntry): number =>
  b.level - a.level || compareNames(a.appName, b.appName)

/** Without a list every app is allowed, with an empty one none. */
export const onlyAllowed = (entries: AppCatalogEntry[], allowedAppCodes?: readonly string[]): AppCatalogEntry[] =>
  allowedAppCodes ? entries.filter(({ appCode }) => allowedAppCodes.includes(appCode)) : entries
