/*
 * Drives the workspace content handlers as a page would, through an in-memory shell and a content
 * store opened anew for each test. The tests follow whole paths: refused commands, watching,
 * inspection up to publication, reading stored bytes, and opening delivered files. The store is
 * also read and changed with SQL where the replies alone can't show or cause a state.
 */
import { readFileSync, renameSync } from 'node:fs'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { workspaceContent } from '../../../common/ipc/channels/workspace-content'
import { createInMemoryShell, type InMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { type ContentOfTest, openContent } from '../../content/testing'
import { ElectronEventBus } from '../../desktop/event-bus'
import { sessionGuard } from '../../desktop/handle-family'
import { pageApi } from '../testing'
import { registerWorkspaceContentIpc } from './content-ipc'

const sessionId = 's1'
let content: ContentOfTest
let shell: InMemoryShell
let events: ElectronEventBus
let signedIn: string | undefined
/**
 * A function and not a value, because `shell` is replaced before each test.
 */
const api = () => pageApi(shell.page, workspaceContent)

// The handlers get a function that reads `signedIn` at the time of a call, so a test can sign out
// after registration.
beforeEach(async () => {
  content = await openContent()
  shell = createInMemoryShell({ userData: content.at() })
  installDesktopShell(shell)
  events = new ElectronEventBus()
  signedIn = 'ann'
  sessionGuard.install(() => {})
  registerWorkspaceContentIpc(content.service, events, () => signedIn)
})
afterEach(() => content.remove())

/**
 * Writes a file into the folder `w1` and presents it, which gives the artifact id a delivery
 * reference needs. The file's text is its own relative path, as the last test shows.
 */
async function delivered(name: string) {
  const [file] = await content.present(content.write(`w1/${name}`))
  return { kind: 'delivery', artifactId: file?.artifactId ?? '' } as const
}

it('refuses what a page may not say or see', async () => {
  const reference = await delivered('a.md')
  const revision = { sessionId, worksetId: 'a', revisionId: 'b' }
  // Signing out comes after the delivery is made. It lets the cases below show which checks run
  // before the one for a user.
  signedIn = undefined
  // `inspect` with a `principalId` is refused for the field itself, though nobody is signed in.
  // With only a session it fails on the missing user, before the missing ids. The padded
  // `worksetId` would be one letter after trimming, but its 501 characters are counted first.
  const cases: [keyof typeof workspaceContent, unknown, string][] = [
    ['listWorksets', [], 'Workspace content command must be an object'],
    ['listWorksets', { sessionId, workspaceId: '' }, 'Unsupported Workspace content field: workspaceId'],
    ['inspect', { ...revision, principalId: 'bob' }, 'Unsupported Workspace content field: principalId'],
    ['inspect', { sessionId }, 'Workspace content publication requires authentication'],
    ['openWorkset', { sessionId, worksetId: 'a'.padEnd(501) }, 'worksetId is required'],
    ['getHistory', { sessionId, worksetId: 'a', maxRevisions: '10' }, 'must be an integer between 1 and 200'],
    ['readSource', { ...revision, path: 'a\\..\\b' }, 'Workspace content path must be a normalized relative path'],
    ['openFile', { sessionId, reference: { ...reference, path: 'a' } }, 'Delivery reference contains unsupported'],
    ['readFile', { sessionId: 's2', reference, mode: 'text' }, 'Artifact not found in this Workspace'],
  ]
  for (const [name, command, refusal] of cases) {
    // Invoking the channel directly lets through commands that the typed page API wouldn't accept.
    await expect(shell.page.invoke(workspaceContent[name].channel, command)).rejects.toThrow(refusal)
  }
  // Still signed out: listing deliveries needs a session but no user. An optional field given as
  // undefined counts as absent.
  expect(await api().listDeliveries({ sessionId, worksetId: undefined })).toHaveLength(1)
  expect(await api().listDeliveries({ sessionId: 's2' })).toEqual([])
  // Marking the session as deleted is enough to close its deliveries, though the files and records
  // are still there.
  content.column("UPDATE sessions SET deleted_at = 2 WHERE id = 's1' RETURNING id")
  await expect(api().listDeliveries({ sessionId })).rejects.toThrow('Session not found or unavailable')
})

it('tells a page of its workspace until it has unwatched as often as it watched', async () => {
  const send = vi.spyOn(shell.page, 'send')
  // Sends made while the act itself ran are cleared, so the count covers just the two events that
  // follow. A result of 1 means that `w1` was heard and `w2` was not.
  const heardAfter = async (act: Promise<void>) => {
    await act
    send.mockClear()
    for (const workspaceId of ['w1', 'w2']) events.emit('workspace-content:changed', { workspaceId }, false)
    return send.mock.calls.length
  }
  const heard = []
  // Each call is awaited before the next begins, so the four counts follow the order of the names.
  for (const name of ['watch', 'watch', 'unwatch', 'unwatch'] as const)
    heard.push(await heardAfter(api()[name]({ sessionId })))
  // Two watches still give one push for a change. The first unwatch lowers the count from 2 to 1,
  // and the second ends the pushes.
  expect(heard).toEqual([1, 1, 1, 0])
})

it('publishes a Word file only after its preview was approved', async () => {
  const revision = { sessionId, ...(await content.upload('合同.docx')) }
  const { outputs } = await api().getHistory({ sessionId, worksetId: revision.worksetId })
  const output = { ...revision, outputKey: outputs[0]?.outputKey ?? '' }
  // The inspection yields both the candidate file and the observation of it, and the later steps
  // must name these same two.
  const preview = await api().inspect(output)
  if (!preview.ok) expect.fail(preview.message)
  const candidate = { ...output, candidateDerivedFileId: preview.candidateDerivedFileId, idempotencyKey: 'key' }
  const publication = { ...candidate, expectedHead: revision.revisionId, expectedPreviewId: preview.observationId }
  // Without a grant the publication is held back as a refusal and not thrown, and the readiness
  // query agrees.
  expect(await api().publish(publication)).toMatchObject({ ok: false, status: 'needs_review' })
  expect(await api().getPublicationReadiness(output)).toMatchObject({ status: 'needs_review' })
  // A grant is tied to the observation that was seen; another id finds nothing to approve.
  expect(await api().grantReview({ ...candidate, previewObservationId: 'other' })).toMatchObject({ code: 'NOT_FOUND' })

  const grant = await api().grantReview({ ...candidate, previewObservationId: preview.observationId })
  if (!grant.ok) expect.fail(grant.message)
  const approved = { ...publication, reviewGrantId: grant.reviewGrantId }
  const delivery = { displayName: '合同.docx', status: 'available' }
  // Both calls carry the same idempotency key. One publishes, and the other gets the same delivery
  // back marked as replayed.
  expect(await Promise.all([api().publish(approved), api().publish(approved)])).toMatchObject([
    { delivery, replayed: false },
    { delivery, replayed: true },
  ])
  expect(await api().getPublicationReadiness(output)).toMatchObject({ status: 'ready' })
  const { revisions } = await api().getHistory({ sessionId, worksetId: revision.worksetId })
  const stages = revisions[0]?.observations.flatMap(({ scopes }) => scopes.map(({ stage }) => stage))
  // Sorted because the order of observations isn't what is tested; the grant shows up as the
  // `approval` stage.
  expect(stages?.sort()).toEqual(['approval', 'deterministic', 'deterministic'])
  expect(revisions).toMatchObject([{ isHead: true, candidates: [{ displayName: '合同.docx' }] }])
  // No execution run may be left open once inspection and publication are over.
  expect(content.column("SELECT id FROM execution_runs WHERE status = 'running'")).toEqual([])
})

it('gives the stored bytes of a source, and its changes without hashes', async () => {
  // These bytes aren't valid UTF-8, so a detour through text would change them and the data URL
  // would differ.
  const bytes = Buffer.from([0xff, 0xfe, 0x41])
  const { worksetId, revisionId } = await content.upload('a.txt', bytes)
  const reference = { kind: 'source', worksetId, revisionId, path: 'a.txt' } as const
  const dataUrl = `data:text/plain;base64,${bytes.toString('base64')}`
  expect(await api().readFile({ sessionId, reference, mode: 'data-url' })).toEqual({ mode: 'data-url', dataUrl })
  // `toEqual` refuses extra members, so a hash left in `binaryChange` would fail here. With no
  // earlier revision named, the file counts as added with its 3 bytes.
  expect((await api().diff({ sessionId, worksetId, toRevisionId: revisionId })).files).toEqual([
    { path: 'a.txt', status: 'added', kind: 'binary', binaryChange: { mediaType: expect.any(String), afterBytes: 3 } },
  ])
})

it('opens a document, but only shows a script in its folder', async () => {
  const report = await delivered('a.md')
  for (const reference of [report, await delivered('run.sh')]) await api().openFile({ sessionId, reference })
  expect(shell.system).toMatchObject({ openedPaths: [content.at('w1/a.md')], shownInFolder: [content.at('w1/run.sh')] })
  // From here on the shell fails to open paths, so the handler falls back to the folder and
  // reports both facts.
  shell.system.openPathError = '没有程序'
  await expect(api().openFile({ sessionId, reference: report })).rejects.toThrow(
    '无法直接打开“a.md”，已在文件夹中定位：没有程序',
  )

  shell.system.openPathError = ''
  // Renaming the folder takes the file away from where it was delivered, while its record stays.
  renameSync(content.at('w1'), content.at('w1 old'))
  await expect(api().openFile({ sessionId, reference: report })).rejects.toThrow('“a.md”已不在交付时的位置')
  // Reading gives the text together with a notice, where opening throws the notice as an error.
  expect(await api().readFile({ sessionId, reference: report, mode: 'text' })).toEqual({
    mode: 'text',
    text: 'w1/a.md',
    notice: expect.stringContaining('“a.md”已不在交付时的位置'),
  })
  // The refused open did open something first: a file with the delivered text, though the original
  // path is gone.
  expect(readFileSync(shell.system.openedPaths.at(-1) ?? '', 'utf8')).toBe('w1/a.md')
})
