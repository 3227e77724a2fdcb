/*
 * Runs whole turns against a scripted model and checks both sides: the messages that the
 * application receives and the requests that reach the model. The scripted replies are used up in
 * the order of the requests, across several questions and subagents too, so each test lists them
 * in the order in which it expects to be asked.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { z } from 'zod'
import { createToolServer, tool } from '../agent-sdk'
import type { HookAnswer, HookInput, SdkMessage } from '../agent-sdk/types'
import { startTestProgram, type TestProgram } from './testing/test-program'

/**
 * Each test has to assign this, as it is closed after every one of them.
 */
let program: TestProgram
afterEach(() => program.close())

/** What the application tells messages apart by. */
const kindOf = (message: SdkMessage): string => {
  if (message.type === 'stream_event') return message.event.type
  return message.type === 'system' ? message.subtype : message.type
}

/**
 * The text from `add` is meant for model and application, the structured length for the
 * application alone. That lets a test see whether the two are kept apart.
 */
const notes = (add: (text: string) => Promise<string> | string) =>
  createToolServer({
    name: 'notes',
    tools: [
      tool('add', 'Adds a note', { text: z.string() }, async ({ text }) => ({
        content: [{ type: 'text', text: await add(text) }],
        structuredContent: { length: text.length },
      })),
    ],
  })

