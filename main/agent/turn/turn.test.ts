/*
 * Runs a real agent program against a scripted model and checks what a turn does from outside:
 * events, files, processes and requests. Replies are used up in order, and a tool call costs two
 * of them, one that makes the call and one that answers its result. Many expectations therefore
 * pick a request by its index. Callbacks such as `onPermissionRequest` are set on the agent before
 * the turn that needs them, and each test's bed is closed after it.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { NOTICES } from '../../../common/sessions/notices'
import type { LoadedSource } from '../../../common/sources/source-types'
import { AbortReason, type SourcePool } from '../backend/backend-types'
import type { AgentBed } from '../testing/agent-bed'

vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})
/**
 * Imported dynamically, so that these modules load after the variable above is set.
 */
const { answerIn, ofType, openAgentBed, readTurn, SECRET_KEY } = await import('../testing/agent-bed')

let bed: AgentBed
afterEach(() => bed.close())

/**
 * A reply of the model that consists of one Bash call.
 */
const bash = (command: string) => ({ tools: [{ name: 'Bash', input: { command, description: 'Test' } }] })

it('streams one answer, and an agent of a later start knows the conversation', async () => {
  bed = await openAgentBed('It is blue.', 'You asked about the sky.')
  const onSdkSessionIdUpdate = vi.fn<(id: string) => void>()
  const agent = await bed.createAgent('s1', { onSdkSessionIdUpdate })
  const events = await readTurn(agent.chat('What colour is the sky?'))
  expect(ofType(events, 'text_delta').map(({ text }) => text)).toEqual(['It', ' is', ' blue.'])
  expect(answerIn(events)).toBe('It is blue.')
  expect(events.at(-1)).toMatchObject({ type: 'complete', usage: { inputTokens: 10, outputTokens: 5 } })
  agent.dispose()

  // The last id that the agent reported is all that the later agent is given of the conversation.
  // The text itself has to come from what the first one left in the bed.
  const sdkSessionId = onSdkSessionIdUpdate.mock.lastCall?.[0]
  const later = await bed.createAgent('s1', { session: { id: 's1', sdkSessionId } })
  expect(answerIn(await readTurn(later.chat('What did I ask?')))).toBe('You asked about the sky.')
  expect(JSON.stringify(bed.model.requests[1]?.body.messages)).toContain('What colour is the sky?')
})

it('refuses a call that the checks refuse, and tells the model why', async () => {
  // The script looks at the offered tools first. If safe mode hid Write, no call would be made and
  // the expectations below would fail, so this proves that the call itself is refused.
  bed = await openAgentBed(request => {
    const file_path = join(bed.workspace.rootPath, 'a.txt')
    return request.toolNames.includes('Write') ? { tools: [{ name: 'Write', input: { file_path, content: 'x' } }] } : ''
  }, 'I may not.')
  const agent = await bed.createAgent('s1')
  agent.setPermissionMode('safe')
  const events = await readTurn(agent.chat('Write a file'))
  expect(existsSync(join(bed.workspace.rootPath, 'a.txt'))).toBe(false)
  expect(bed.model.requests[1]?.lastText).toMatch(/^\[ERROR\] .*Explore/)
  expect(ofType(events, 'tool_result')).toMatchObject([{ isError: true }])
  expect(answerIn(events)).toBe('I may not.')
})

it('waits for the user, and asks no more for what is always allowed', async () => {
  const command = 'mkdir made'
  // Three turns with two requests each: even indexes carry the user's messages, odd ones the
  // results of the command. Hence 1 is the refusal and 5 the third run.
  bed = await openAgentBed(bash(command), 'No.', bash(command), 'Made.', bash(command), 'Again.')
  const agent = await bed.createAgent('s1')
  agent.setPermissionMode('ask')
  const answers = [
    { allowed: false, always: false },
    { allowed: true, always: true },
  ]
  const asked = vi.fn()
  agent.onPermissionRequest = request => {
    asked(request)
    // A third question would find no answer left and be refused, so the last turn can't pass by
    // accident.
    const { allowed, always } = answers.shift() ?? { allowed: false, always: false }
    agent.respondToPermission(request.requestId, allowed, always)
  }
  const made = join(bed.workspace.rootPath, 'made')
  await readTurn(agent.chat('Make a folder'))
  expect(existsSync(made)).toBe(false)
  expect(bed.model.requests[1]?.lastText).toBe('User denied permission')
  await readTurn(agent.chat('Please'))
  expect(existsSync(made)).toBe(true)
  await readTurn(agent.chat('Once more'))
  expect(asked).toHaveBeenCalledTimes(2)
  expect(asked.mock.lastCall?.[0]).toMatchObject({ type: 'bash', command, toolName: 'Bash' })
  // `mkdir` fails because the folder is there already. That complaint shows that the command did
  // run, although nobody was asked.
  expect(bed.model.requests[5]?.lastText).toContain('exists')
})

