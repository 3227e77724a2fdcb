/*
 * Decides what a change builds on. A new workset gets a fresh id and no parent, and an existing
 * one is looked up and its head compared with the revision that the caller expects. If the head
 * has moved on, the answer carries the current head and a summary of what changed since. The apply
 * step uses the same answer when the commit finds the head moved later on.
 */
import type { ChangeSummary } from '../../../common/content/views'
import type { ApplyTarget } from '../commands/apply-command'
import type { ContentPorts, OfWorkset } from '../ports'

export interface ResolvedTarget extends OfWorkset {
  ok: true
  /** Both null for a new workset. */
  expectedHead: string | null
  /**
   * Can also be null while expectedHead is set, for a revision that has no Git commit.
   */
  parentGitOid: string | null
}

export interface HeadAdvanced {
  ok: false
  code: 'HEAD_ADVANCED'
  currentHead: string
  changesSinceExpected: ChangeSummary
}

export const notFound = (message: string) => ({ ok: false, code: 'NOT_FOUND', message }) as const

/** The workset and the revision that a change builds on, which has to be its head. */
export async function resolveTarget(ports: ContentPorts, workspaceId: string, target: ApplyTarget) {
  const found = (worksetId: string, expectedHead: string | null, parentGitOid: string | null): ResolvedTarget => ({
    ok: true,
    workspaceId,
    worksetId,
    expectedHead,
    parentGitOid,
  })
  // Creates just the id. Nothing is stored at this point, so a later refusal leaves no empty
  // workset behind.
  if (target.kind === 'new') return found(ports.createId('workset'), null, null)
  const { worksetId, expectedHead } = target
  const head = ports.commit.getWorkset(workspaceId, worksetId)?.headRevisionId
  if (!head) return notFound('Workset or initialized HEAD not found')
  // Looked up before the heads are compared, so a revision that doesn't exist gives NOT_FOUND and
  // not HEAD_ADVANCED. The summary of changes also needs its Git commit.
  const expected = ports.commit.getRevision(workspaceId, worksetId, expectedHead)
  if (!expected) return notFound('Expected Workset Revision not found')
  const resolved = found(worksetId, expectedHead, expected.gitOid)
  return head === expectedHead ? resolved : headAdvanced(ports, resolved, head)
}

export async function headAdvanced(
  { commit, revisions }: ContentPorts,
  { workspaceId, worksetId, parentGitOid: fromGitOid }: ResolvedTarget,
  currentHead: string,
): Promise<HeadAdvanced> {
  // The summary runs from the expected revision to the current head: if r1 was expected and r3 is
  // the head, it covers what r2 and r3 changed. Either end is null when its revision has no Git
  // commit.
  const toGitOid = commit.getRevision(workspaceId, worksetId, currentHead)?.gitOid ?? null
  const changesSinceExpected = await revisions.summarizeChanges({ workspaceId, worksetId, fromGitOid, toGitOid })
  return { ok: false, code: 'HEAD_ADVANCED', currentHead, changesSinceExpected }
}
