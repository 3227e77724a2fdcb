/*
 * Handles what pages ask about workspace content: worksets, revisions, inspection, publication,
 * files and watching. A command first goes through `read`, which checks its fields and finds the
 * workspace from the session, so a page never names a workspace or a user itself. The content
 * service then does the work, and replies that carry internal records are cut down before they
 * leave. Change events take the other way, from the event bus through the watchers to the pages.
 */
import type { WorkspaceContentChangedEvent } from '../../../common/content/views'
import { errorText } from '../../../common/error-text'
import { workspaceContent } from '../../../common/ipc/channels/workspace-content'
import { type FoundContentFile, movedNotice } from '../../content/session/content-files'
import type { WorkspaceContentSessionService } from '../../content/session/content-session-service'
import type { ElectronEventBus } from '../../desktop/event-bus'
import { handleFamily } from '../../desktop/handle-family'
import { openLocalFile, revealLocalFile } from '../files/platform-ipc'
import { publicDiff, publicInspection, publicRefusal, publicSource } from './content-replies'
import { ContentWatchers } from './content-watchers'
import {
  type Checks,
  checkFields,
  diffLimits,
  exactRecord,
  fileReference,
  optionalString,
  quality,
  readMode,
  relativeContentPath,
  requiredString,
  upTo,
} from './field-checks'

/**
 * In these tables the keys are the fields a command may have, and their order is the order of
 * checking, which decides the refusal a page sees when several fields are wrong.
 */
const WORKSET = { worksetId: requiredString }
const REVISION = { ...WORKSET, revisionId: requiredString }
const CANDIDATE = { outputKey: requiredString, candidateDerivedFileId: requiredString }
const DIFF = { ...WORKSET, fromRevisionId: optionalString, toRevisionId: requiredString, limits: diffLimits }
const READINESS = { ...REVISION, outputKey: requiredString, taskRequirementId: optionalString }
const REVIEW = { ...REVISION, ...CANDIDATE, previewObservationId: requiredString, idempotencyKey: requiredString }
const PUBLICATION = {
  ...REVISION,
  expectedHead: requiredString,
  ...CANDIDATE,
  expectedPreviewId: optionalString,
  reviewGrantId: optionalString,
  idempotencyKey: requiredString,
}
const DELIVERIES = { worksetId: optionalString, revisionId: optionalString, outputKey: optionalString }