describe('a turn', () => {
  it('streams a response, tells it whole before its stop reason, and goes on with the results of its tools', async () => {
    program = await startTestProgram(
      { text: 'Let me note it.', tools: [{ name: 'mcp__notes__add', input: { text: 'milk' } }] },
      'Noted.',
    )
    const { messages, result } = await program.ask('Note milk.', {
      includePartialMessages: true,
      systemPrompt: { type: 'preset', preset: 'claude_code', append: 'Be kind.' },
      mcpServers: { notes: notes(text => `added ${text}`) },
      canUseTool: async (_, updatedInput) => ({ behavior: 'allow', updatedInput }),
    })
    // The deltas are left out, since the number of pieces a text comes in does not matter here.
    const kinds = messages.map(kindOf).filter(kind => kind !== 'content_block_delta')
    // The first response has two blocks, the text and the call, and the second has one. In both,
    // the whole `assistant` message comes before `message_delta`, which carries the stop reason.
    expect(kinds).toEqual([
      'init',
      ...['message_start', 'content_block_start', 'content_block_stop', 'content_block_start', 'content_block_stop'],
      ...['assistant', 'message_delta', 'message_stop', 'user'],
      ...['message_start', 'content_block_start', 'content_block_stop', 'assistant', 'message_delta', 'message_stop'],
      'result',
    ])
    // The usage is the sum over both responses of the turn.
    expect(result).toMatchObject({
      subtype: 'success',
      is_error: false,
      result: 'Noted.',
      usage: { input_tokens: 20, output_tokens: 10 },
    })
    const answered = messages.find(message => message.type === 'user')
    // `milk` has four letters, hence the length of 4.
    expect(answered).toMatchObject({
      message: { content: [{ type: 'tool_result', content: 'added milk', structuredContent: { length: 4 } }] },
    })

    const [first, second] = program.model.requests
    expect(first?.toolNames).toEqual(['mcp__notes__add'])
    expect(first?.system).toContain('Be kind.')
    expect(first?.headers['x-api-key']).toBe('test-key-of-the-agent')
    expect(second?.toolResults).toMatchObject([{ content: 'added milk', is_error: false }])
    // The application got the structured content above, but the model must not.
    expect(JSON.stringify(second?.body)).not.toContain('structuredContent')
  })

  it('asks hooks and application about every call at once, and tells the model what they said', async () => {
    const texts = ['refused', 'denied', 'rewritten']
    program = await startTestProgram(
      {
        tools: [
          ...texts.map(text => ({
            name: 'mcp__notes__add',
            input: { text, constructor: 'Ada', _intent: 'To remember' },
          })),
          { name: 'Teleport', input: {} },
        ],
      },
      'Done.',
    )
    const asked: HookInput[] = []
    // The function given to a promise runs at once, so the real `goOn` is in place before a hook
    // can call it.
    let goOn = () => {}
    const allAsked = new Promise<void>(resolve => {
      goOn = resolve
    })
    const hook = async (input: HookInput): Promise<HookAnswer> => {
      // `push` returns the new length, so the fourth call releases all the hooks. If calls were
      // asked about one after another, the first would wait for ever and the test would time out.
      if (asked.push(input) === 4) goOn()
      await allAsked
      const text = input.hook_event_name === 'PreToolUse' && input.tool_input.text
      if (text === 'refused') return { continue: false, decision: 'block', reason: '[ERROR] Not this one.' }
      // The call to Teleport ends here too, as its input has no text.
      if (text !== 'rewritten') return { continue: true }
      const answer = { updatedInput: { text: 'better' }, additionalContext: 'The user wrote: hurry up.' }
      return { continue: true, hookSpecificOutput: { hookEventName: 'PreToolUse', ...answer } }
    }
    await program.ask('Note all.', {
      env: { ...program.env, DRELLIS_INTERCEPTOR_RICH_TOOL_DESCRIPTIONS: '1' },
      mcpServers: { notes: notes(text => `added ${text}`) },
      hooks: { PreToolUse: [{ callbacks: [hook] }] },
      canUseTool: async (_, input) =>
        input.text === 'denied'
          ? { behavior: 'deny', message: 'The user said no.' }
          : { behavior: 'allow', updatedInput: input },
    })
    expect(asked[0]).toMatchObject({
      tool_name: 'mcp__notes__add',
      tool_input: { text: 'refused', constructor: 'Ada' },
    })
    // The schema below offers `_intent` without requiring it, and it is taken out before a hook
    // sees the input.
    expect(asked[0]).not.toHaveProperty('tool_input._intent')
    const request = program.model.requests[1]
    expect(request?.body.tools?.[0]?.input_schema).toMatchObject({
      properties: { text: {}, _intent: {} },
      required: ['text'],
    })
    // The results stand in the order of the calls, whoever refused them. The third one shows that
    // the tool ran with the hook's input, not with the model's.
    expect(request?.toolResults.map(({ content, is_error }) => [content, is_error])).toEqual([
      ['[ERROR] Not this one.', true],
      ['The user said no.', true],
      ['added better', false],
      ['No such tool available: Teleport', true],
    ])
    // What a hook adds as context reaches the model after the results, as the end of the last
    // text.
    expect(request?.lastText).toMatch(/The user wrote: hurry up\.$/)
  })

  it('lets running tools answer when it is interrupted, and starts nothing new', async () => {
    program = await startTestProgram({ text: 'I plan.', tools: [{ name: 'mcp__notes__add', input: { text: 'plan' } }] })
    const running = program.start('Plan.', {
      allowedTools: ['mcp__notes__add'],
      mcpServers: {
        notes: notes(async () => {
          // Interrupting from inside the tool makes sure that it is running at that moment.
          // `running` is already assigned, because the tool is called only after `start` has
          // returned.
          await running.interrupt()
          return 'submitted'
        }),
      },
    })
    const messages: SdkMessage[] = []
    for await (const message of running) messages.push(message)
    expect(messages.slice(-2)).toMatchObject([
      { type: 'user', message: { content: [{ content: 'submitted' }] } },
      { type: 'result', subtype: 'success', is_error: false, result: '' },
    ])
    expect(program.model.requests).toHaveLength(1)
  })

  it('ends at its limits', async () => {
    const call = { name: 'mcp__notes__add', input: { text: 'a' } }
    program = await startTestProgram({ text: 'One', tools: [call] }, { text: 'Half an ans', stopReason: 'max_tokens' })
    // The only response allowed ends in a call. It is answered as not run, since no further
    // response could take up its result.
    const limited = await program.ask('Go.', { maxTurns: 1, mcpServers: { notes: notes(() => 'never') } })
    expect(limited.result).toMatchObject({ subtype: 'error_max_turns', is_error: true })
    expect(program.model.requests).toHaveLength(1)

    const cut = await program.ask('Go.', { maxTokens: 5 })
    expect(program.model.requests[1]?.body.max_tokens).toBe(5)
    // The first message, `init`, is skipped. The text that was cut off is still given as the
    // result, but marked as an error.
    expect(cut.messages.slice(1)).toMatchObject([
      { type: 'assistant', message: { content: [{ text: 'Half an ans' }] } },
      { type: 'result', is_error: true, result: 'Half an ans', failure: { code: 'answer_too_long' } },
    ])
  })

  it('gives an answer of the wanted form, and offers no tool that nobody named', async () => {
    program = await startTestProgram({ json: { title: 'Milk' } })
    const schema = { type: 'object', properties: { title: { type: 'string' } } }
    const { messages, result } = await program.ask('Title?', {
      maxTurns: 1,
      outputFormat: { type: 'json_schema', schema },
    })
    expect(result).toMatchObject({ subtype: 'success', structured_output: { title: 'Milk' } })
    // The one tool in the request is the one for the answer itself. The application sees it
    // neither in the list of tools nor as a call in the message.
    expect(messages[0]).toMatchObject({ subtype: 'init', tools: [] })
    expect(messages[1]).toMatchObject({ type: 'assistant', message: { content: [] } })
    expect(program.model.requests[0]?.toolNames).toHaveLength(1)
  })

  it('shows of a subagent only its tool calls, and gives its answer to the model', async () => {
    // The first and last replies are for the main conversation, the two between them for the
    // subagent.
    program = await startTestProgram(
      { tools: [{ id: 'toolu_task', name: 'Task', input: { description: 'Look', prompt: 'Look around.' } }] },
      { text: 'I will look.', tools: [{ name: 'Glob', input: { pattern: '*.md' } }] },
      'Nothing there.',
      'All is well.',
    )
    const { messages, result } = await program.ask('Look.', {
      includePartialMessages: true,
      tools: { type: 'preset', preset: 'claude_code' },
      env: { ...program.env, CLAUDE_CODE_SUBAGENT_MODEL: 'small' },
    })
    // Not every kind of message has this field, so its presence is checked first.
    const inside = messages.filter(message => 'parent_tool_use_id' in message && message.parent_tool_use_id !== null)
    expect(inside).toMatchObject([
      { type: 'assistant', message: { content: [{ name: 'Glob' }] }, parent_tool_use_id: 'toolu_task' },
      { type: 'user', message: { content: [{ type: 'tool_result' }] }, parent_tool_use_id: 'toolu_task' },
    ])
    expect(JSON.stringify(messages)).not.toContain('I will look')
    // The model from the environment applies to the subagent's two requests only.
    expect(program.model.requests.map(({ body }) => body.model)).toEqual(['m', 'small', 'small', 'm'])
    expect(program.model.requests[1]?.toolNames).not.toContain('Task')
    expect(program.model.requests[3]?.toolResults).toMatchObject([{ content: 'Nothing there.' }])
    // The usage includes the subagent: four responses with 5 output tokens each make 20.
    expect(result).toMatchObject({ result: 'All is well.', usage: { output_tokens: 20 } })
  })
})