it('opens its sandbox for what an allowed command changes elsewhere', async () => {
  const elsewhere = mkdtempSync(join(tmpdir(), 'korvane-elsewhere-'))
  // Elsewhere below the folder for temporary files, commands have files of their own.
  vi.stubEnv('HOME', elsewhere)
  // Runs after a failed test too, so the changed `HOME` doesn't leak into the tests that follow.
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(elsewhere, { recursive: true })
  })
  const file = join(elsewhere, 'notes.txt')
  bed = await openAgentBed(bash(`echo new > ${file}`), 'Changed.')
  const agent = await bed.createAgent('s1')
  agent.setPermissionMode('ask')
  agent.onPermissionRequest = ({ requestId }) => agent.respondToPermission(requestId, true)
  await readTurn(agent.chat('Change it'))
  // The test reads the file from outside the sandbox, so the change must have reached the real
  // disk.
  expect(readFileSync(file, 'utf8')).toBe('new\n')
})

it('gives messages to the model with its next tool call, or gives them back', async () => {
  // The scripts below are written before there is an agent. They call this variable, which gets
  // its real function once the agent exists.
  let steer = (_text: string) => {}
  bed = await openAgentBed(
    () => {
      steer('Hurry')
      steer('up')
      return bash('true')
    },
    'Done.',
    () => {
      steer('Too late')
      return 'Done again.'
    },
  )
  const agent = await bed.createAgent('s1')
  // No turn is running yet, so there is nothing to redirect and the caller has to send the text as
  // a usual message.
  expect(agent.redirect('Nobody works')).toBe(false)
  steer = text => expect(agent.redirect(text)).toBe(true)
  const delivered = await readTurn(agent.chat('Work'))
  // Two messages that wait for the same tool call arrive together, in order, with an empty line
  // between them.
  expect(bed.model.requests[1]?.lastText).toMatch(/address their message instead:\n\nHurry\n\nup$/)
  expect(ofType(delivered, 'steer_undelivered')).toEqual([])
  // Here the reply is plain text, so no tool call comes that could carry the message. It has to be
  // returned before `complete`, as readers stop there.
  const undelivered = await readTurn(agent.chat('Work'))
  expect(undelivered.slice(-2)).toMatchObject([
    { type: 'steer_undelivered', message: 'Too late' },
    { type: 'complete' },
  ])
  expect(agent.redirect('Over')).toBe(false)
})

it('tells the model a message once, although it comes again because its delivery was not heard of', async () => {
  let steer = () => {}
  const steering = () => {
    steer()
    return bash('true')
  }
  bed = await openAgentBed(steering, 'Done.', 'Again.', 'And again.')
  const agent = await bed.createAgent('s1')
  // The second wish first arrives during a turn, under the id that its repetition below uses as
  // `clientTurnId`. The shared id is what lets the repetition be recognised.
  steer = () => agent.redirect('Second wish', 'second')
  const onDelivered = vi.fn()
  await readTurn(agent.chat('First wish', { clientTurnId: 'first', onDelivered }))
  await readTurn(agent.chat('First wish', { clientTurnId: 'first', onDelivered }))
  await readTurn(agent.chat('Second wish', { clientTurnId: 'second', onDelivered }))
  // The fourth request is the last and holds the whole history. Each wish appears in it once,
  // although both were sent twice.
  const history = JSON.stringify(bed.model.requests[3]?.body.messages)
  expect(history.match(/(First|Second) wish/g)).toEqual(['First wish', 'Second wish'])
  // Delivery is reported for repetitions as well, otherwise the sender would go on repeating.
  // Flattening two levels puts ids in one row, whether they came singly or in lists.
  expect(onDelivered.mock.calls.flat(2)).toEqual(['first', 'second', 'first', 'second'])
  expect(bed.model.refusals).toEqual([])
})

