/*
 * Runs the agent program against a scripted model server that refuses, falls silent, pauses,
 * breaks off or streams loosely, and checks what the user is told and what the next request
 * carries. Each test starts its own program with the replies in the order in which requests will
 * take them; where the order or number is open, a function picks the reply from the request. Most
 * then hold a conversation through `talk` and look at its results, at the last request or at the
 * session file. The tests share `program` and the list of payments, so they must not run at the
 * same time.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, describe, expect, it } from 'vitest'
import { AbortError, createToolServer, tool } from '../agent-sdk'
import type { QueryOptions } from '../agent-sdk/types'
import { readKeptTexts } from './kept-answer'
import type { ScriptedAnswer, ScriptedReply, ScriptedRequest } from './testing/scripted-messages-server'
import { startTestProgram, type TestProgram } from './testing/test-program'

/**
 * Each test has to set this before it ends, since the hook below closes it and reads its model.
 */
let program: TestProgram
afterEach(async () => {
  await program.close()
  // The second half of many tests: a request that the scripted server itself objects to fails the
  // test here, even when the answer was right. Error replies that a test has scripted do not
  // count.
  expect(program.model.refusals).toEqual([])
})

/**
 * The data doubles as a marker: tests search a request for it to see whether the picture was still
 * sent.
 */
const PICTURE = { type: 'image' as const, mimeType: 'image/png', data: 'iVBORw0KGgo=' }
/**
 * Grows with each payment that is really carried out. As push returns the new length, the results
 * read "Payment 1 made", "Payment 2 made" and so on, so no two within one talk are alike.
 */
const done: string[] = []
const options: Partial<QueryOptions> = {
  tools: { type: 'preset', preset: 'claude_code' },
  // Allows each call with its input unchanged, so that no test waits for a permission.
  canUseTool: async (_, updatedInput) => ({ behavior: 'allow', updatedInput }),
  includePartialMessages: true,
  mcpServers: {
    shop: createToolServer({
      name: 'shop',
      tools: [
        tool('pay', 'Pays', {}, () => ({ content: [{ type: 'text', text: `Payment ${done.push('paid')} made` }] })),
        tool('photo', 'Shows', {}, () => ({ content: [{ type: 'text', text: 'The shelf' }, PICTURE] })),
        tool('build', 'Builds', {}, () => ({ content: [{ type: 'text', text: '{"status": "running"}' }] })),
        tool('fail', 'Fails', {}, () => ({ content: [], isError: true })),
      ],
    }),
  },
}
/**
 * calls('pay', 'photo') makes one answer with the calls mcp__shop__pay and mcp__shop__photo. The
 * middle part has to match the server's key in the options above.
 */
const calls = (...names: string[]) => ({ tools: names.map(name => ({ name: `mcp__shop__${name}`, input: {} })) })
/**
 * As JSON the messages are one line, with line breaks inside texts escaped. That is why patterns
 * such as /One.*Two/ can check the order of things across messages.
 */
const lastRequest = () => JSON.stringify(program.model.requests.at(-1)?.body.messages)

/** Says the texts one after the other in one conversation. */
async function talk(...texts: string[]) {
  // The list outlives a test, so the count starts anew with each talk. Tests that call program.ask
  // themselves don't reset it.
  done.length = 0
  const answers = []
  let resume: string | undefined
  for (const text of texts) {
    const answer = await program.ask(text, { ...options, resume })
    // The first text starts a new session, as resume is still undefined. Each later one goes on
    // from the session that the answer before it named.
    resume = answer.result.session_id
    answers.push(answer)
  }
  return answers
}

describe('an answer that is none', () => {
  it.each<[string, ScriptedAnswer]>([
    ['answer_too_long', { thinking: 'Hm.', stopReason: 'max_tokens' }],
    ['answer_refused', { ...calls('pay'), stopReason: 'refusal' }],
  ])('is told as %s, and the conversation goes on', async (code, answer) => {
    program = await startTestProgram(answer, 'Here.')
    const [first, second] = await talk('Hi.', 'Hello?')
    expect(first?.result).toMatchObject({ is_error: true, failure: { code } })
    expect(second?.result.result).toBe('Here.')
    // The refused answer also held a call of pay. It must not be carried out, or the user would
    // have paid for an answer that counts as none.
    expect(done).toEqual([])
  })
})

