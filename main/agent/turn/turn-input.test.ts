/*
 * Runs whole turns against a scripted model and checks what a message becomes on its way there:
 * content, headers, traces, search results, resized pictures and compaction. What `openAgentBed`
 * is given are the model's replies in order, and `bed.model.requests` keeps the requests in the
 * same order, so request n is the one that reply n answers. A script may be a function, which runs
 * only when its request arrives. Each test opens a bed of its own, and `afterEach` closes it.
 */
import { closeSync, ftruncateSync, openSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, expect, it, vi } from 'vitest'
import type { NativeFileInput } from '../../../common/knowledge/file-resources'
import { NOTICES } from '../../../common/sessions/notices'
import type { ProviderPromptTrace } from '../backend/backend-types'
import type { AgentBed } from '../testing/agent-bed'

// Vitest runs this ahead of the imports, so modules that read the variable while they load find it
// set. `??=` leaves a value from outside alone.
vi.hoisted(() => {
  process.env.DRELLIS_CONFIG_DIR ??= '/configuration'
})
const { ofType, openAgentBed, readTurn } = await import('../testing/agent-bed')
const { addLlmConnection } = await import('../../config/llm/llm-connections')
const { updatePreferences } = await import('../../config/preferences')

let bed: AgentBed
afterEach(() => bed.close())

it('sends pictures before the text, books the request under its turn, and traces no contents', async () => {
  bed = await openAgentBed('A dot.', 'Nothing.')
  const agent = await bed.createAgent('s1')
  const file = { resourceId: 'r1', revision: '1', displayName: 'dot.png' }
  const note = { complete: true, encoding: 'utf-8', truncated: false, representation: 'complete' } as const
  const nativeFileInputs: NativeFileInput[] = [
    {
      ...file,
      kind: 'image',
      mimeType: 'image/png',
      bytes: Buffer.from('dot'),
      byteLength: 3,
      representation: 'original',
    },
    { ...file, ...note, kind: 'text', mimeType: 'text/plain', text: 'Private words', byteLength: 13 },
  ]
  const traces: ProviderPromptTrace[] = []
  const onProviderPrompt = (trace: ProviderPromptTrace) => void traces.push(trace)
  await readTurn(agent.chat('What is it?', { nativeFileInputs, onProviderPrompt, clientTurnId: 'turn:1' }))
  const [, text] = nativeFileInputs
  // This turn differs in two ways. Without a picture the prompt is plain text, hence the second
  // trace kind below, and the id `a b` holds a space, which the pattern for turn ids doesn't
  // allow, so no tag goes out. `turn:1` above passes it.
  await readTurn(agent.chat('And this?', { nativeFileInputs: text && [text], onProviderPrompt, clientTurnId: 'a b' }))

  const [picture, words] = bed.model.requests
  expect(picture?.headers['x-litellm-tags']).toBe('client_turn_id:turn:1')
  expect(words?.headers).not.toHaveProperty('x-litellm-tags')
  // The picture's bytes, `dot`, are `ZG90` in Base64. The label of the picture stands directly
  // before it, and the user's text comes last.
  expect(picture?.body.messages[0]?.content).toMatchObject([
    { type: 'text', text: '[Image Resource r1 | dot.png | revision 1]' },
    { type: 'image', source: { media_type: 'image/png', data: 'ZG90' } },
    { type: 'text', text: expect.stringContaining('Private words') },
  ])
  expect(traces.map(trace => trace.userPromptKind)).toEqual(['sdk_user_message', 'text'])
  // The redacted text leaves its id and size behind: `Private words` has 13 characters of one byte
  // each.
  expect(traces[1]?.userPrompt).toContain('[File Resource text redacted: r1, 13 bytes]')
  // Both traces are searched as a whole, so the words may not turn up in options or metadata
  // either.
  expect(JSON.stringify(traces)).not.toContain('Private words')
})

it('asks the official endpoint for the long window, and tells once that preferences have changed', async () => {
  bed = await openAgentBed()
  const official = { slug: 'official', name: 'Official', providerType: 'anthropic', authType: 'api_key' } as const
  addLlmConnection({ ...official, defaultModel: 'claude-sonnet-4-6[1m]', createdAt: 1 })
  const agent = await bed.createAgent('s1', {}, official.slug)
  const models: unknown[] = []
  // No request may leave this machine.
  const onProviderPrompt = ({ options }: ProviderPromptTrace) => {
    models.push(options.model)
    // The trace goes out before the request does, so stopping here ends the turn while the model
    // name is already noted.
    agent.forceAbort()
  }
  const infos: string[] = []
  // The first turn pins the preferences, the second finds a new name and tells the user. The third
  // still differs from what was pinned, but the user has been told by then, so one notice is
  // expected for three turns.
  for (const name of [undefined, 'Ann', 'Ann']) {
    if (name) updatePreferences({ name })
    const events = await readTurn(agent.chat('Hello', { onProviderPrompt }))
    infos.push(...ofType(events, 'info').map(({ message }) => message))
    expect(events.at(-2)).toEqual({ type: 'status', message: NOTICES.interrupted })
  }
  expect(models).toEqual(Array(3).fill('claude-sonnet-4-6[1m]'))
  expect(infos).toEqual([NOTICES.preferencesChanged])
  expect(await readTurn(agent.chat(' \n'))).toEqual([
    { type: 'error', message: NOTICES.emptyMessage },
    { type: 'complete' },
  ])
})

