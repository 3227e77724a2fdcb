/*
 * Runs whole queries against a scripted model endpoint and checks two sides of them: the messages
 * that come back to the caller, and the requests that reached the endpoint. The arguments of
 * `startTestProgram` are the endpoint's answers in the order of its requests, so a request more or
 * less shifts all that follow. A conversation passes from one query to the next by its id alone,
 * through the JSON lines under `sessions`, which some tests also read or damage.
 */
import { appendFileSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, describe, expect, it } from 'vitest'
import { AbortError, createToolServer, tool } from '../agent-sdk'
import type { SdkMessage } from '../agent-sdk/types'
import { startTestProgram, type TestProgram } from './testing/test-program'

let program: TestProgram
afterEach(() => program.close())

/**
 * Counts requests from one, so `said(2)` reads `requests[1]`. Blocks of one message are joined by
 * ` | `, and a block without text shows its type instead.
 */
const said = (number: number) =>
  program.model.requests[number - 1]?.body.messages.map(({ role, content }) => {
    const texts =
      typeof content === 'string' ? [content] : content.map(block => ('text' in block ? block.text : block.type))
    return `${role}: ${texts.join(' | ')}`
  })

const responseId = (messages: SdkMessage[]) => messages.flatMap(m => (m.type === 'assistant' ? [m.message.id] : []))[0]

describe('a stored conversation', () => {
  it('goes on under its id, and forks up to a response', async () => {
    program = await startTestProgram('Hello Ada.', 'Ada.', 'Grace.', 'Whole.')
    const first = await program.ask('I am Ada.')
    const id = first.result.session_id
    // Another working folder makes no difference, as the file's path comes from the configuration
    // folder and the id.
    const second = await program.ask('Who am I?', { resume: id, cwd: '/' })
    expect(second.result.session_id).toBe(id)
    expect(said(2)).toEqual(['user: I am Ada.', 'assistant: Hello Ada.', 'user: Who am I?'])

    const fork = { resume: id, forkSession: true }
    // The branch ends with the first response, so "Who am I?" and its answer must be missing from
    // request 3.
    const third = await program.ask('I am Grace.', { ...fork, resumeSessionAt: responseId(first.messages) })
    expect(third.result.session_id).not.toBe(id)
    expect(said(3)).toEqual(['user: I am Ada.', 'assistant: Hello Ada.', 'user: I am Grace.'])

    // No entry has this id, so the fork copies everything and reports the branch point as not
    // found. The model isn't asked: "Whole." is still there for the next query, which is therefore
    // request 4.
    const lost = await program.ask('I am lost.', { ...fork, resumeSessionAt: 'msg_gone' })
    const child = lost.result.session_id
    expect(lost.messages).toMatchObject([
      { subtype: 'init', session_id: child },
      { type: 'result', is_error: true, failure: { code: 'branch_point_lost' } },
    ])
    await program.ask('All of it?', { resume: child })
    expect(said(4)).toEqual([...(said(2) ?? []), 'assistant: Ada.', 'user: All of it?'])
  })

  it('is not adopted when it does not exist', async () => {
    program = await startTestProgram()
    // The first id is well formed but has no file. The second fails the pattern in `openSession`,
    // before a path is made of it.
    for (const resume of ['6f9619ff-8b86-d011-b42d-00c04fc964ff', '../../etc/passwd']) {
      const { messages } = await program.ask('Go on.', { resume })
      expect(messages).toMatchObject([{ type: 'result', session_id: '', failure: { code: 'conversation_lost' } }])
    }
  })

  it('is fit for the next request after the program was killed within a tool call', async () => {
    // Both answers use the id `call_0` on purpose; the last check depends on the repetition.
    program = await startTestProgram({ tools: [{ id: 'call_0', name: 'mcp__slow__wait', input: {} }] }, 'Fine.', {
      tools: [{ id: 'call_0', name: 'mcp__slow__wait', input: {} }],
    })
    const abortController = new AbortController()
    // Stops the query from within the call and never settles, so the stored call is left without a
    // result.
    const wait = tool('wait', 'Waits', {}, () => {
      abortController.abort('user_stop')
      return new Promise<never>(() => {})
    })
    const options = {
      allowedTools: ['mcp__slow__wait'],
      mcpServers: { slow: createToolServer({ name: 'slow', tools: [wait] }) },
      abortController,
    }
    await expect(program.ask('Wait.', options)).rejects.toThrow(AbortError)

    const [file = ''] = readdirSync(join(program.folder, 'sessions'))
    // Half a line, as a kill during writing leaves it. Loading drops it, and the next append has
    // to begin with a line break, or its first entry would be lost with the fragment.
    appendFileSync(join(program.folder, 'sessions', file), '{"type":"user","content":[{"type":"te')
    const resume = file.replace('.jsonl', '')
    await program.ask('Stop that.', { resume })
    // Skips the question and the response with the call. The third message has to answer that call
    // before it brings the new text.
    const [, , last] = program.model.requests[1]?.body.messages ?? []
    expect(last?.content).toMatchObject([
      { type: 'tool_result', tool_use_id: 'call_0', is_error: true },
      { type: 'text', text: 'Stop that.' },
    ])

    // This endpoint counts its calls anew in every response.
    const { messages } = await program.ask('Again.', { resume, maxTurns: 1 })
    const repeated = messages.find(message => message.type === 'assistant')
    // Loading the file made `call_0` a known id, so `acceptId` replaces the repeated one by the
    // prefix and a UUID without its hyphens, which leaves 32 characters.
    expect(repeated?.message.content[0]).toMatchObject({
      type: 'tool_use',
      id: expect.stringMatching(/^toolu_\w{32}$/),
    })
  })

  it('keeps what the user has read of an answer that was stopped', async () => {
    // The promise never resolves, so the stream hangs after "One, two," and " three." is never
    // sent.
    program = await startTestProgram({ text: ['One, two,', new Promise(() => {}), ' three.'] }, 'Four.')
    const abortController = new AbortController()
    const counting = program.start('Count.', { includePartialMessages: true, abortController })
    let resume = ''
    await expect(async () => {
      for await (const message of counting) {
        // Taken from the messages as they come, since a stopped query ends with an error and not
        // with a result.
        resume = message.session_id
        const isPiece = message.type === 'stream_event' && message.event.type === 'content_block_delta'
        if (isPiece) abortController.abort('user_stop')
      }
    }).rejects.toThrow(AbortError)
    // Polls, because the rejection alone doesn't show that the piece is in the file yet.
    await expect.poll(() => readFileSync(join(program.folder, 'sessions', `${resume}.jsonl`), 'utf8')).toContain('One')
    await program.ask('Go on.', { resume })
    expect(said(2)).toEqual(['user: Count.', 'assistant: One, two,', 'user: Go on.'])
  })

  it('loses a message that the endpoint refuses, and writes nothing when nothing is to be kept', async () => {
    program = await startTestProgram(
      'Hi.',
      { status: 400, error: 'Input may contain inappropriate content.' },
      'Better.',
      'Title',
    )
    const { result } = await program.ask('Hello.')
    const resume = result.session_id
    // Gets the 400. The message must be gone from request 3, while the exchange before it stays.
    await program.ask('x'.repeat(100), { resume })
    await program.ask('Shorter.', { resume })
    expect(said(3)).toEqual(['user: Hello.', 'assistant: Hi.', 'user: Shorter.'])

    const before = readdirSync(join(program.folder, 'sessions'))
    await program.ask('Title?', { persistSession: false })
    expect(readdirSync(join(program.folder, 'sessions'))).toEqual(before)
  })
})