describe('a response without a word', () => {
  it.each<[string, ScriptedAnswer]>([
    ['nothing', {}],
    ['reasoning', { thinking: 'Hm.', text: '' }],
    ['reasoning in the text', { text: '<think>Hm.</think>' }],
  ])('of %s is asked for once more, and then told', async (_, silent) => {
    // The first turn takes two replies, silence and "Here.". The second takes two silences and
    // fails with empty_answer, and the third shows that the conversation survived that.
    program = await startTestProgram(silent, 'Here.', silent, silent, 'Here.')
    const answers = await talk('Hi.', 'Hello?', 'Hello?')
    expect(answers.map(({ result }) => result.result || result.failure?.code)).toEqual([
      'Here.',
      'empty_answer',
      'Here.',
    ])
    expect(answers[0]?.messages).toContainEqual(expect.objectContaining({ status: 'asking_again' }))
  })

  it('does not make finished work a failure', async () => {
    // Each turn pays first and then meets silence. The first gets its words on asking again; the
    // second stays silent twice and ends with an empty result, but not as an error, because the
    // work was done.
    program = await startTestProgram(calls('pay'), {}, 'Paid.', calls('pay'), {}, {})
    const answers = await talk('Pay.', 'Again.')
    expect(answers.map(({ result }) => [result.is_error, result.result])).toEqual([
      [false, 'Paid.'],
      [false, ''],
    ])
    // One payment a turn: asking again for words must not repeat the call that came before.
    expect(done).toHaveLength(2)
  })
})

it.each([
  ['with', ['<think>Secret']],
  ['without', ['Sec', 'ret\n', '</think>\n']],
])('forgets reasoning in the text after a stop, %s its first tag', async (_, reasoning) => {
  let reached = () => {}
  const reading = new Promise<void>(resolve => {
    reached = resolve
  })
  // The promise that never resolves keeps the answer open, so the stop falls in the middle of it.
  // In the second case no opening tag announces the reasoning; only the closing one tells what the
  // text before it was.
  program = await startTestProgram({ text: [...reasoning, new Promise(() => {})], pace: 400 }, 'Fine.')
  const abortController = new AbortController()
  const stopped = (async () => {
    for await (const message of program.start('Hi.', { ...options, abortController })) {
      if (JSON.stringify(message).includes('Secret')) reached()
    }
  })()
  // The abort may reject this promise before the expectation below is attached, which Node would
  // report as an unhandled rejection. The expectation still sees the error, since catch returns a
  // new promise.
  stopped.catch(() => {})
  await reading
  abortController.abort()
  await expect(stopped).rejects.toThrow(AbortError)
  // A stopped query throws and gives no result with a session id, so the id is taken from the name
  // of the session's file.
  const [file = ''] = readdirSync(join(program.folder, 'sessions'))
  await program.ask('Go on.', { resume: file.replace('.jsonl', '') })
  expect(lastRequest()).not.toContain('Secret')
})

it('has on disk what was read of an answer, should the power fail', async () => {
  program = await startTestProgram({ text: 'I look.', ...calls('photo') }, { text: ['Half ', new Promise(() => {})] })
  const abortController = new AbortController()
  // The expectation is attached before the abort, so the rejection has a handler from the start.
  // It is awaited at the end.
  const running = expect(program.ask('Hi.', { ...options, abortController })).rejects.toThrow(AbortError)
  const kept = async () => {
    const [file = ''] = readdirSync(join(program.folder, 'sessions'))
    return (await readKeptTexts(program.folder, file.replace('.jsonl', ''))).map(({ text }) => text)
  }
  // The folder or file may not exist yet, and the read then throws; the catch turns that into
  // another try. "Half " has to turn up while the answer is still open and before the abort, which
  // shows that text is written as it arrives.
  await expect.poll(() => kept().catch(() => undefined)).toEqual(['I look.', 'Half '])
  abortController.abort()
  await running
})

