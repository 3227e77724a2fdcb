/*
 * Defines the records that worksets, revisions and proposals are passed around as, and checks a
 * persisted command result before it is used again. The exported types of stored records are
 * inferred from the zod schemas, so an edit to a schema changes the check and the type together.
 * The types of proposals and asset changes exist for the compiler only; their kind field tells the
 * variants apart, and nothing here checks them at run time.
 */
import { z } from 'zod'
import type { ChangeSummary } from '../../../common/content/views'
import { WORKSET_REVISION_KINDS } from '../../../common/content/worksets'
import { isNonBlank } from '../commands/field-rules'

export const WORKSPACE_CONTENT_SCHEMA_VERSION = 1

/**
 * A literal, so raising the version makes stored results with the earlier number fail to parse.
 */
const schemaVersion = z.literal(WORKSPACE_CONTENT_SCHEMA_VERSION)
const text = z.string().refine(isNonBlank)
/**
 * Whatever Date.parse can read passes, not just ISO text.
 */
const time = text.refine(value => !Number.isNaN(Date.parse(value)))
const count = z.int().min(0)
/**
 * Only the length counts here, so a single space passes.
 */
const filled = z.string().min(1)

/**
 * Strict: a key that isn't listed makes the parse fail.
 */
const worksetSchema = z.strictObject({
  schemaVersion,
  id: text,
  workspaceId: text,
  kind: text,
  title: text.nullable(),
  headRevisionId: text.nullable(),
  createdAt: time,
  updatedAt: time,
})

/**
 * A revision can't be its own parent. A null parent passes, as the first revision has none.
 */
const revisionSchema = z
  .strictObject({
    schemaVersion,
    id: text,
    workspaceId: text,
    worksetId: text,
    parentRevisionId: text.nullable(),
    kind: z.enum(WORKSET_REVISION_KINDS),
    contentFingerprint: text,
    inputManifestFingerprint: text,
    producedByRootExecutionRunId: text.optional(),
    producedByExecutionRunId: text.optional(),
    producedByAttemptId: text.optional(),
    createdAt: time,
  })
  .refine(({ id, parentRevisionId }) => id !== parentRevisionId)

/**
 * Not strict, unlike the two schemas above: unlisted keys are dropped from the parsed data without
 * an error.
 */
const declaredOutputSchema = z.object({
  outputKey: filled,
  sourcePath: filled,
  displayName: filled,
  mediaType: filled,
  mediaIntent: filled,
  deliveryIntent: filled,
  deliveryProfile: filled,
  basePolicyManifest: z.record(z.string(), z.unknown()),
  basePolicyFingerprint: filled,
})

const applySuccessSchema = z.object({
  ok: z.literal(true),
  workset: worksetSchema,
  revision: revisionSchema,
  changes: z.object({ filesChanged: count, created: count, replaced: count, patched: count, deleted: count }),
  declaredOutputs: z.array(declaredOutputSchema),
  replayed: z.boolean(),
})

/** A named collection of files that changes only by gaining a revision. */
export type Workset = z.infer<typeof worksetSchema>
export type WorksetRevision = z.infer<typeof revisionSchema>
/** A file that a workset promises to deliver, with the rules for that. */
export type DeclaredOutput = z.infer<typeof declaredOutputSchema>
export type ApplySuccess = z.infer<typeof applySuccessSchema>

/**
 * The caller gets the parsed copy rather than the value it passed in. The cause of the error keeps
 * zod's list of what didn't fit.
 */
export function parseApplySuccess(value: unknown): ApplySuccess {
  const { data, error } = applySuccessSchema.safeParse(value)
  if (error) throw new Error('Invalid persisted workspace content command result', { cause: error })
  return data
}

export interface StoredRevision {
  /** Null for a revision of managed files. */
  gitOid: string | null
  revision: WorksetRevision
}

/** A managed file as a file of a revision. */
export interface RevisionAssetRef {
  fileAssetId: string
  sha256: string
  size: number
  mediaType: string
  logicalPath: string
}

/**
 * The expected hash is optional in the type, but clearPaths refuses a replace or delete that comes
 * without one. Only create and replace bring an asset.
 */
export type AssetChange = { targetPath: string } & (
  | { kind: 'create'; asset: RevisionAssetRef; logicalOutput?: DeclaredOutput }
  | { kind: 'replace'; expectedContentSha256?: string; asset: RevisionAssetRef; logicalOutput?: DeclaredOutput }
  | { kind: 'delete'; expectedContentSha256?: string }
)

interface Prepared {
  contentFingerprint: string
  inputManifestFingerprint: string
  changes: ChangeSummary
  declaredOutputs: DeclaredOutput[]
  touchedPaths: string[]
}

export interface PreparedCommit extends Prepared {
  kind: 'editable'
  gitOid: string
}

export interface PreparedAssets extends Prepared {
  /**
   * insertRevision branches on this kind: managed files need assetChanges, while an editable
   * revision needs just its gitOid.
   */
  kind: 'file_asset_only'
  assetChanges: AssetChange[]
}

/** The content of a revision, ready to be committed. */
export type PreparedProposal = PreparedCommit | PreparedAssets

export const EMPTY_CHANGES: ChangeSummary = { filesChanged: 0, created: 0, replaced: 0, patched: 0, deleted: 0 }

export const UNKNOWN_MEDIA_TYPE = 'application/octet-stream'
