/*
 * Declares the requests through which a page works on a session's content, from listing worksets
 * to publishing an output and reading files. Each entry is a channel name with types, and
 * `inSession` adds the `sessionOf` that takes `sessionId` from the single command object.
 * Publishing follows a chain: `inspect` answers a `candidateDerivedFileId`, `grantReview` and
 * `publish` both require one, and `publish` can also carry the `reviewGrantId` that a grant
 * returned.
 */
import type { DeliverySummary } from '../../content/delivery'
import type { WorkspaceContentFileReference, WorkspaceContentRead } from '../../content/file-reference'
import type { RevisionDiff, RevisionDiffLimits } from '../../content/revision-diff'
import type {
  InspectionQuality,
  PublicationReadiness,
  RevisionOutput,
  SourceContent,
  WorksetHistory,
  WorksetSummary,
} from '../../content/worksets'
import { request } from '../contract'

/** A page never names a workspace: the session says which one it is. */
const inSession = <Fields, R>(channel: string) =>
  request<[command: { sessionId: string } & Fields], R>(channel, { sessionOf: command => command?.sessionId })

/** What was refused as a result, while the request itself succeeded. */
export interface ContentRefusal {
  /**
   * A refusal arrives as a normal reply, not as a rejected promise, so callers must test `ok`
   * before they read the fields of a success.
   */
  ok: false
  status: string
  code: string
  message: string
  /**
   * Optional, unlike in `InspectionPassed`: a refusal may come without a candidate or an
   * observation.
   */
  candidateDerivedFileId?: string
  observationId?: string
}

export interface InspectionPassed {
  ok: true
  status: 'preview_available' | 'publication_ready'
  candidateDerivedFileId: string
  observationId: string
  reusedScopeCount: number
  changedScopeCount: number
  replayed: boolean
}

/**
 * Without `outputKey`, because `readSource` takes none and `inspect` adds it back as optional;
 * `grantReview` and `publish` require it through `RevisionOutput`.
 */
type Revision = Omit<RevisionOutput, 'outputKey'>
type CandidateCommand = RevisionOutput & { candidateDerivedFileId: string; idempotencyKey: string }
type OfFile = { reference: WorkspaceContentFileReference }

/**
 * The test over the channel files looks for `sessionOf` only in rows that call `request<`
 * directly. Rows here get it from `inSession`, so build new ones with that too.
 */
export const workspaceContent = {
  listWorksets: inSession<unknown, WorksetSummary[]>('workspace-content:list-worksets'),
  openWorkset: inSession<{ worksetId: string }, { worksetId: string; headRevisionId: string | null }>(
    'workspace-content:open-workset',
  ),
  getHistory: inSession<{ worksetId: string; maxRevisions?: number }, WorksetHistory>('workspace-content:history'),
  readSource: inSession<Revision & { path: string; maxBytes?: number }, Omit<SourceContent, 'sha256'>>(
    'workspace-content:read-source',
  ),
  diff: inSession<
    { worksetId: string; fromRevisionId?: string; toRevisionId: string; limits?: RevisionDiffLimits },
    RevisionDiff
  >('workspace-content:diff'),
  inspect: inSession<
    Revision & { outputKey?: string; requestedQuality?: InspectionQuality },
    InspectionPassed | ContentRefusal
  >('workspace-content:inspect'),
  getPublicationReadiness: inSession<RevisionOutput & { taskRequirementId?: string }, PublicationReadiness>(
    'workspace-content:publication-readiness',
  ),
  grantReview: inSession<
    CandidateCommand & { previewObservationId: string },
    { ok: true; reviewGrantId: string; replayed: boolean } | { ok: false; code: string; message: string }
  >('workspace-content:grant-review'),
  publish: inSession<
    CandidateCommand & { expectedHead: string; expectedPreviewId?: string; reviewGrantId?: string },
    { ok: true; status: 'published'; delivery: DeliverySummary; replayed: boolean } | ContentRefusal
  >('workspace-content:publish'),
  /** Of the session's whole workspace: the newest of each output, newest first. */
  listDeliveries: inSession<Partial<RevisionOutput>, DeliverySummary[]>('workspace-content:list-deliveries'),
  readFile: inSession<OfFile & { mode: WorkspaceContentRead['mode'] }, WorkspaceContentRead>(
    'workspace-content:read-file',
  ),
  openFile: inSession<OfFile, void>('workspace-content:open-file'),
  revealFile: inSession<OfFile, void>('workspace-content:reveal-file'),
  /** Counted: the page hears of changes until it has unwatched as often. */
  watch: inSession<unknown, void>('workspace-content:watch'),
  unwatch: inSession<unknown, void>('workspace-content:unwatch'),
}