it('keeps messages for the main conversation while a subagent works', async () => {
  let steer = () => {}
  bed = await openAgentBed(
    { tools: [{ name: 'Task', input: { description: 'Look', prompt: 'Look around' } }] },
    () => {
      steer()
      return bash('true')
    },
    'All is well.',
    bash('true'),
    'Done.',
  )
  const agent = await bed.createAgent('s1')
  steer = () => expect(agent.redirect('Hurry')).toBe(true)
  await readTurn(agent.chat('Work'))
  const texts = bed.model.requests.map(({ lastText }) => lastText.includes('Hurry'))
  // The requests are the main conversation, two of the subagent, then two of the main conversation
  // again. The message came during the second, passed by the subagent's Bash call, and went out
  // only with the main conversation's own next tool call, whose result is in the fifth.
  expect(texts).toEqual([false, false, false, false, true])
})

it('stops with everything that runs, and works in the next turn', async () => {
  // Other tests sleep too, and in its sandbox a command doesn't know its real id.
  const command = `sleep 600.${process.pid}`
  bed = await openAgentBed(bash(command), 'Here I am.')
  const agent = await bed.createAgent('s1')
  const reading = readTurn(agent.chat('Sleep'))
  // Compares whole command lines, so a shell that merely has the command among its arguments
  // doesn't count. The buffer of 2 ** 26 bytes, 64 MiB, leaves room for a long process list.
  const isSleeping = () =>
    String(spawnSync('ps', ['-eo', 'args='], { maxBuffer: 2 ** 26 }).stdout)
      .split('\n')
      .includes(command)
  // Stopping earlier would prove nothing, as the command might not have started.
  await expect.poll(isSleeping).toBe(true)

  const stoppedAt = performance.now()
  agent.forceAbort()
  expect((await reading).slice(-2)).toEqual([{ type: 'status', message: NOTICES.interrupted }, { type: 'complete' }])
  await expect.poll(isSleeping).toBe(false)
  // The time covers the end of the process too, not just that of the events. Left alone, the
  // command would sleep for 600 seconds.
  expect(performance.now() - stoppedAt).toBeLessThan(2_000)
  expect(answerIn(await readTurn(agent.chat('Are you there?')))).toBe('Here I am.')
})

it('ends by itself when the user has to act', async () => {
  bed = await openAgentBed(({ lastText }) => {
    // The folder for plans is known only from the prompt, so the script takes it from there and
    // writes the plan before it names the file in its call.
    const planPath = join(/plansFolderPath: (.+)/.exec(lastText)?.[1] ?? '', 'plan.md')
    writeFileSync(planPath, '# Plan')
    return { text: 'Here is my plan.', tools: [{ name: 'mcp__session__SubmitPlan', input: { planPath } }] }
  })
  const agent = await bed.createAgent('s1')
  const submitted = vi.fn()
  agent.onPlanSubmitted = async planPath => {
    submitted(planPath)
    // The model must not go on meanwhile.
    await pause(50)
    agent.interruptForHandoff(AbortReason.PlanSubmitted)
  }
  const events = await readTurn(agent.chat('Make a plan'))
  expect(submitted).toHaveBeenCalledWith(expect.stringMatching(/plan\.md$/))
  expect(ofType(events, 'tool_result')).toMatchObject([{ isError: false }])
  expect(events.at(-1)).toMatchObject({ type: 'complete' })
  // A tool result normally leads to a second request. That there is just one shows that the turn
  // ended at the handoff, even with the pause before it.
  expect(bed.model.requests).toHaveLength(1)
})

it('asks beside the conversation without tools, and answers with JSON for a schema', async () => {
  // Three side questions use these in turn: JSON for the schema, text for the title, and an error
  // that has to reach the caller as a rejection.
  bed = await openAgentBed({ json: { city: 'Rome' } }, 'A title', { status: 401, error: 'No such key' })
  const agent = await bed.createAgent('s1')
  const outputSchema = { type: 'object', properties: { city: { type: 'string' } }, required: ['city'] }
  const { text } = await agent.queryLlm({ prompt: 'Where?', outputSchema, temperature: 0, maxTokens: 50 })
  expect(JSON.parse(text)).toEqual({ city: 'Rome' })
  expect(await agent.generateTitle('Hello')).toBe('A title')
  await expect(agent.queryLlm({ prompt: 'Who?' })).rejects.toThrow('No such key')

  const [withSchema, title] = bed.model.requests
  expect(withSchema?.body).toMatchObject({ temperature: 0, max_tokens: 50 })
  // JSON is obtained through a tool call: the only tool on offer is the one that the model is
  // forced to use.
  expect(withSchema?.toolNames).toEqual([withSchema?.forcedTool])
  expect(title?.toolNames).toEqual([])
  // Questions beside the conversation must not start one, so there is still no id.
  expect(agent.getSessionId()).toBeNull()
})