describe('a model that makes the same call for ever', () => {
  // 60 replies are more than the program should take, so it has to stop by its own rule and not
  // because the script ran out.
  const endless = (...names: string[]) => Array(60).fill(calls(...names))

  it('is ended', async () => {
    program = await startTestProgram(...endless('photo'))
    const [answer] = await talk('Look.')
    expect(answer?.result.failure?.code).toBe('going_in_circles')
    // photo gives the same result each time, and the turn ends after 20 requests with 40 replies
    // left.
    expect(program.model.requests).toHaveLength(20)
  })

  it('may go on when something new comes, or something is still running', async () => {
    // Both runs of 25 are longer than the 20 requests that end a turn above. pay gives a new text
    // each time; build repeats itself, but its result says that something is still running.
    program = await startTestProgram(...endless('pay').slice(0, 25), ...endless('build').slice(0, 25), 'Done.')
    const [answer] = await talk('Work.')
    expect(answer?.result.result).toBe('Done.')
  })
})

it('sends nothing that the API refuses: unsigned thinking, an empty failure, half a character, odd names', async () => {
  const tools = [...calls('fail').tools, { name: 'functions.Read:0', input: {} }, { name: '', input: {} }]
  program = await startTestProgram({ blocks: [{ type: 'thinking', thinking: 'Hm.' }], tools }, 'Fine.')
  // Slicing one unit off the emoji leaves half of a surrogate pair, which is no valid character.
  // The turn only has to reach "Fine."; whether the requests were well formed is left to the check
  // of refusals after the test.
  expect((await talk(`Look: ${'😀'.slice(0, 1)}`))[0]?.result.result).toBe('Fine.')
})

describe('finished work', () => {
  it.each([
    [400, 'Your credit balance is too low to access the API.', ['Payment 1 made', 'The shelf', PICTURE.data], []],
    [400, 'messages.2.content.1.tool_result: invalid', ['Payment 1 made', 'was carried out'], ['The shelf']],
    [400, 'Could not process image', ['Payment 1 made', 'The shelf'], [PICTURE.data]],
    [500, 'image input is not supported', ['Payment 1 made', 'The shelf'], [PICTURE.data]],
    [404, 'No endpoints found that support image input', ['Payment 1 made', 'The shelf'], [PICTURE.data]],
  ])('is still known after %i "%s"', async (status, error, kept, gone) => {
    // The second request carries both results and is refused. In "messages.2.content.1", message 2
    // is the one with the results, after the question and the calls, and content 1 is the photo's.
    // So that result goes, while the payment at content 0 stays. A refusal over credit costs
    // nothing, and one over pictures costs only the picture, whatever its status.
    program = await startTestProgram(calls('pay', 'photo'), { status, error }, 'Fine.')
    await talk('Pay.', 'Go on.')
    for (const text of kept) expect(lastRequest()).toContain(text)
    for (const text of [...gone, 'interrupted']) expect(lastRequest()).not.toContain(text)
  })

  it('is still known after a stop during the next call, which leaves no output behind', async () => {
    // The shell turns the sum into first-2, so the expected text can come only from running the
    // command and not from its wording. The file "started" tells the test that the second command
    // is under way.
    const commands = ['echo first-$((1+1))', 'touch started; sleep 600']
    program = await startTestProgram({ tools: commands.map(command => ({ name: 'Bash', input: { command } })) }, 'Ok.')
    const temporary = join(program.folder, 'tmp')
    mkdirSync(temporary)
    const abortController = new AbortController()
    // A temporary folder of its own, so that the last line can see whether the stopped commands
    // left a file there.
    const env = { ...program.env, TMPDIR: temporary }
    const stopped = expect(program.ask('Go.', { ...options, env, abortController })).rejects.toThrow(AbortError)
    await expect.poll(() => readdirSync(program.folder)).toContain('started')
    abortController.abort('user_stop')
    await stopped
    const [file = ''] = readdirSync(join(program.folder, 'sessions'))
    await program.ask('Go on.', { resume: file.replace('.jsonl', '') })
    // Request 1 is the first one after the stop. It carries the finished command's output and an
    // error for the one that was cut off, so both calls have a result.
    expect(program.model.requests[1]?.toolResults).toMatchObject([{ content: 'first-2' }, { is_error: true }])
    expect(readdirSync(temporary)).toEqual([])
  })

  it('is seen by a read of the same response', async () => {
    const edit = { name: 'Edit', input: { file_path: 'a.txt', old_string: 'old', new_string: 'new' } }
    const read = { name: 'Read', input: { file_path: 'a.txt' } }
    program = await startTestProgram({ tools: [read, edit, read] }, 'Done.')
    writeFileSync(join(program.folder, 'a.txt'), 'old')
    await talk('Edit.')
    // The calls of one answer take effect in their order: the first read sees the old text, the
    // last one the new. The empty object accepts whatever the edit reports.
    expect(program.model.requests[1]?.toolResults).toMatchObject([
      { content: '    1\told' },
      {},
      { content: '    1\tnew' },
    ])
  })
})

