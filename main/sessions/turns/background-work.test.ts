import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { ManagedSession } from '../records/managed-session'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import { BackgroundWork } from './background-work'
import { ToolAttachments } from './tool-attachments'

let sessions: SessionsOfTest
let session: ManagedSession
let background: BackgroundWork
beforeEach(() => {
  sessions = openSessions()
  background = new BackgroundWork(sessions.services)
  const loaded = sessions.services.registry.load(sessions.storeSession())
  if (!loaded) throw new Error('The session was not stored')
  session = loaded
})
afterEach(() => sessions.close())

it.runIf(process.platform === 'linux')(
  'ends a shell with what it started, and no process of somebody else',
  async () => {
    const command = `sleep 61.${process.pid} & wait`
    const shell = spawn('sh', ['-c', command], { stdio: 'ignore' })
    // Its parent ends at once, so it is no descendant of this process any more.
    const launcher = spawn('sh', ['-c', `sh -c '${command}' >/dev/null & echo $!`], {
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    const [foreignPid] = await once(launcher.stdout, 'data')
    if (launcher.exitCode === null) await once(launcher, 'exit')
    const foreign = Number(String(foreignPid))
    try {
      background.noteShell(session, 'shell_1', command)
      const ended = once(shell, 'exit')
      expect(await background.killShell(session.id, 'shell_1')).toEqual({ success: true })
      expect((await ended)[1]).toBe('SIGTERM')
      expect(process.kill(foreign, 0)).toBe(true)
    } finally {
      process.kill(foreign)
    }
    expect(sessions.events).toEqual([{ type: 'shell_killed', shellId: 'shell_1', sessionId: session.id }])
    expect(await background.killShell('none', 'shell_1')).toEqual({ success: false, error: 'Session not found' })
  },
)

it('gives the output of a task once, and its summary while the file can not be read', async () => {
  const outputFile = join(sessions.folder, 'task.txt')
  background.noteTaskOutput(session, 'task_1', { outputFile, summary: 'Three rows', status: 'completed' })
  expect(await background.getTaskOutput('task_1')).toBe('Three rows')
  writeFileSync(outputFile, 'a\nb\nc')
  expect(await background.getTaskOutput('task_1')).toBe('a\nb\nc')
  expect(await background.getTaskOutput('task_1')).toBeUndefined()
  rmSync(outputFile)
})

it('copies the files that an agent hands over, and refuses secrets', async () => {
  const path = join(sessions.folder, 'figures.csv')
  writeFileSync(path, 'a,b')
  const store = (...names: string[]) =>
    new ToolAttachments().storeToolAttachments(
      session,
      names.map(name => ({ path, name })),
    )
  const stored = await store('', ' . . ')
  expect(stored).toMatchObject([
    { name: 'figures.csv', mimeType: 'text/csv', size: 3 },
    { name: '. .', storedPath: expect.stringMatching(/uploads[/\\][\w-]+_unnamed$/) },
  ])
  const attachments = new ToolAttachments()
  const secret = join(sessions.folder, 'secret.pem')
  writeFileSync(secret, '')
  await expect(attachments.storeToolAttachments(session, [{ path: secret }])).rejects.toThrow('sensitive files')
  const missing = join(sessions.folder, 'missing')
  const unavailable = attachments.storeToolAttachments(session, [{ path: missing }])
  await expect(unavailable).rejects.toThrow(`Attachment is unavailable: ${missing}`)
})