it('keeps the key of the provider out of every file but the conversation', async () => {
  // Prints the key once on purpose and then the whole environment of the command.
  const output = `echo ${SECRET_KEY}; env`
  bed = await openAgentBed(bash(output), { status: 400, error: `Bad key ${SECRET_KEY}` })
  const agent = await bed.createAgent('s1')
  const events = await readTurn(agent.chat('Print'))
  const printed = ofType(events, 'tool_result')[0]?.result ?? ''
  // Two pieces mean exactly one occurrence, the one from `echo`. If the command's environment held
  // the key as well, there would be three.
  expect(printed.split(SECRET_KEY)).toHaveLength(2)
  // The recursive listing contains folders too, which can't be read as files. The conversation is
  // left out because the printed key belongs to it.
  const files = readdirSync(bed.folder, { recursive: true, encoding: 'utf8' }).filter(
    name => !name.startsWith(join('claude', 'sessions')) && statSync(join(bed.folder, name)).isFile(),
  )
  expect(ofType(events, 'typed_error')).toMatchObject([{ error: { originalError: 'Bad key [REDACTED]' } }])
  // Searches bytes rather than decoded text, so files that aren't text are covered too.
  expect(files.filter(name => readFileSync(join(bed.folder, name)).includes(SECRET_KEY))).toEqual([])
})

it('uses the sources of the session, and enables another one that the model asks for', async () => {
  const call = (tool: string) => ({ tools: [{ name: `mcp__${tool}`, input: { name: 'Ann' } }] })
  bed = await openAgentBed(call('crm__find'), call('wiki__find'), 'Please send it again.')
  const callTool = vi.fn(async () => ({ content: 'Ann, sales', isError: false }))
  // A pool in which only `crm` is connected, so the call to `wiki` can't be served and has to lead
  // to an activation.
  const mcpPool: SourcePool = {
    callTool,
    sync: async () => [],
    disconnectAll: async () => {},
    getConnectedSlugs: () => ['crm'],
    isConnected: slug => slug === 'crm',
    getTools: () => [{ name: 'find' }],
    getConnectionFailure: () => undefined,
  }
  const agent = await bed.createAgent('s1', { mcpPool })
  const source = (slug: string): LoadedSource => ({
    config: { id: slug, slug, name: slug, type: 'mcp', enabled: true, provider: slug },
    guide: null,
    folderPath: `/${slug}`,
    workspaceRootPath: bed.workspace.rootPath,
    workspaceId: 'w',
  })
  agent.setAllSources([source('crm'), source('wiki')])
  // Both sources are known to the agent, but only `crm` is active in the session.
  await agent.setSourceServers({}, {}, ['crm'])
  const activate = vi.fn(async () => 'activated' as const)
  agent.onSourceActivationRequest = activate

  const events = await readTurn(agent.chat('Find Ann'))
  expect(callTool).toHaveBeenCalledWith('mcp__crm__find', { name: 'Ann' }, expect.any(AbortSignal))
  expect(bed.model.requests[1]?.lastText).toBe('Ann, sales')
  expect(activate.mock.calls).toEqual([['wiki']])
  // The call isn't repeated on its own after the activation. The model is told to stop, and its
  // last reply asks the user to send the message again.
  expect(bed.model.requests[2]?.lastText).toMatch(/^STOP. Source "wiki" has been activated successfully/)
  expect(answerIn(events)).toBe('Please send it again.')
})

it('gives the model the instructions of a skill, which it need not read again', async () => {
  bed = await openAgentBed(
    { tools: [{ name: 'Skill', input: { skill: 'korvane-runtime:pdf' } }] },
    bash('echo ready'),
    'Done.',
  )
  const skills = join(bed.folder, 'skills')
  mkdirSync(join(skills, 'pdf'), { recursive: true })
  writeFileSync(join(skills, 'pdf/SKILL.md'), '---\nname: PDF\ndescription: Works on PDFs\n---\nUse the blue tool.')
  const agent = await bed.createAgent('s1', { envOverrides: { KORVANE_BUILTIN_SKILLS_DIR: skills } })
  await readTurn(agent.chat('[skill:pdf] Read it'))
  expect(bed.model.requests[1]?.lastText).toContain('Use the blue tool.')
  // The Bash call follows the skill without any reading of `SKILL.md` in between. Its output shows
  // that it was let through, so loading the skill counts as having read the instructions.
  expect(bed.model.requests[2]?.lastText).toContain('ready')
})