it('learns in the next turn what a subagent found after the answer', async () => {
  const input = { description: 'Look', prompt: 'Search.', run_in_background: true }
  // Main conversation and subagent send requests side by side, so their order is open and each
  // reply is chosen by content. "Search." is the subagent's prompt. The four copies cover the
  // start, the subagent, the result of Task and the second question.
  const reply = ({ lastText, toolResults }: ScriptedRequest): ScriptedReply => {
    if (lastText === 'Begin.') return { tools: [{ name: 'Task', input }] }
    if (lastText === 'Search.') return 'Behind the shelf.'
    return toolResults.length > 0 ? 'It runs.' : 'Fine.'
  }
  program = await startTestProgram(...Array(4).fill(reply))
  await talk('Begin.', 'And?')
  // The finding stands after the answer that was already given and before the new question, so the
  // model reads it as news.
  expect(lastRequest()).toMatch(/It runs\..*Behind the shelf\..*And\?/)
})

describe('a full window', () => {
  /** An endpoint that takes so many characters and no more. */
  const windowOf = (size: number, refusal: ScriptedReply) =>
    Array(40).fill((request: ScriptedRequest): ScriptedReply => {
      // Size is counted in characters of the JSON. Requests without tools are those for a summary;
      // their reply names only the facts found in what was sent, so a fact that got lost between
      // two pieces is missing at the end too.
      const sent = JSON.stringify(request.body.messages)
      if (sent.length > size) return refusal
      return request.toolNames.length > 0 ? 'Noted.' : `SUMMARY ${[...new Set(sent.match(/fact-\d/g))].join(' ')}`
    })

  it.each([
    [400, 'Range of input length should be [1, 30720]'],
    [400, 'Your request exceeded model token limit: 8192'],
    [400, 'The input token count exceeds the maximum number of tokens allowed'],
    [400, 'the request exceeds the available context size'],
    [413, 'No.'],
  ])('is summarised in pieces after %i %s', async (status, error) => {
    program = await startTestProgram('Noted.', ...windowOf(10_000, { status, error }))
    // Some 24,000 characters lie between the two facts, but a request may hold only 10,000, so no
    // piece contains both. They meet in the last summary only if each piece is sent behind the
    // summary of those before it. The first "Noted." is scripted outside the limit, so that the
    // long message gets into the record.
    const [, second] = await talk(`fact-1 ${'x '.repeat(12_000)} fact-2`, 'And now?')
    expect(second?.result).toMatchObject({ is_error: false, result: 'Noted.' })
    expect(lastRequest()).toMatch(/SUMMARY fact-1 fact-2.*And now\?/)
  })

  it('is summarised before the next request when the endpoint says that it is full', async () => {
    const full: ScriptedAnswer = { text: 'Half', stopReason: 'model_context_window_exceeded' }
    // The first turn keeps its half answer but fails with context_full. The second then takes two
    // replies, the summary and "Fine.", because room is made before the question is sent and not
    // after another refusal.
    program = await startTestProgram(full, 'SUMMARY', 'Fine.', 'Fine.')
    const answers = await talk('Hello', 'Go on.', 'And?')
    expect(answers[0]?.result.failure?.code).toBe('context_full')
    expect(answers.map(({ result }) => result.result)).toEqual(['Half', 'Fine.', 'Fine.'])
    expect(answers[1]?.messages).toContainEqual(expect.objectContaining({ subtype: 'compact_boundary' }))
    expect(lastRequest()).toMatch(/SUMMARY.*Go on\..*Fine\..*And\?/)
  })

  it('loses its old pictures first', async () => {
    // After the refusal just one reply is left for the turn, so the picture has to go without a
    // request for a summary. The text of the same result, "The shelf", stays.
    program = await startTestProgram(calls('photo'), 'Seen.', { status: 413 }, 'Fine.')
    await talk('Look.', 'And now?')
    expect(lastRequest()).toMatch(/Look\..*The shelf.*Seen\..*And now\?/)
    expect(lastRequest()).not.toContain(PICTURE.data)
  })

  it('stays as it was when one message is too long by itself', async () => {
    program = await startTestProgram(...windowOf(10_000, { status: 400, error: 'prompt is too long' }))
    // The long message is over the limit even when all before it is summarised, so its turn fails.
    // Neither the message nor the summary that was tried may remain: the third turn sees the first
    // exchange word for word.
    const [, second] = await talk('I am Ada.', 'x'.repeat(600_000), 'Who am I?')
    expect(second?.result.is_error).toBe(true)
    expect(lastRequest()).toMatch(/^[^x]*text[^S]*I am Ada\..*Noted\..*Who am I\?/)
    expect(lastRequest()).not.toMatch(/SUMMARY|xxx/)
  })
})

