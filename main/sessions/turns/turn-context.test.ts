/*
 * Sends messages through the real turn runner to scripted backends and checks what arrives there:
 * the text with its reminders, the effects of the runtime policy, and the files with their content
 * runs. The runtime hooks are replaced per test to play the surrounding program. Expectations read
 * the recorded turns of the first backend, the session, and the published events.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { FileResourceRef } from '../../../common/knowledge/file-resources'
import type { SendMessageOptions, StoredAttachment } from '../../../common/sessions/session-types'
import { defaultSessionRuntimeHooks, type SessionRuntimeHooks, setSessionRuntimeHooks } from '../session-runtime-hooks'
import { openTurns, type TurnsOfTest } from '../testing/open-turns'
import { ScriptedBackend } from '../testing/scripted-backend'

let turns: TurnsOfTest
let backend: ScriptedBackend
beforeEach(() => {
  backend = new ScriptedBackend()
  // The second backend stands ready for a turn that has to replace its agent; the variable keeps
  // pointing to the first, so a test can see it disposed.
  turns = openTurns(backend, new ScriptedBackend())
})
// Environment and hooks are shared by the whole module, so what one test sets would otherwise
// reach the next.
afterEach(() => {
  vi.unstubAllEnvs()
  setSessionRuntimeHooks(defaultSessionRuntimeHooks)
  turns.close()
})

/**
 * Options come before attachments here, the other way round from sendMessage, because most calls
 * have no files.
 */
const send = (message: string, options?: SendMessageOptions, attachments?: StoredAttachment[]) =>
  turns.services.turnRunner.sendMessage(turns.session.id, message, attachments, options)

describe('the text for the model', () => {
  // Takes the first eight characters after each opening tag in the latest message, enough to tell
  // the reminders apart and to check their order.
  const reminders = () => backend.turns.at(-1)?.message.match(/(?<=<system-reminder>)[^<]{8}/g) ?? []

  it('carries the reminders that apply, in their order', async () => {
    vi.stubEnv('DASHSCOPE_WEB_SEARCH_MCP_URL', 'https://search.test/mcp')
    setSessionRuntimeHooks({ getConnectorContext: () => 'Connectors: none' })
    const stale = { appToolsetStale: true, appToolsetStaleAt: '2026-03-05T00:00:00.000Z' }
    turns.services.persistence.setHeader(turns.session, stale)
    // Set after the stale toolset, yet its reminder is expected first: the order is that of the
    // text, not of the events.
    turns.services.turnState.setInterrupted(turns.session, true)
    await send('Hello', { selectedOfficialToolSlugs: ['image_generation', 'unknown'], localKnowledgeFirst: true })
    expect(reminders()).toEqual(['The prev', '当前会话的工作空', '本轮用户已从输入', '官方 web_s'])
    // The knowledge reminder travels in the options, which is why four reminders stand in the text
    // and not five.
    expect(backend.turns[0]?.options.toolReminders?.knowledge_query).toContain('本轮已开启本地知识')
    // Pins both ends: the user's words open the text and the connectors close it, after the last
    // reminder.
    expect(backend.turns[0]?.message).toMatch(/^Hello\n\n<system-reminder>[\s\S]*\n\nConnectors: none$/)
    expect(backend.turns[0]?.options.selectedOfficialToolSlugs).toEqual(['image_generation'])
  })

  it('is silent about official tools that are not installed', async () => {
    await send('Search it', { selectedOfficialToolSlugs: ['unknown'] })
    expect(reminders()).toEqual([])
  })

  it('is a command alone, and the next message brings what has waited', async () => {
    setSessionRuntimeHooks({ getConnectorContext: () => 'Connectors: none' })
    turns.services.turnState.setInterrupted(turns.session, true)
    // The skill mention in front does not hide the command, and it is cut from what the agent
    // gets. The interruption set above is not used up by this turn.
    await send('[skill:pdf] /compact keep the prices', { localKnowledgeFirst: true })
    expect([backend.turns[0]?.message, backend.turns[0]?.options.toolReminders]).toEqual([
      '/compact keep the prices',
      undefined,
    ])
    // A command named in the middle of a sentence is ordinary text, so this message brings the
    // reminder that waited.
    await send('Do you know /compact?')
    expect(reminders()).toEqual(['The prev'])
  })

  it('is left as it is for messages of the program', async () => {
    await send('Report of the run', { internal: true, localKnowledgeFirst: true })
    // The local knowledge option has no effect on the text, and the answer is all that counts as
    // said.
    expect([backend.turns[0]?.message, turns.said()]).toEqual(['Report of the run', [['assistant', 'OK']]])
  })
})

