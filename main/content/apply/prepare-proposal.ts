/*
 * Turns each kind of proposal into one common form that the commit can take: a summary of changes,
 * touched paths and declared outputs, with the content itself. Imports and staged executions refer
 * to managed files and share the helper for asset changes, while a change set is prepared as a Git
 * commit. Problems with the request come back as refusals, and failures of the ports reject and
 * are left to the caller.
 */
import { sha256 } from '../../../platform/sha256'
import {
  type ChangeSet,
  type ChangeSetOperation,
  type ImportResource,
  invalidProposal,
  type StagedExecutionRef,
  type WorkspaceContentApplyCommand,
} from '../commands/apply-command'
import type { WorkspaceContentTrustedContext } from '../commands/trusted-context'
import { declaredOutputForPath } from '../policy/declared-output'
import type { ContentPorts } from '../ports'
import {
  type AssetChange,
  EMPTY_CHANGES,
  type PreparedProposal,
  type RevisionAssetRef,
  UNKNOWN_MEDIA_TYPE,
} from '../worksets/records'
import { notFound, type ResolvedTarget } from './resolve-target'

export interface ProposalRefusal {
  ok: false
  code: 'INVALID_PROPOSAL' | 'NOT_FOUND' | 'FORBIDDEN'
  message: string
}

type Preparation = Promise<PreparedProposal | ProposalRefusal>

/** Does the slow work on the content, before the commit. */
export function prepareProposal(
  ports: ContentPorts,
  context: WorkspaceContentTrustedContext,
  { proposal }: WorkspaceContentApplyCommand,
  target: ResolvedTarget,
  applyId: string,
): Preparation {
  switch (proposal.kind) {
    case 'import_resource':
      return prepareImport(ports, proposal, target)
    case 'staged_execution_ref':
      return prepareStaged(ports, proposal, context)
    case 'change_set':
      return prepareChangeSet(ports, proposal, target, applyId)
  }
}

async function prepareImport({ imports }: ContentPorts, proposal: ImportResource, target: ResolvedTarget): Preparation {
  // A head means an existing workset, and an import can't build on one.
  if (target.expectedHead) return invalidProposal('ImportResource creates a new FileAsset-only Workset in V1')
  const { resourceId, expectedResourceRevision, targetPath } = proposal
  const found = await imports.resolve({ workspaceId: target.workspaceId, resourceId, expectedResourceRevision })
  // One comparison covers two cases: a resource that wasn't found gives undefined, which differs
  // from the expected revision just as another revision does.
  if (found?.resourceRevision !== expectedResourceRevision) return notFound('Exact import resource not found')
  const { fileAssetId, contentFingerprint, inputManifestFingerprint } = found
  // Without a target path the file is still stored, as 'source', but no output is declared for it.
  const logicalPath = targetPath ?? 'source'
  // The commit takes size and media type from the managed file.
  const asset = { fileAssetId, sha256: found.sha256, size: 0, mediaType: UNKNOWN_MEDIA_TYPE, logicalPath }
  return {
    ...ofAssetChanges([{ kind: 'create', targetPath: logicalPath, asset }]),
    contentFingerprint,
    inputManifestFingerprint,
    declaredOutputs: targetPath ? [declaredOutputForPath(targetPath)] : [],
  }
}

async function prepareStaged(
  { staging }: ContentPorts,
  { handle }: StagedExecutionRef,
  { workspaceId, execution }: WorkspaceContentTrustedContext,
): Preparation {
  // A handle is resolved together with the run that staged it, so without an execution in the
  // context there is nothing to look it up by.
  if (!execution) {
    return { ok: false, code: 'FORBIDDEN', message: 'Staged execution apply requires trusted Execution Run provenance' }
  }
  const staged = await staging.resolve({ workspaceId, executionRunId: execution.executionRunId, handle })
  if (!staged) return notFound('Staged execution handle not found')
  const { assetChanges, declaredOutputs } = staged
  if (assetChanges.length === 0) return invalidProposal('Staged execution did not produce a persistent content change')
  // Sorted, so the same changes give the same fingerprints in whatever order they were staged.
  const manifest = assetChanges.map(manifestLine).sort().join('\n')
  // Both digests cover the same manifest. The differing prefixes keep a content fingerprint from
  // equalling an input fingerprint.
  return {
    ...ofAssetChanges(assetChanges),
    contentFingerprint: sha256(`asset-content-v1\0${manifest}`),
    inputManifestFingerprint: sha256(`asset-input-manifest-v1\0${manifest}`),
    declaredOutputs,
  }
}