describe('a refusal of something that the turn can do without', () => {
  const refused = (error: string) => ({ status: 400, error })

  it('leaves out the result, and the model hears of it', async () => {
    program = await startTestProgram(calls('pay'), refused('Input data may contain inappropriate content.'), 'Paid.')
    const [first] = await talk('Pay.')
    expect(first?.result).toMatchObject({ is_error: false, result: 'Paid.' })
    // The model reads that the call was carried out though its result is gone. Without that note
    // it could take the payment for undone and pay again.
    expect(lastRequest()).toMatch(/"Pay\.".*carried out, but its result is left out/)
  })

  it('leaves out all reasoning that another endpoint has signed', async () => {
    const reasoned = { thinking: 'Hm', text: 'So.' }
    // The refusal names message 1 only, the first answer, yet the reasoning of the second has to
    // go as well. Five replies for four turns leave no room for another refusal, so the removal
    // must hold for the fourth turn too.
    const doubt = refused('messages.1.content.0: Invalid `signature` in `thinking` block')
    program = await startTestProgram(reasoned, reasoned, doubt, 'Fine.', 'Still fine.')
    const answers = await talk('One', 'Two', 'Three', 'Four')
    expect(answers.map(({ result }) => result.result)).toEqual(['So.', 'So.', 'Fine.', 'Still fine.'])
    expect(lastRequest()).not.toContain('Hm')
  })

  it('asks no longer for settings that the endpoint does not know', async () => {
    const strict = ({ body }: ScriptedRequest) => {
      // Refuses one field at a time. The first request fails on output_config, the next on
      // cache_control, and the third passes, which uses up the three copies.
      const field = ['output_config', 'cache_control'].find(name => JSON.stringify(body).includes(`"${name}"`))
      return field ? refused(`${field}: Extra inputs are not permitted`) : 'Fine.'
    }
    program = await startTestProgram(strict, strict, strict)
    const { result } = await program.ask('Hello', { thinking: { type: 'adaptive' }, effort: 'medium' })
    expect(result.result).toBe('Fine.')
  })
})

it('thinks less where the model can give little output', async () => {
  program = await startTestProgram({ status: 400, error: 'max_tokens: 64000 > 32000, which is the maximum' }, 'Fine.')
  const { result } = await program.ask('Hello', { maxThinkingTokens: 32_000 })
  expect(result.result).toBe('Fine.')
  // The limit is read from the error and becomes max_tokens. The thinking budget was 32,000 as
  // well and would fill it all, so it drops to half, 16,000; the API wants the budget below
  // max_tokens.
  expect(program.model.requests[1]?.body).toMatchObject({ max_tokens: 32_000, thinking: { budget_tokens: 16_000 } })
})

