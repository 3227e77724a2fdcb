/*
 * Runs the attachment and file-action handlers against real files in a temporary folder, with an
 * in-memory shell in place of the desktop. The folder holds a home and a temp folder, to which
 * HOME and TMPDIR point; whatever is written beside them, as under "other disk", counts as
 * outside. Registration with the workspace's content is a mock, so tests can make it fail and look
 * at what it was given. Calls go through the page's API, as a page would make them.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fileActions, files } from '../../../common/ipc/channels/files'
import { createInMemoryShell, type InMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { sessionGuard } from '../../desktop/handle-family'
import { openSessions, type SessionsOfTest } from '../../sessions/testing/open-sessions'
import { FileAssetService } from '../../store/file-assets/file-asset-service'
import { AppStorageLayout } from '../../store/storage-layout'
import { pageApi } from '../testing'
import { registerFileIpc } from './file-ipc'
import { registerAiPlatformIpc } from './platform-ipc'

/**
 * A real picture of one pixel, because the thumbnail is made by decoding it.
 */
const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII=',
  'base64',
)

let root: string
let shell: InMemoryShell
let sessions: SessionsOfTest
const registerUpload = vi.fn()

const at = (path: string) => join(root, path)
const attachments = () => pageApi(shell.page, files)
const actions = () => pageApi(shell.page, fileActions)

/**
 * Creates missing parent folders and returns the absolute path, so a test can write a file and
 * name it in one expression. The default content is 4 bytes long.
 */
function write(path: string, data: string | Buffer = 'text'): string {
  mkdirSync(dirname(at(path)), { recursive: true })
  writeFileSync(at(path), data)
  return at(path)
}

beforeEach(() => {
  vi.spyOn(console, 'info').mockImplementation(() => {})
  registerUpload.mockReset()
  // The system's temporary folder may itself be a link, as on macOS. Resolving it first lets the
  // tests compare paths with the real ones that the handlers return.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-attach-')))
  for (const folder of ['home', 'tmp']) mkdirSync(at(folder))
  // Set before the services are created, so that none of them sees the real home folder.
  vi.stubEnv('HOME', at('home'))
  vi.stubEnv('TMPDIR', at('tmp'))
  sessions = openSessions()
  const layout = new AppStorageLayout({ userData: sessions.folder, home: at('home'), logs: at('tmp') })
  shell = createInMemoryShell({ userData: root })
  installDesktopShell(shell)
  sessionGuard.install(() => {})
  registerFileIpc({
    sessions: sessions.services,
    fileAssets: new FileAssetService(sessions.database, layout),
    workspaceContent: { registerUpload },
    getPrincipalId: () => 'ann',
  })
  registerAiPlatformIpc(sessions.services)
})
afterEach(() => {
  sessions.close()
  vi.unstubAllEnvs()
  rmSync(root, { recursive: true })
})

// Covers both ways to reach a file outside the allowed folders: a dialog grant, which lasts for
// one look, and the explicit flag, which has to be sent with each call.
it('takes a file from anywhere once for each time that the user picks or drops it', async () => {
  const { openAttachmentDialog, inspectUploadFile } = attachments()
  const report = write('other disk/report.pdf')
  expect(await inspectUploadFile(report)).toBeNull()
  shell.dialogs.answerNext([report])
  expect(await openAttachmentDialog()).toEqual([report])
  // The ":12" is a line number as links in text carry it. It is removed before the lookup, so the
  // grant for the plain path is found, and used up.
  expect(await inspectUploadFile(`${report}:12`)).toMatchObject({ name: 'report.pdf', type: 'pdf', size: 4 })
  expect(await inspectUploadFile(report)).toBeNull()
  expect(await inspectUploadFile(report, { explicitSelection: true })).toMatchObject({ name: 'report.pdf' })
  // No answer was prepared this time, which stands for a cancelled dialog.
  expect(await openAttachmentDialog()).toEqual([])
})