describe('the policy of a turn', () => {
  const policy = (prepareTurnRuntimePolicy: SessionRuntimeHooks['prepareTurnRuntimePolicy']) =>
    setSessionRuntimeHooks({ prepareTurnRuntimePolicy })

  it('changes the prompt of the agent that is there, and gives the sources to a new one for other skills', async () => {
    // This turn creates the agent, so that the policies below meet one that already exists.
    await send('One')
    policy(() => ({ systemPromptAppend: ' Be brief. ' }))
    await send('Two')
    expect(backend.told).toEqual([{ operation: 'updateSystemPromptAppend', value: 'Be brief.' }])
    expect(backend.isDisposed).toBe(false)
    // Kept for a comparison by identity: the new agent has to work with the same pool, not an
    // equal one.
    const { mcpPool } = turns.session
    // Spaces, a duplicate and an empty entry come down to one slug. The policy says nothing of the
    // prompt, so "Be brief." from the turn before has to survive.
    policy(() => ({ allowedSkillSlugs: ['pdf', ' pdf', ''] }))
    await send('Three')
    expect(backend.isDisposed).toBe(true)
    expect(turns.session.mcpPool).toBe(mcpPool)
    expect(turns.session).toMatchObject({ systemPromptAppend: 'Be brief.', allowedSkillSlugs: ['pdf'] })
  })

  it('fails the turn of a partner when nobody can tell it, and takes the skills of any other session', async () => {
    policy(() => Promise.reject(new Error('no runtime')))
    await expect(send('One')).rejects.toThrow('no runtime')
    // With this header the session no longer counts as one owned by the runtime, so the same
    // failing hook empties its skills and lets the turn go on. The count of one below shows that
    // the first message never reached the backend.
    const other = { systemPromptPreset: 'default', allowedSkillSlugs: ['pdf'] }
    turns.services.persistence.setHeader(turns.session, other)
    await send('Two')
    expect([backend.turns.length, turns.session.allowedSkillSlugs]).toEqual([1, []])
  })
})

describe('the files of a turn', () => {
  const reference = (id: string): FileResourceRef => ({
    schemaVersion: 1,
    id,
    uri: `file-resource://${id}`,
    revision: '1',
    originKind: 'session_upload',
    displayName: id,
    mediaKind: 'text',
    mimeType: 'text/csv',
    sizeBytes: 1,
    state: 'ready',
    capabilities: ['query'],
  })
  // Describes an upload without writing it, so a test can name a file that does not exist.
  const upload = (id: string): StoredAttachment => {
    const storedPath = join(turns.folder, id)
    return { id, type: 'text', name: id, mimeType: 'text/csv', size: 1, storedPath }
  }
  const hooks = {
    resolveTurnFileResources: vi.fn<SessionRuntimeHooks['resolveTurnFileResources']>(({ storedAttachments }) =>
      storedAttachments.map(({ id }) => reference(id)),
    ),
    queryFileResourceNativeText: vi.fn(),
    beginPersistentContentTurn: vi.fn(() => ({ rootExecutionRunId: 'root_1' })),
    finishPersistentContentTurn: vi.fn(),
  }
  // Runs after the outer setup, which opens the folder's session. Calls recorded in an earlier
  // test would satisfy the expectations on the hooks, so they are cleared first; "a" is the one
  // file that really exists.
  beforeEach(() => {
    vi.clearAllMocks()
    setSessionRuntimeHooks(hooks)
    mkdirSync(turns.folder, { recursive: true })
    writeFileSync(join(turns.folder, 'a'), '1')
  })
  const lastOptions = () => backend.turns.at(-1)?.options

  it('stay with the conversation, as long as they are there', async () => {
    await send('Look', {}, [upload('a'), upload('gone')])
    // Sent without attachments: "a" comes from the message before, and "gone" drops out because
    // nothing lies at its path.
    await send('And now?')
    expect(lastOptions()?.fileResources?.map(({ id }) => id)).toEqual(['a'])
  })

  it('answer a question without a copy, unless they take no question', async () => {
    await send('有哪些列？', {}, [upload('a')])
    expect(lastOptions()).toMatchObject({ fileResourceOperation: 'query', fileResources: [{ id: 'a' }] })
    // Fails the query once. The second question then loses the query operation but still carries
    // the file.
    hooks.queryFileResourceNativeText.mockRejectedValueOnce(new Error('schema_sample only'))
    await send('有哪些列？')
    expect(lastOptions()).toMatchObject({ fileResourceOperation: undefined, fileResources: [{ id: 'a' }] })
  })

  it('that the user wants made belong to a run, which ends with the turn', async () => {
    await send('生成一份报告')
    // The run id comes from the mocked start hook, so finding it in the finish call shows that
    // both belong to the same run.
    const run = { rootExecutionRunId: 'root_1', sessionId: turns.session.id }
    expect(hooks.beginPersistentContentTurn).toHaveBeenCalledWith(expect.objectContaining({ intent: 'new-output' }))
    expect(hooks.finishPersistentContentTurn).toHaveBeenCalledWith(
      expect.objectContaining({ ...run, outcome: 'complete' }),
    )
    expect(turns.session.currentContentExecutionRunId).toBeUndefined()
  })

  it('fail the turn when one of them can not be used', async () => {
    // No reference comes back for the one attachment. The turn has to stop before the agent is
    // asked, and still close with a complete event so that the session is free.
    hooks.resolveTurnFileResources.mockReturnValueOnce([])
    await send('Look', {}, [upload('a')])
    const error = '有的文件无法读取。请重新添加文件，然后再发一次。'
    expect(turns.events).toContainEqual(expect.objectContaining({ type: 'error', error }))
    expect([backend.turns, turns.eventTypes().at(-1)]).toEqual([[], 'complete'])
    // It still stands there when the conversation is opened again.
    expect(turns.session.messages.at(-1)).toMatchObject({ role: 'error', content: error })
  })
})