it.each([
  [
    "'max_tokens' is too large: 32000. This model's maximum context length is 16384 tokens and your request has 3024 input tokens (32000 > 16384 - 3024).",
  ],
  [
    "This model's maximum context length is 16384 tokens. However, you requested 35024 tokens (3024 in the messages, 32000 in the completion).",
  ],
  ['input length and `max_tokens` exceed context limit: 3024 + 32000 > 16384, decrease input length or `max_tokens`'],
])('asks for as much output as a small window has left after "%s"', async error => {
  program = await startTestProgram({ status: 400, error }, 'Fine.')
  expect((await talk('Hello'))[0]?.result.result).toBe('Fine.')
  // 16,384 tokens of window less 3,024 of input leave 13,360. The three wordings state the same
  // numbers in different places; the second also names their sum of 35,024, which must not be
  // taken for the input.
  expect(program.model.requests[1]?.body.max_tokens).toBe(13_360)
})

describe('an endpoint that pauses for a tool of its own', () => {
  const search = { type: 'server_tool_use', id: 'srvtoolu_1', name: 'web_search', input: { query: 'Rome' } }
  const paused = { blocks: [search], stopReason: 'pause_turn' as const }

  it('goes on', async () => {
    program = await startTestProgram(paused, 'Rome is old.')
    const [answer] = await talk('Rome?')
    expect(answer?.result.result).toBe('Rome is old.')
    // The service runs this tool itself, so there is no result to send. The paused answer goes
    // back unchanged as the last message, and the endpoint continues from it.
    expect(program.model.requests[1]?.body.messages.at(-1)).toEqual({ role: 'assistant', content: [search] })
  })

  it('gets its text back without a blank at the end, and its open call never again', async () => {
    const looking: ScriptedAnswer = { text: 'I look. ', stopReason: 'pause_turn' }
    program = await startTestProgram(looking, paused, { status: 400, error: 'No.' }, 'Fine.')
    const [, second] = await talk('Rome?', 'Still there?')
    expect(second?.result.result).toBe('Fine.')
    expect(lastRequest()).toMatch(/Rome\?.*I look\..*Still there\?/)
  })

  it('too often has said all that it will', async () => {
    program = await startTestProgram(...Array(6).fill({ text: 'I look.', stopReason: 'pause_turn' }))
    const [answer] = await talk('Rome?')
    expect(answer?.result).toMatchObject({ is_error: false, result: 'I look.' })
    // The server never says end_turn here. After too many pauses the program ends the answer
    // itself, and tells that once, with the text as a normal result.
    expect(JSON.stringify(answer?.messages).match(/"stop_reason":"end_turn"/g)).toHaveLength(1)
  })
})

it('goes on from a summary when a conversation is refused again and again', async () => {
  const strict = ({ body, toolNames }: ScriptedRequest): ScriptedReply => {
    if (toolNames.length === 0) return 'SUMMARY'
    return JSON.stringify(body.messages).includes('odd') ? { status: 400, error: 'Bad request' } : 'Fine.'
  }
  program = await startTestProgram('Something odd.', ...Array(5).fill(strict))
  const answers = await talk('Hi.', 'One', 'Two', 'Three')
  // The first refusal without a clear reason fails its turn. When the next turn is refused too, a
  // summary takes the place of the record, and with it the word "odd" disappears. That makes five
  // replies: two refusals, the summary and two answers.
  expect(answers.map(({ result }) => result.is_error)).toEqual([false, true, false, false])
  expect(lastRequest()).toMatch(/SUMMARY.*Two.*Fine\..*Three/)
})

