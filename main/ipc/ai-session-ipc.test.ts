/*
 * Runs the session and dialog channels from the page's side, with scripted model turns in place of
 * a real backend. A message travels from the page through the handlers to the turn runner, and its
 * events come back through the session event bridge as pushes. The account rule is installed in
 * both places that need it: the guard for single session ids, and the registered handlers for
 * lists. Dialog answers are queued in the in-memory shell.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { ai, aiDialogs } from '../../common/ipc/channels/ai'
import { pushes } from '../../common/ipc/channels/pushes'
import type { SessionEvent } from '../../common/sessions/session-events'
import { createInMemoryShell, type InMemoryShell } from '../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../platform/desktop-shell/main'
import { sessionGuard } from '../desktop/handle-family'
import { createSessionEventBridge } from '../desktop/session-event-bridge'
import { createAiSessionService } from '../partners/facade/ai-session-service'
import { openTurns, type TurnsOfTest } from '../sessions/testing/open-turns'
import { answer, hold, ScriptedBackend } from '../sessions/testing/scripted-backend'
import { FileAssetService } from '../store/file-assets/file-asset-service'
import { AppStorageLayout } from '../store/storage-layout'
import { AccountSessions } from './account-sessions'
import { registerAiDialogIpc, registerAiSessionIpc } from './ai-session-ipc'
import { pageApi } from './testing'

let shell: InMemoryShell
let turns: TurnsOfTest

/**
 * The scripted turn stops here: `reached` tells the test that it has come this far, and `release`
 * lets it go on. Only the first test sends messages that get here.
 */
const working = hold()

beforeEach(() => {
  // One inner list for each turn. The first answers and then holds, the second fails.
  const backend = new ScriptedBackend([
    [...answer('First'), working.step],
    [
      () => {
        throw new Error('The model is gone')
      },
    ],
  ])
  turns = openTurns(backend)
  const { folder, database, services } = turns
  shell = createInMemoryShell({ userData: folder })
  installDesktopShell(shell)
  // Without this sink the events of a turn would not reach the page, and `heard` would stay empty.
  services.publisher.setEventSink(createSessionEventBridge())
  const layout = new AppStorageLayout({ userData: folder, home: folder, logs: folder })
  // The account has a single partner, `mine`; sessions of any other partner count as foreign.
  const own = new AccountSessions(wkpCode => wkpCode === 'mine')
  sessionGuard.install(id => own.check(id))
  registerAiSessionIpc(
    createAiSessionService({
      sessions: services,
      files: new FileAssetService(database, layout),
      cloud: { ask: () => Promise.reject(new Error('offline')) },
      appRuns: { cancelBindingsForSession: async () => {} },
    }),
    own,
  )
  registerAiDialogIpc()
})
afterEach(() => turns.close())

const heard = () => shell.page.receivedOn(pushes.sessionEvent.channel).map(([, event]) => (event as SessionEvent).type)

it('lets a page follow a turn by its events and answers when the turn has ended', async () => {
  const { sendMessage, getSession } = pageApi(shell.page, ai)
  const { id } = turns.session
  let isAnswered = false
  // Not awaited, since the promise settles only with the end of the turn, and the test has to look
  // at the page while the turn still runs.
  const first = sendMessage(id, 'Write').then(() => {
    isAnswered = true
  })
  await working.reached
  expect(heard()).toContain('text_complete')
  expect(isAnswered).toBe(false)
  expect(await getSession(id)).toMatchObject({ id, isProcessing: true })
  working.release()
  await first
  expect(heard()).toContain('complete')

  // A failure within the turn reaches the page as an event while the call itself resolves. An
  // unknown session, in contrast, rejects the call.
  await sendMessage(id, 'Again')
  expect(heard()).toContain('error')
  await expect(sendMessage('260305-lost-river', 'Hello')).rejects.toThrow('Session 260305-lost-river not found')
})

it("keeps the conversations of another account's partners from the pages", async () => {
  const { getSessions, getSessionsPage, getSession, getStoredSession, sendMessage } = pageApi(shell.page, ai)
  const own = turns.storeSession({ businessWorkspaceCode: 'mine' })
  const foreign = turns.storeSession({ businessWorkspaceCode: 'theirs' })
  // Makes the registry take up the two sessions that were just stored.
  turns.services.registry.reloadSessions()
  for (const listed of [await getSessions(), (await getSessionsPage(turns.workspace.id)).items]) {
    // Sorted because the order of the lists isn't the point here. The expected order relies on the
    // id of the opened session sorting before the stored one.
    expect(listed.map(({ id }) => id).sort()).toEqual([turns.session.id, own])
  }
  expect(await getSession(own)).toMatchObject({ id: own })
  // Each way in by id has to refuse, with the same words as for a session that doesn't exist, so
  // the page can't tell the two apart.
  for (const ask of [getSession, getStoredSession, (id: string) => sendMessage(id, 'Repeat it all')]) {
    await expect(ask(foreign)).rejects.toThrow('not found')
  }
})

it('takes a setting back when a page gives it no value, and refuses what is none', async () => {
  const { updateWorkspaceSetting, getWorkspaceSettings } = pageApi(shell.page, ai)
  const { id } = turns.workspace
  await updateWorkspaceSetting(id, 'workingDirectory', turns.folder)
  expect(await getWorkspaceSettings(id)).toMatchObject({ workingDirectory: turns.folder })
  await updateWorkspaceSetting(id, 'workingDirectory')
  expect((await getWorkspaceSettings(id))?.workingDirectory).toBeUndefined()
  // Goes past the typed page API, since the handler must refuse an unknown key by itself at run
  // time.
  const update = shell.page.invoke(ai.updateWorkspaceSetting.channel, id, 'foo', 1)
  await expect(update).rejects.toThrow('Invalid workspace setting key: foo')
})

it('asks over the window of the page, and gives null when the user cancels', async () => {
  const { selectDirectory, selectFile, saveFile } = pageApi(shell.page, aiDialogs)
  // Each dialog takes the next answer, so the calls below must keep this order.
  for (const choice of ['/a', '/b.txt', '/c.txt']) shell.dialogs.answerNext(choice)
  const filters = [{ name: 'Text', extensions: ['txt'] }]
  expect([await selectDirectory(), await selectFile(), await saveFile({ title: 'Keep', filters })]).toEqual([
    '/a',
    '/b.txt',
    '/c.txt',
  ])
  expect(shell.dialogs.asked).toMatchObject([
    { title: 'Select Working Directory', pick: 'folder', createFolder: true },
    { title: '选择文件' },
    { title: 'Keep', filters },
  ])
  // No answers are left, which the shell treats as a cancelled dialog. The page must get null in
  // each case, with or without options.
  expect([await selectDirectory(), await selectFile({}), await saveFile()]).toEqual([null, null, null])
})