it('keeps searches out of closed files, and reads a smaller copy of a picture that is too large', async () => {
  const use = (name: string, input: Record<string, unknown>) => ({ tools: [{ name, input }] })
  bed = await openAgentBed(
    use('Grep', { pattern: 'token' }),
    use('Read', { file_path: 'large.PNG' }),
    use('Read', { file_path: 'report.doc' }),
    'Done.',
  )
  const inWorkspace = (name: string) => join(bed.workspace.rootPath, name)
  // Both files contain the word that Grep looks for. If `.env` is absent from the result, the
  // pattern can't be the reason.
  for (const name of ['notes.txt', '.env']) writeFileSync(inWorkspace(name), `token of ${name}`)
  writeFileSync(inWorkspace('report.doc'), Buffer.from('d0cf11e0a1b11ae10000', 'hex'))
  // Not a real picture, just a word that can be recognised in the request once the copy has been
  // read in place of the large file.
  writeFileSync(inWorkspace('small.png'), 'small')
  const large = openSync(inWorkspace('large.PNG'), 'w')
  // Sets the length to 4,194,304 bytes without writing contents, which is more than the 3,932,160
  // that the resize callback is expected to be given. The capital letters in `.PNG` show that the
  // case of the extension doesn't matter.
  ftruncateSync(large, 4 * 1024 * 1024)
  closeSync(large)

  const onImageResize = vi.fn(async () => inWorkspace('small.png'))
  const agent = await bed.createAgent('s1', { onImageResize })
  const events = await readTurn(agent.chat('Look around'))
  // The first request carries only the user's message. The second brings the result of Grep, the
  // third that of the picture.
  const [, found, picture] = bed.model.requests
  expect(found?.lastText).toContain('notes.txt')
  expect(found?.lastText).not.toContain(inWorkspace('.env'))
  expect(onImageResize).toHaveBeenCalledWith(inWorkspace('large.PNG'), 3_932_160)
  expect(picture?.lastText).toContain('small')
  const [, , oldDocument] = ofType(events, 'tool_result')
  expect(oldDocument?.result).toContain('Tip: Convert this file to readable text with a script')
})

it('reads a smaller copy of a light picture with too many pixels', async () => {
  // `long` is declared on the next line, since its path needs the open bed. The function reads it
  // only when the model is asked, and by then it has a value.
  bed = await openAgentBed(() => ({ tools: [{ name: 'Read', input: { file_path: long } }] }), 'Seen.')
  const [long = '', copy = ''] = ['long.png', 'copy.png'].map(name => join(bed.workspace.rootPath, name))
  // A single colour keeps the file small, so its height of 2,100 pixels has to be what calls for
  // the copy, not its size in bytes.
  await sharp({ create: { width: 10, height: 2_100, channels: 3, background: 'red' } }).toFile(long)
  await sharp(long).resize({ height: 900 }).toFile(copy)
  const agent = await bed.createAgent('s1', { onImageResize: async () => copy })
  await readTurn(agent.chat('Look'))
  // Comparing the encoded bytes proves that the model got the copy and not the long picture.
  const source = { data: readFileSync(copy, 'base64') }
  expect(bed.model.requests[1]?.toolResults).toMatchObject([{ content: [{ type: 'image', source }] }])
})

it('finds nothing to compact in a new conversation, and keeps for the next message what is told once', async () => {
  bed = await openAgentBed('Pears.')
  const getTransferredSessionSummary = () => 'Ann sells pears.'
  const agent = await bed.createAgent('s1', { getTransferredSessionSummary })
  expect(await readTurn(agent.chat('/compact'))).toEqual([
    { type: 'info', message: NOTICES.nothingToCompact },
    { type: 'complete' },
  ])
  await readTurn(agent.chat('What does she sell?'))
  // One request for two messages: `/compact` was answered without the model, and it didn't use up
  // the summary, which still arrives with the first real question.
  expect(bed.model.requests.map(({ lastText }) => lastText)).toEqual([expect.stringContaining('Ann sells pears.')])
})

it('compacts the conversation on command', async () => {
  bed = await openAgentBed('Noted.', 'A summary.', 'Ann.')
  const agent = await bed.createAgent('s1')
  await readTurn(agent.chat('My name is Ann.'))
  // The capital letter shows that the command is found regardless of case. The words after it may
  // follow on the same line.
  const events = await readTurn(agent.chat('/Compact names only'))
  expect(events.map(event => event.type)).toEqual(['status', 'info', 'complete'])
  await readTurn(agent.chat('Who am I?'))
  // The three requests are the first message, the compaction and this question, so the last one
  // must build on the summary that the second reply gave.
  expect(JSON.stringify(bed.model.requests[2]?.body.messages)).toContain('A summary.')
})