// An extra slash in front of an absolute path gives "//…", the form of a network path. The link's
// written name has no grant, although its target has one.
it('judges a network path as it is written, before anything looks at it', async () => {
  const { openAttachmentDialog, inspectUploadFile } = attachments()
  const report = write('other disk/report.pdf')
  symlinkSync(report, at('share.pdf'))
  shell.dialogs.answerNext([report])
  await openAttachmentDialog()
  // Following the link would have used up what the user allowed.
  expect(await inspectUploadFile(`/${at('share.pdf')}`)).toBeNull()
  // Succeeds only if the grant is still there, which shows that the refused call above didn't
  // resolve the link.
  expect(await inspectUploadFile(`/${report}`)).toMatchObject({ name: 'report.pdf' })
})

// The cases differ in their reason: a link to a file outside, a folder and a file with secrets, a
// folder instead of a file, and a file that doesn't exist.
it('never takes secrets, or a link that leads out', async () => {
  const { inspectUploadFile } = attachments()
  symlinkSync(write('other disk/plan.md'), at('home/plan.md'))
  const refused = [
    at('home/plan.md'),
    write('home/.ssh/config'),
    write('home/secrets.txt'),
    at('home'),
    at('home/no.md'),
  ]
  // The app's own security folder is refused as well. The file is really written below, so that
  // its absence can't be what refuses it.
  refused.push(join(process.env.KORVANE_SECURITY_HOME ?? '', 'auth'))
  mkdirSync(dirname(refused.at(-1) ?? ''), { recursive: true })
  writeFileSync(refused.at(-1) ?? '', 'sealed')
  for (const path of refused) expect(await inspectUploadFile(path), path).toBeNull()
  // An explicit selection allows the file's folder, but doesn't lift the ban on secrets.
  expect(await inspectUploadFile(at('home/.ssh/config'), { explicitSelection: true })).toBeNull()
  // Reading for a page refuses the same paths, but rejects where inspection answers null.
  for (const path of refused) await expect(actions().readFileUtf8(path), path).rejects.toThrow()
})

// The first registration fails after the copy is made. The source is then deleted, so the second
// try can succeed only with the copy that the first one left.
it('copies an attachment once, however often its registration has to be tried', async () => {
  const { inspectUploadFile, storeAttachment } = attachments()
  const sessionId = sessions.storeSession()
  const picture = await inspectUploadFile(write('home/a?b.png', PIXEL))
  if (!picture) throw new Error('The picture was refused')
  expect(picture.thumbnailBase64).toBeTruthy()

  registerUpload.mockRejectedValueOnce(new Error('busy'))
  await expect(storeAttachment(sessionId, picture.id)).rejects.toThrow('Failed to store attachment: busy')
  rmSync(at('home/a?b.png'))
  const stored = await storeAttachment(sessionId, picture.id)
  expect(stored).toMatchObject({ type: 'image', name: 'a?b.png', mimeType: 'image/png', size: PIXEL.length })
  // The "?" is replaced in the stored file's name only; the attachment keeps the name the user
  // knows.
  expect(stored.storedPath).toMatch(/_a_b\.png$/)
  expect(readFileSync(stored.storedPath)).toEqual(PIXEL)
  expect(readFileSync(stored.thumbnailPath ?? '').length).toBeGreaterThan(0)
  const [[first], [second]] = registerUpload.mock.calls as [[object], [object]]
  // Equal arguments mean the same upload id, asset and hash, so the retry made no second asset.
  expect(second).toEqual(first)
  expect(second).toMatchObject({
    principalId: 'ann',
    workspaceId: sessions.workspace.id,
    sessionId,
    fileName: 'a?b.png',
  })
  // Success has removed the waiting entry, so the id can't be used for a second attachment.
  await expect(storeAttachment(sessionId, picture.id)).rejects.toThrow('Upload selection is unavailable or expired')
})

// The sign takes 3 bytes in UTF-8, so the name has 84 × 3 + 3 = 255 bytes, the usual limit of a
// file system. The stored name adds a UUID and "_", 37 bytes more, and has to be shortened without
// losing its ending.
it('attaches a file whose name is as long as a name can be', async () => {
  const { inspectUploadFile, storeAttachment } = attachments()
  const name = `${'长'.repeat(84)}.md`
  const upload = await inspectUploadFile(write(`home/${name}`, 'text'))
  const stored = await storeAttachment(sessions.storeSession(), upload?.id ?? '')
  expect(stored).toMatchObject({ name, storedPath: expect.stringMatching(/长\.md$/) })
})