describe('compaction', () => {
  it('replaces the conversation by a summary when the user wants it or the window is nearly full', async () => {
    // Requests 2 and 4 ask for summaries; the other three answer the user.
    program = await startTestProgram(
      'Hello Ada.',
      'SUMMARY ONE',
      { text: 'Ada.', usage: { input_tokens: 100, cache_read_input_tokens: 190_000 } },
      'SUMMARY TWO',
      'Still Ada.',
    )
    const { result } = await program.ask('I am Ada.')
    const resume = result.session_id
    const compacted = await program.ask('/compact keep the names', { resume })
    expect(compacted.messages.slice(1)).toMatchObject([
      { subtype: 'status', status: 'compacting', session_id: resume },
      { subtype: 'compact_boundary' },
      { type: 'result', subtype: 'success', is_error: false, result: '' },
    ])
    expect(program.model.requests[1]?.toolNames).toEqual([])
    // The summary request carries the conversation as text, followed by the user's wish from
    // behind `/compact`.
    expect(program.model.requests[1]?.lastText).toMatch(/I am Ada\..*keep the names/s)

    await program.ask('Who am I?', { resume })
    expect(said(3)).toEqual([expect.stringMatching(/^user: .*SUMMARY ONE \| Who am I\?$/s)])
    // The answer before was stored with at least 100 + 190,000 = 190,100 tokens, so this query
    // compacts first (request 4) and only then asks (request 5).
    const full = await program.ask('Sure?', { resume })
    expect(full.messages).toContainEqual(expect.objectContaining({ subtype: 'compact_boundary' }))
    expect(said(5)).toEqual([expect.stringMatching(/^user: .*SUMMARY TWO \| Sure\?$/s)])
    // Summaries are added behind the old entries, so the first message is still in the file.
    expect(readFileSync(join(program.folder, 'sessions', `${resume}.jsonl`), 'utf8')).toContain('I am Ada.')
  })

  it('makes room when the endpoint finds the conversation too long', async () => {
    const tooLong = { status: 400, error: "This model's maximum context length is 65536 tokens." }
    // "Who am I?" takes the refusal, the summary and the repeated request; "Sure?" takes two
    // refusals, the second for its summary.
    program = await startTestProgram('Hello Ada.', tooLong, 'SUMMARY', 'Ada.', tooLong, tooLong)
    const { result } = await program.ask('I am Ada.')
    const resume = result.session_id
    expect((await program.ask('Who am I?', { resume })).result).toMatchObject({ is_error: false, result: 'Ada.' })
    expect(said(4)).toEqual([expect.stringMatching(/^user: .*SUMMARY \| Who am I\?$/s)])
    // Without a summary the refusal counts.
    expect((await program.ask('Sure?', { resume })).result).toMatchObject({ is_error: true })
  })
})
