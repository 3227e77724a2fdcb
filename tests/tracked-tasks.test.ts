/*
 * Follows one workspace task across several conversations, a killed program and a final
 * completion. The page is driven as a user would drive it, the task's state is read and changed
 * through the bridged tracking API, and deliveries are read straight from the program's SQLite
 * file. The steps build on each other: each delivery becomes a demanded output, and the completion
 * at the end is checked against them. After the first conversation a scripted model takes over, so
 * that the test decides when an answer hangs and when a file is delivered.
 */
import { join } from 'node:path'
import Database from 'better-sqlite3'
import type { Page } from 'playwright-core'
import { expect, onTestFinished } from 'vitest'
import type { AiApi, WorkspaceTaskTrackingApi } from '../common/ipc/window'
import { AppStorageLayout } from '../main/store/storage-layout'
import {
  type ScriptedReply,
  type ScriptedRequest,
  startScriptedMessagesServer,
} from '../platform/agent-program/testing/scripted-messages-server'
import { apiOf } from './bridge'
import { answered, chatJourney, openPartner, openPartnerCode, say } from './chat'
import { DirectChat } from './direct-chat'
import { CONVERSATION_GONE } from './page-errors'

chatJourney('carries a task through conversations and a kill to its completion', async (firstPage, machine) => {
  // Reassigned after the kill. The helpers below read this variable on each call, so they follow
  // the new window without being made again.
  let page = firstPage
  const code = openPartnerCode(page)
  const tasks = () => apiOf<WorkspaceTaskTrackingApi>(page, 'workspaceTaskTrackingApi')
  const { databaseFile } = new AppStorageLayout({ userData: machine.userData, home: '/', logs: '/' })
  // Opens and closes the database on every call, read-only, because the running program has the
  // same file in use.
  const newestArtifact = () => {
    const database = new Database(databaseFile, { readonly: true })
    const row = database.prepare<[], Record<string, string>>('SELECT * FROM artifacts ORDER BY created_at DESC').get()
    database.close()
    return row ?? expect.fail('Nothing was delivered.')
  }

  await say(page, '写一个文件')
  await answered(page, '文件写好了')
  const first = newestArtifact()
  const { id: taskId } = await tasks().create(code, { title: '周报' })
  // Turns a raw artifact row into a required output of the task. The workset must be attached
  // first, since the requirement refers to the id of that reference, taken as the last in the
  // returned list.
  const demand = async ({ workset_id: worksetId = '', ...artifact }: Record<string, string>) => {
    const { worksetReferences } = await tasks().attachWorkset(code, { taskId, worksetId, role: 'output' })
    await tasks().setOutputRequirement(code, {
      taskId,
      taskWorksetReferenceId: worksetReferences.at(-1)?.id ?? '',
      outputKey: artifact.output_key ?? '',
      required: true,
      policyManifest: JSON.parse(artifact.effective_policy_manifest ?? ''),
    })
  }
  await demand(first)
  const attempts = async () => (await tasks().get(code, taskId))?.attempts ?? []

  await continueTask(page, 'task_unknown')
  await page.getByText('要继续的任务不存在').first().waitFor()
  await continueTask(page, taskId)
  await answered(page, '"currentAttemptStatus": "running"')
  // The file was delivered before the task existed, yet its revision is in the snapshot of the one
  // attempt, which already counts as succeeded.
  expect(await attempts()).toMatchObject([{ status: 'succeeded', snapshots: [{ revisionId: first.revision_id }] }])
  const { sessionIds } = (await tasks().get(code, taskId)) ?? expect.fail()
  machine.allowErrors(CONVERSATION_GONE)
  await apiOf<AiApi>(page, 'aiApi').deleteSession(sessionIds[0] ?? '')

  // The text waits for a promise that never settles, so the attempt is still running when the
  // program is killed.
  const script: ScriptedReply[] = [{ text: [new Promise<void>(() => {})] }]
  // Only requests with tools take from the script. The check comes first, so a side request
  // without tools leaves the script untouched and gets the stock answer, as does a turn when the
  // script is empty.
  const reply = ({ toolNames }: ScriptedRequest) => (toolNames.length > 0 && script.shift()) || '好的。'
  const model = await startScriptedMessagesServer(...Array.from({ length: 50 }, () => reply))
  onTestFinished(model.close)
  const turnRequests = () => model.requests.filter(({ toolNames }) => toolNames.length > 0)
  await DirectChat.withModel(page, machine, model.url)
  await continueTask(page, taskId)
  // The kill must wait until the turn has reached the model, or there would be no running attempt
  // to interrupt.
  await expect.poll(turnRequests).toHaveLength(1)
  const told = JSON.stringify(turnRequests()[0]?.body)
  expect(turnRequests()[0]?.system).toContain(`<workspace_task_snapshot>\n{"schemaVersion":1,"taskId":"${taskId}"`)
  // The pattern cannot cross a closing brace, so the id has to stand close behind activeTask and
  // not just somewhere in the request.
  expect(told).toMatch(new RegExp(`activeTask[^}]*${taskId}`))
  await machine.quit('SIGKILL')
  page = await machine.open()
  await openPartner(page)
  expect((await attempts())[0]?.status).toBe('interrupted')

  const note = join((await apiOf<AiApi>(page, 'aiApi').getSessions())[0]?.workingDirectory ?? '', '练习笔记.md')
  // The tool's full name is taken from a recorded request, as only its ending is known here.
  const present = turnRequests()[0]?.toolNames.find(name => name.endsWith('present_files')) ?? ''
  const purpose = { _displayName: '交付', _intent: '交付' }
  // Queues three replies, one for each request of a turn: append a line to the note, present the
  // note, then say so. Appending changes the content each time.
  const playRevision = (name: string) =>
    script.push(
      { tools: [{ name: 'Bash', input: { command: `echo ${name} >> '${note}'` } }] },
      { tools: [{ name: present, input: { ...purpose, paths: [note] } }] },
      `${name}好了。`,
    )
  playRevision('第二版')
  await continueTask(page, taskId)
  await answered(page, '第二版好了。')
  const second = newestArtifact()
  expect(second.produced_by_attempt_id).toBe((await attempts())[0]?.id)
  // Another conversation has a workset of its own.
  await demand(second)
  playRevision('第三版')
  // An ordinary message, not a continuation: the file lands in the same workset, but belongs to no
  // attempt and the model gets no task snapshot.
  await say(page, '再改一次')
  await answered(page, '第三版好了。')
  const third = newestArtifact()
  expect(third).toMatchObject({ workset_id: second.workset_id, produced_by_attempt_id: null })
  expect(JSON.stringify(turnRequests().at(-1)?.body)).not.toContain('<workspace_task_snapshot>')

  const sessionId = (await tasks().get(code, taskId))?.sessionIds.at(-1) ?? ''
  // The key stays the same, so the second call gives back the first attempt, even though it has
  // been cancelled by then.
  const start = () => tasks().start(code, { taskId, sessionId, idempotencyKey: 'once' })
  const { attempt } = await start()
  await tasks().stopAttempt(code, { taskId, attemptId: attempt.id })
  expect((await start()).attempt).toMatchObject({ id: attempt.id, status: 'cancelled' })
  const { completion } = await tasks().complete(code, { taskId, idempotencyKey: 'done' })
  // Two outputs were demanded. For the second workset the third version counts, not the second
  // that was current when the demand was made. Sorting leaves the order open.
  expect(completion?.outputs.map(({ artifactId }) => artifactId).sort()).toEqual([first.id, third.id].sort())
})

const continueTask = (page: Page, taskId: string) =>
  page.goto(page.url().replace(/\/chat.*/, `/chat?continueTaskId=${taskId}`))