// An undefined session stands for a valid one that the test creates. The empty file passes
// inspection and fails only when stored; "../x" fails on its form, before any session is looked
// up.
it.each([
  { file: '', session: undefined, message: 'Cannot attach empty file' },
  { file: 'text', session: '260305-lost-river', message: 'Session not found: 260305-lost-river' },
  { file: 'text', session: '../x', message: 'Security Error' },
])('says why a file cannot be attached: $message', async ({ file, session, message }) => {
  const { inspectUploadFile, storeAttachment } = attachments()
  const upload = await inspectUploadFile(write('home/notes.md', file))
  const stored = storeAttachment(session ?? sessions.storeSession(), upload?.id ?? '')
  await expect(stored).rejects.toThrow(`Failed to store attachment: ${message}`)
  // All these refusals come before registration, so the workspace's content hears nothing of them.
  expect(registerUpload).not.toHaveBeenCalled()
})

it('reads, opens and shows files for a page', async () => {
  const { readFileUtf8, readFileDataUrl, readFileBinary, openFile, revealInFinder, openUrl } = actions()
  // These bytes aren't valid UTF-8, so a detour through text would change them.
  const bytes = Buffer.from([0, 255, 128])
  // The ending in capitals checks that the type is found regardless of case.
  const photo = write('home/photo.JPG', bytes)
  expect(await readFileUtf8(write('home/notes.md', '一'))).toBe('一')
  expect(await readFileDataUrl(photo)).toBe(`data:image/jpeg;base64,${bytes.toString('base64')}`)
  expect(Buffer.from(await readFileBinary(photo))).toEqual(bytes)
  await expect(readFileUtf8('')).rejects.toThrow('invalid path')

  // Both forms must lead to the same real path, as "~" stands for the stubbed home folder.
  for (const path of ['~/photo.JPG', photo]) {
    await openFile(path)
    await revealInFinder(path)
  }
  expect([shell.system.openedPaths, shell.system.shownInFolder]).toEqual([
    [photo, photo],
    [photo, photo],
  ])
  // The scheme in capitals is accepted. The other two addresses are dropped silently: the calls
  // resolve, but nothing is opened.
  for (const address of ['HTTPS://example.com/a', 'file:///etc/passwd', 'mailto:a@example.com']) await openUrl(address)
  expect(shell.system.openedAddresses).toEqual(['HTTPS://example.com/a'])
})

// What isn't opened is shown in its folder instead, so each path must end up in exactly one of the
// two lists.
it('hands only documents and plain folders to the opener, judged by their real place', async () => {
  const script = write('home/a.sh')
  // An executable file without an ending: nothing marks it as a known document.
  chmodSync(write('home/report'), 0o755)
  symlinkSync(script, at('home/report.pdf'))
  const others = [
    at('home/report'),
    dirname(write('home/Mail.app/x')),
    ...['chm', 'msc', 'jnlp'].map(ending => write(`home/a.${ending}`)),
  ]
  // The first two paths hide the script, one behind "/." and one behind a link ending in ".pdf".
  // Both resolve to a.sh, which is why the script is expected twice.
  for (const path of [`${script}/.`, at('home/report.pdf'), ...others, at('home')]) await actions().openFile(path)
  expect(shell.system.shownInFolder).toEqual([script, script, ...others])
  expect(shell.system.openedPaths).toEqual([at('home')])
})

it('says why a file does not open', async () => {
  const { openFile, revealInFinder, readFileUtf8 } = actions()
  for (const act of [openFile, revealInFinder, readFileUtf8])
    await expect(act(at('home/gone.md'))).rejects.toThrow('找不到文件')
  // A relative path is refused before the disk is asked, as there is no folder it could be
  // relative to.
  await expect(openFile('notes.md')).rejects.toThrow('找不到文件')
  // The opener reports failure as a returned text, which openFile has to turn into a rejection.
  shell.system.openPathError = '没有程序'
  await expect(openFile(write('home/notes.md'))).rejects.toThrow('没有程序')
})