it('goes on from a summary when the next model wants reasoning that the last one did not have', async () => {
  const strict = ({ body, toolNames }: ScriptedRequest): ScriptedReply => {
    if (toolNames.length === 0) return 'SUMMARY'
    const error = 'thinking is enabled but reasoning_content is missing in assistant tool call message at index 1'
    // What this endpoint misses is tied to the earlier call, so it refuses as long as a tool_use
    // block is in the record. A summary is plain text without such blocks, and the same turn can
    // go on with it.
    return JSON.stringify(body.messages).includes('"tool_use"') ? { status: 400, error } : 'Fine.'
  }
  program = await startTestProgram(calls('pay'), 'Paid.', ...Array(5).fill(strict))
  const [, second] = await talk('Pay.', 'And now?')
  expect(second?.result.result).toBe('Fine.')
  expect(lastRequest()).toMatch(/SUMMARY.*And now\?/)
})

it('puts a signature together that comes in pieces', async () => {
  const events = [
    { type: 'content_block_start', index: 0, content_block: { type: 'thinking', thinking: 'Hm', signature: '' } },
    ...['abc', 'def'].map(signature => ({
      type: 'content_block_delta',
      index: 0,
      delta: { type: 'signature_delta', signature },
    })),
    { type: 'content_block_delta', index: 1, delta: { type: 'text_delta', text: 'So.' } },
    { type: 'message_stop' },
  ]
  const body = events.map(event => `data: ${JSON.stringify(event)}\n\n`).join('')
  program = await startTestProgram({ raw: { body } }, 'Fine.')
  await talk('Hi.', 'And?')
  // The signature goes back with its reasoning in the next turn, so it must be joined from all its
  // pieces: "" from the start, then "abc" and "def".
  expect(lastRequest()).toContain('"signature":"abcdef"')
})

describe('a loose stream', () => {
  const stream = (...events: object[]) => events.map(event => `data: ${JSON.stringify(event)}\n\n`).join('')
  const begin = { type: 'message_start', message: { id: 'msg_1' } }
  const start = (block: object) => ({ type: 'content_block_start', index: 0, content_block: block })
  const delta = (delta: object) => ({ type: 'content_block_delta', index: 0, delta })
  const hello = delta({ type: 'text_delta', text: '你好' })
  // Starts a call without an input field, and at index 0 like the other blocks here. Two calls in
  // a row can therefore be told apart only by their starts.
  const pay = (id: string, json: string) => [
    start({ type: 'tool_use', id, name: 'mcp__shop__pay' }),
    delta({ type: 'input_json_delta', partial_json: json }),
  ]
  const reason = { type: 'message_delta', delta: { stop_reason: 'end_turn' } }
  const stop = { type: 'message_stop' }
  const whole = JSON.stringify({ type: 'message', content: [{ type: 'text', text: '你好' }], stop_reason: 'end_turn' })

  it.each<[string, ScriptedAnswer['raw']]>([
    ['a start without text', { body: stream(begin, start({ type: 'text' }), hello, reason, stop) }],
    ['deltas without any start', { body: stream(hello, reason, stop) }],
    ['no stop reason', { body: stream(begin, start({ type: 'text', text: '' }), hello, stop) }],
    ['no blank line at the end', { body: stream(begin, hello, stop).trimEnd() }],
    ['a connection that stays open', { body: stream(begin, hello, reason, stop), staysOpen: true }],
    ['a whole answer', { body: whole, type: 'application/json' }],
    ['a whole answer that is called a stream', { body: whole }],
  ])('is read with %s', async (_, raw) => {
    program = await startTestProgram({ raw })
    const [answer] = await talk('Hi.')
    expect(answer?.result).toMatchObject({ is_error: false, result: '你好' })
    const events = answer?.messages.flatMap(message => (message.type === 'stream_event' ? message.event : []))
    expect(events).toContainEqual(hello)
    // Whatever the stream lacked, listeners get the usual events: the text as a delta, and next to
    // last the stop reason, also in the cases where the server sent none. With the connection that
    // stays open, the end has to be taken from message_stop.
    expect(events?.at(-2)).toMatchObject(reason)
  })

  it('runs two calls of one index that end in end_turn, and none with broken arguments', async () => {
    // A new start at the same index begins a new call and must not add to the one before. The
    // arguments of b break off, so it is not run and gets an error about its JSON, while a and c
    // pay.
    const body = stream(begin, ...pay('a', '{}'), ...pay('b', '{"only": "one'), ...pay('c', '{}'), reason, stop)
    program = await startTestProgram({ raw: { body } }, 'Done.')
    const [answer] = await talk('Pay.')
    expect(done).toHaveLength(2)
    expect(JSON.stringify(answer?.messages)).toContain('"stop_reason":"tool_use"')
    expect(program.model.requests[1]?.toolResults).toMatchObject([
      { tool_use_id: 'a', is_error: false },
      { tool_use_id: 'b', is_error: true, content: expect.stringContaining('JSON') },
      { tool_use_id: 'c', is_error: false },
    ])
  })

  it('is asked for again when the service says that it broke off', async () => {
    const body = stream(begin, hello, { type: 'message_delta', delta: { stop_reason: 'error' } }, stop)
    program = await startTestProgram({ raw: { body } }, 'Whole.')
    // "你好" had already arrived before the break. The result holds the second answer alone, not
    // both joined.
    expect((await talk('Hi.'))[0]?.result.result).toBe('Whole.')
  })

  it('tells what the service behind a gateway has said', async () => {
    // The inner error is JSON inside a string of the outer one, so it has to be parsed a second
    // time. The two messages are then joined with a colon.
    const raw = JSON.stringify({ error: { message: 'No credit' } })
    const error = { type: 'billing_error', message: 'Provider returned error', metadata: { raw } }
    program = await startTestProgram({ raw: { body: JSON.stringify({ error }) } })
    const reason = 'Provider returned error: No credit'
    expect((await talk('Hi.'))[0]?.result.failure).toMatchObject({ code: 'billing_error', reason })
  })

  it('tells an error event without a type', async () => {
    const body = 'event: error\ndata: {"error":{"type":"billing_error","message":"No credit"}}\n\n'
    program = await startTestProgram({ raw: { body } })
    expect((await talk('Hi.'))[0]?.result.failure).toMatchObject({ code: 'billing_error', reason: 'No credit' })
  })
})

