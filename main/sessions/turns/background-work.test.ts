/*
 * Covers three things that outlast or leave a tool call: shells still running, the output of
 * background tasks, and files handed over as attachments. Each test gets freshly opened sessions
 * with one stored session loaded from the registry, and works with real files in the folder of
 * those sessions. The shell test starts a real process, so it depends on the platform's shell.
 */
import { rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { BackgroundShells } from '../../../platform/agent-program/background-shells'
import { getDrellisClaudeConfigDir } from '../../config/agent-program/program-config-file'
import type { ManagedSession } from '../records/managed-session'
import { openSessions, type SessionsOfTest } from '../testing/open-sessions'
import type { BackgroundWork } from './background-work'
import { ToolAttachments } from './tool-attachments'

let sessions: SessionsOfTest
let session: ManagedSession
let background: BackgroundWork
beforeEach(() => {
  sessions = openSessions()
  background = sessions.services.background
  const loaded = sessions.services.registry.load(sessions.storeSession())
  if (!loaded) throw new Error('The session was not stored')
  session = loaded
})
afterEach(() => sessions.close())

it('ends a shell that outlived the agent program, with what it started', async () => {
  process.env.KORVANE_CLAUDE_HOME = join(sessions.folder, 'claude')
  const shells = new BackgroundShells(getDrellisClaudeConfigDir())
  const surroundings = { cwd: sessions.folder, env: process.env, options: {} }
  // The shell waits for a child of its own, so there are two processes to end: the shell and the
  // sleep that it started.
  const { id } = await shells.start('sleep 600 & wait', undefined, surroundings)
  const kill = () => background.killShell(session.id, id)
  expect(await kill()).toEqual({ success: true })
  expect(await shells.find(id)).toMatchObject({ isRunning: false })
  // Ending a shell that has ended already still counts as success, so a caller may repeat the
  // request.
  expect(await kill()).toEqual({ success: true })
  expect(sessions.events[0]).toEqual({ type: 'shell_killed', shellId: id, sessionId: session.id })
  expect(await background.killShell('none', id)).toEqual({ success: false, error: 'Session not found' })
})

it('gives the output of a task once, and its summary while the file can not be read', async () => {
  const outputFile = join(sessions.folder, 'task.txt')
  background.noteTaskOutput(session, 'task_1', { outputFile, summary: 'Three rows', status: 'completed' })
  // The file doesn't exist yet, so the read fails and the summary stands in. The entry is kept,
  // which lets the next call return the file's text; only that successful read uses it up, and the
  // third call finds nothing.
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
  // An empty name falls back to the file name in the path. The second name is trimmed to ". ." for
  // display, while the stored file gets "unnamed" in its place. The size of 3 is the three
  // characters of "a,b".
  const stored = await store('', ' . . ')
  expect(stored).toMatchObject([
    { name: 'figures.csv', mimeType: 'text/csv', size: 3 },
    { name: '. .', storedPath: expect.stringMatching(/uploads[/\\][\w-]+_unnamed$/) },
  ])
  const attachments = new ToolAttachments()
  const secret = join(sessions.folder, 'secret.pem')
  // The file is empty, so its content can't be the reason for the refusal.
  writeFileSync(secret, '')
  await expect(attachments.storeToolAttachments(session, [{ path: secret }])).rejects.toThrow('sensitive files')
  // A command has exchanged the file since the agent was allowed to hand it over.
  const exchanged = join(sessions.folder, 'exchanged.csv')
  // The link points to the very file that was accepted above, so it is the link that gets refused
  // and not what it leads to.
  symlinkSync(path, exchanged)
  await expect(attachments.storeToolAttachments(session, [{ path: exchanged }])).rejects.toThrow('was exchanged')
  const missing = join(sessions.folder, 'missing')
  const unavailable = attachments.storeToolAttachments(session, [{ path: missing }])
  await expect(unavailable).rejects.toThrow(`Attachment is unavailable: ${missing}`)
})