function manifestLine(change: AssetChange): string {
  // A deletion has no asset, so the hash of the content it expects to remove stands in for one.
  // The NUL between the fields keeps 'ab', 'c' apart from 'a', 'bc'.
  const content =
    change.kind === 'delete'
      ? [change.expectedContentSha256]
      : [change.asset.fileAssetId, change.asset.sha256, change.asset.size]
  return [change.kind, change.targetPath, ...content].join('\0')
}

function ofAssetChanges(assetChanges: AssetChange[]) {
  const count = (kind: AssetChange['kind']) => assetChanges.filter(change => change.kind === kind).length
  // Two creations and one deletion give created 2, replaced 0 and deleted 1, with filesChanged 3.
  const counts = { created: count('create'), replaced: count('replace'), deleted: count('delete') }
  return {
    kind: 'file_asset_only' as const,
    changes: { ...EMPTY_CHANGES, filesChanged: assetChanges.length, ...counts },
    touchedPaths: assetChanges.map(({ targetPath }) => targetPath),
    assetChanges,
  }
}

async function prepareChangeSet(
  { commit, revisions }: ContentPorts,
  proposal: ChangeSet,
  { workspaceId, worksetId, expectedHead, parentGitOid }: ResolvedTarget,
  applyId: string,
): Preparation {
  // A head without a Git commit is a revision of managed files. There is no parent to apply
  // operations to, so they are first rewritten as creations. A new workset has neither and takes
  // the operations as they are.
  const operations =
    expectedHead && !parentGitOid
      ? carryOver(proposal.operations, commit.getRevisionAssets(workspaceId, worksetId, expectedHead))
      : proposal.operations
  // An array of operations has no member 'ok', so this catches the refusal from carryOver.
  if ('ok' in operations) return operations
  const prepared = await revisions.prepare({ applyId, workspaceId, worksetId, parentGitOid, operations })
  // Checked before the result is handed on, so a commit that fails verification rejects here and
  // doesn't reach commitApply.
  await revisions.verifyCommit(workspaceId, worksetId, prepared.gitOid)
  // The paths come from the rewritten operations, which cover the same paths as the proposal.
  return {
    ...prepared,
    declaredOutputs: (proposal.outputPaths ?? []).map(declaredOutputForPath),
    touchedPaths: operations.map(({ path }) => path),
  }
}

/**
 * The first commit after a revision of managed files starts from nothing. So each operation has to bring a whole file,
 * and no stored file may be left over: it would vanish from the workset.
 */
function carryOver(
  operations: ChangeSetOperation[],
  stored: Map<string, RevisionAssetRef>,
): ChangeSetOperation[] | ProposalRefusal {
  const impossible = (path: string) =>
    invalidProposal(`This change cannot be applied directly to stored output ${path}`)
  const creations: ChangeSetOperation[] = []
  for (const operation of operations) {
    const { path } = operation
    const file = stored.get(path)
    if (operation.kind === 'replace') {
      // A replacement must name the hash of the stored file. A missing file, another hash or an
      // omitted hash all fail, so a file that changed unnoticed is not overwritten.
      const isExpected = file && file.sha256 === operation.expectedBlobSha256
      // After this, what remains allowed is a creation at a free path. A patch or deletion needs a
      // parent commit, and a creation over a stored file would hide that it replaces something.
      if (!isExpected) return invalidProposal(`Replacement precondition failed for ${path}`)
    } else if (operation.kind !== 'create' || file) return impossible(path)
    // A checked replacement turns into a creation too, because the new commit has no parent that
    // holds the old file.
    creations.push({ kind: 'create', path, content: operation.content, contentSha256: operation.contentSha256 })
  }
  // With a.md and b.md stored, a command that replaces just a.md is refused on account of b.md.
  const leftOver = [...stored.keys()].find(path => !operations.some(operation => operation.path === path))
  return leftOver ? impossible(leftOver) : creations
}