it('waits as long as the endpoint asks, up to a minute, says so, and can be interrupted', async () => {
  const busy = (seconds: string) => ({ status: 429, headers: { 'retry-after': seconds } })
  program = await startTestProgram(busy('2'), busy('3600'))
  const running = program.start('Hi.')
  const waits = []
  for await (const message of running) {
    if (message.type === 'result') expect(message.is_error).toBe(false)
    if (!('wait_seconds' in message)) continue
    // push returns the new length, so the interrupt comes at the second wait and the test does not
    // sit through the minute. The loop then ends with a result that is no error.
    if (waits.push(message.wait_seconds) === 2) await running.interrupt()
  }
  expect(waits).toEqual([2, 60])
  const [first = 0, second = 0, ...more] = program.model.requests.map(({ arrivedAt }) => arrivedAt)
  // A little less than the two seconds asked for, to allow for inexact timers. The empty rest
  // below shows that no third request followed the interrupt.
  expect(second - first).toBeGreaterThan(1_900)
  expect(more).toEqual([])
})

it('marks for the cache the tools, the steady part of the prompt and the last two messages', async () => {
  program = await startTestProgram(calls('pay'), 'Done.')
  await program.ask('Pay.', { ...options, systemPrompt: 'Rules\n\n<memories>1', systemPromptChangesAt: '<memories>' })
  const body = program.model.requests[1]?.body
  const mark = { cache_control: { type: 'ephemeral' } }
  // The prompt is split where systemPromptChangesAt first matches. Only the part before it is
  // marked, so changed memories leave the cached beginning valid.
  expect(body?.system).toEqual([
    { type: 'text', text: 'Rules\n\n', ...mark },
    { type: 'text', text: '<memories>1' },
  ])
  expect(body?.tools?.at(-1)).toMatchObject(mark)
  // One mark in the prompt, one on the last tool and two in the messages make four, which is as
  // many as the API takes in one request.
  expect(JSON.stringify(body).match(/cache_control/g)).toHaveLength(4)
})