/** `getPrincipalId` names the signed-in user, and nobody while there is none. */
export function registerWorkspaceContentIpc(
  content: WorkspaceContentSessionService,
  eventBus: Pick<ElectronEventBus, 'on'>,
  getPrincipalId: () => string | undefined,
): void {
  // One set of watchers serves the event listener and the `watch` and `unwatch` handlers below.
  const watchers = new ContentWatchers()
  // The outbox makes these events.
  eventBus.on('workspace-content:changed', change => watchers.push(change as WorkspaceContentChangedEvent))

  // Has the shape of a check but ignores the field's value, so it can stand in a table of checks.
  // The user is asked for on each call, so signing out takes effect with the next command.
  function principalId(): string {
    const id = getPrincipalId()
    if (!id) throw new Error('Workspace content publication requires authentication')
    return id
  }

  /** The scope is checked first. `principalId` has its place among the checks, but is never a page's to say. */
  function read<C extends Checks>(command: unknown, checks: C) {
    // Leaving `principalId` out of the allowed names makes a command that carries one fail as
    // having an unsupported field, although the check of that name still runs later.
    const record = exactRecord(command, ['sessionId', ...Object.keys(checks).filter(name => name !== 'principalId')])
    const sessionId = requiredString(record.sessionId, 'sessionId')
    // Throws for a session that is deleted or unknown, so no other field is looked at before the
    // session holds.
    const workspaceId = content.resolveSessionWorkspace(sessionId)
    // The spread comes first, so the workspace and session found here win over any checked field
    // of the same name.
    return { ...checkFields(record, checks), workspaceId, sessionId }
  }

  // Sources are looked up by revision and path, while candidates and deliveries share the other
  // lookup. Both are bound to the session's workspace.
  function findFile(command: unknown): LocalFile {
    const { workspaceId, reference } = read(command, { reference: fileReference })
    return reference.kind === 'source'
      ? content.resolveSourceProjection(workspaceId, reference)
      : content.findContentFile(workspaceId, reference)
  }

  handleFamily(workspaceContent, {
    listWorksets: (_, command) => content.listWorksets(read(command, {})),
    openWorkset: (_, command) => content.openWorkset(read(command, WORKSET)),
    getHistory: (_, command) => content.getWorksetHistory(read(command, { ...WORKSET, maxRevisions: upTo(200) })),
    readSource: (_, command) =>
      content
        .readSource(read(command, { ...REVISION, path: relativeContentPath, maxBytes: upTo(262_144) }))
        .then(publicSource),
    diff: (_, command) => content.diffRevisions(read(command, DIFF)).then(publicDiff),
    async inspect(_, command) {
      // `principalId` stands before the ids, so a page without a user hears of that before it
      // hears of a missing `worksetId`.
      const request = read(command, { requestedQuality: quality, principalId, ...REVISION, outputKey: optionalString })
      const { rootExecutionRunId, result } = await content.requestInspection(request)
      // Only an inspection that itself broke down ends the turn as an error. One that ran and
      // refused the content is complete.
      const outcome = result.status === 'inspection_error' ? 'error' : 'complete'
      content.finishPersistentContentTurn({ ...request, rootExecutionRunId, outcome })
      return publicInspection(result)
    },
    getPublicationReadiness: (_, command) => content.getPublicationReadiness(read(command, READINESS)),
    grantReview(_, command) {
      const result = content.grantReview(read(command, { principalId, ...REVIEW }))
      // A page gets the grant's id and not the grant; a refusal passes as it is.
      return result.ok ? { ok: result.ok, reviewGrantId: result.grant.id, replayed: result.replayed } : result
    },
    async publish(_, command) {
      const result = await content.publish(read(command, { principalId, ...PUBLICATION }))
      if (!result.ok) return publicRefusal(result)
      const { id, workspaceId, worksetId } = result.artifact
      // The publication returns an artifact, while pages are shown deliveries, so the matching one
      // is looked up by the artifact's id within its workset.
      const delivery = content.listDeliveries({ workspaceId, worksetId }).find(({ artifactId }) => artifactId === id)
      if (!delivery) throw new Error('Published delivery read model is unavailable')
      return { ok: result.ok, status: result.status, delivery, replayed: result.replayed }
    },
    // `sessionId` is blanked after the spread: the session decides the workspace, but doesn't
    // reach the listing itself.
    listDeliveries: (_, command) =>
      content.listDeliveriesForUser({ ...read(command, DELIVERIES), sessionId: undefined }),
    readFile: (_, command) => content.readContentFile(read(command, { reference: fileReference, mode: readMode })),
    // Opening and revealing differ only in the function that shows the file; the lookup and the
    // notice for a moved file are shared.
    openFile: (_, command) => showUserFile(findFile(command), openOrShow),
    revealFile: (_, command) => showUserFile(findFile(command), file => revealLocalFile(file.absolutePath)),
    // Watching is counted by workspace and not by session, so two sessions of one workspace on a
    // page add to the same count.
    watch: ({ page }, command) => watchers.watch(page, read(command, {}).workspaceId),
    unwatch: ({ page }, command) => watchers.unwatch(page, read(command, {}).workspaceId),
  })
}

type LocalFile = Pick<FoundContentFile, 'absolutePath' | 'displayName' | 'isMoved'>

async function showUserFile(file: LocalFile, show: (file: LocalFile) => Promise<void>): Promise<void> {
  // Showing comes before the notice, so the user has the file in front of them even though the
  // call then fails. Thrown the other way round, nothing would open.
  await show(file)
  if (file.isMoved) throw new Error(movedNotice(file))
}

/**
 * Tries to open the file and falls back to showing it in its folder. The fallback still ends in an
 * error, so that the page can say why the file didn't open.
 */
async function openOrShow({ absolutePath, displayName }: LocalFile): Promise<void> {
  try {
    await openLocalFile(absolutePath)
  } catch (cause) {
    // A file that isn't there fails here too, and says so.
    await revealLocalFile(absolutePath)
    // Reached only when revealing worked; if that throws too, its own error goes out instead.
    throw new Error(`无法直接打开“${displayName}”，已在文件夹中定位：${errorText(cause)}`, { cause })
  }
}
