/*
 * Sends files into conversations and checks what reaches the model, what the model may do with it
 * and what is left behind. Each journey starts with the same desk of helpers, which writes
 * originals to disk, stores them as attachments, sends a turn and returns the last message. The
 * first two journeys judge by the answers of the built-in practice model. The third connects a
 * scripted server instead, whose recorded requests show the exact text, images, tools and paths
 * that were sent.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect } from 'vitest'
import type { AiApi, WorkspaceContentApi, WorkspaceSessionApi } from '../common/ipc/window'
import type { FileResourceRef } from '../common/knowledge/file-resources'
import { formatArtifactMention } from '../common/mentions'
import { NOTICES } from '../common/sessions/notices'
import {
  type ScriptedRequest,
  startScriptedMessagesServer,
} from '../platform/agent-program/testing/scripted-messages-server'
import { apiOf } from './bridge'
import { chatJourney, openPartner } from './chat'
import { connectOwnModel } from './own-model'
import type { Machine } from './program'

/**
 * Call it once for each machine: creating the folder of originals fails when it already exists.
 * The API handles belong to the page given here, so a reload has to come first.
 */
async function openDesk(page: Page, machine: Machine) {
  const ai = apiOf<AiApi>(page, 'aiApi')
  const partners = apiOf<WorkspaceSessionApi>(page, 'workspaceSessionApi')
  const wkpCode = (await partners.list())[0]?.wkpCode ?? expect.fail('There is no partner.')
  const originals = join(machine.folder, 'originals')
  mkdirSync(originals)
  // Writing the same name again replaces the earlier original, which the second journey does with
  // a.txt.
  const put = (name: string, content: string | Buffer) => {
    writeFileSync(join(originals, name), content)
    return join(originals, name)
  }
  return {
    ai,
    partners,
    wkpCode,
    originals,
    put,
    begin: async () => (await ai.createLocalProductTaskSession({ wkpCode })).id,
    /** Gives the last thing said, when the turn has ended. */
    async send(sessionId: string, prompt: string, files: Record<string, string | Buffer> = {}) {
      const storedAttachments = []
      // One after the other, so the attachments keep the order of the record. A refused file fails
      // the test by name instead of being left out.
      for (const [name, content] of Object.entries(files)) {
        const upload = await ai.inspectUploadFile(put(name, content), { explicitSelection: true })
        storedAttachments.push(await ai.storeAttachment(sessionId, upload ?? expect.fail(`${name} was refused.`)))
      }
      await ai.followUpLocalProductTask({ sessionId, prompt, storedAttachments })
      return (await ai.getSession(sessionId))?.messages.at(-1)?.content
    },
  }
}

const made = (name: string) => readFileSync(join(import.meta.dirname, 'documents', name))
const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'teal' } })
    .png()
    .toBuffer()
/** With as many bytes as a camera gives. */
const photo = () => {
  // Noise hardly compresses, whereas a plain colour would shrink to almost nothing as PNG. 900 ×
  // 700 pixels with three channels are 1,890,000 bytes before compression.
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
  return sharp({ create: { width: 900, height: 700, channels: 3, background: 'teal', noise } })
    .png()
    .toBuffer()
}

chatJourney('the practice model reads what it is given, and again what it delivered', async (page, machine) => {
  const { partners, wkpCode, put, begin, send } = await openDesk(page, machine)
  const sessionId = await begin()
  const answer = await send(sessionId, '整理一下', {
    '便条.txt': '明天开会',
    // "名称,数量" in GB18030.
    '库存.csv': Buffer.from('c3fbb3c62ccafdc1bf0a612c310a', 'hex'),
    '照片.png': await photo(),
    '合同.pdf': made('no-fonts.pdf'),
    '报告.docx': made('python.docx'),
    '订单.xlsx': made('python.xlsx'),
    '发布.pptx': made('slides.pptx'),
    '坏的.docx': 'PK\x03\x04\0 no archive',
  })
  // Each readable file contributes words of its own. The last two entries stand for the broken
  // archive, which must be reported and not stop the rest, and for the delivered file.
  const words = [
    '明天开会',
    '名称,数量',
    '图片收到了',
    '一百万元',
    '季度报告',
    '张三',
    '发布计划',
    '没有读出来',
    '已经写进',
  ]
  for (const word of words) expect(answer).toContain(word)

  const [delivery] = await apiOf<WorkspaceContentApi>(page, 'workspaceContentApi').listDeliveries({ sessionId })
  const artifactId = delivery?.artifactId ?? expect.fail('Nothing was delivered.')
  const mention = { artifactId, title: '整理', kind: 'markdown', source: 'artifact' } as const
  // A new conversation has none of the files, so the words can only come through the mention of
  // the delivered artifact.
  expect(await send(await begin(), `看看 ${formatArtifactMention(mention)}`)).toContain('明天开会')
  // As a material of the partner it gets an id of its own, and the title is that of the file, not
  // the one used in the mention.
  const material = await partners.addMaterialFromArtifact(wkpCode, artifactId)
  expect(material.title).toBe('文件整理.md')
  const token = formatArtifactMention({ ...mention, artifactId: material.id, source: 'material' })
  expect(await send(await begin(), `看看 ${token}`)).toContain('明天开会')
  // The content is a mere dash, so the refusal comes from the name.
  await expect(partners.addMaterialFromPath(wkpCode, { sourcePath: put('own.key', '-') })).rejects.toThrow('sensitive')
})

chatJourney('a question about a file is answered, also in a branch and after its loss', async (page, machine) => {
  const { ai, begin, send } = await openDesk(page, machine)
  const asked = await begin()
  // The three files share one name, so each answer has to come from the newest. The first six
  // characters are looked for: “plain ”, “pear,1” and “{"long”. The last file has 70,011
  // characters.
  for (const text of ['plain words\n', 'pear,1\nplum,2\nfig,3\nlime,4\n', `{"long":"${'x'.repeat(70_000)}"}`]) {
    expect(await send(asked, 'What is in this file?', { 'a.txt': text })).toContain(text.slice(0, 6))
  }
  // Taken after three questions, and used twice: to choose where to branch, and later to find the
  // stored files.
  const { workspaceId, messages } = (await ai.getSession(asked)) ?? expect.fail('The conversation is gone.')
  // The message at index 1 ends the first exchange, so the branch knows only the first file and
  // has to answer from that.
  const branch = await ai.createSession(workspaceId, {
    branchFromSessionId: asked,
    branchFromMessageId: messages[1]?.id,
  })
  expect(await send(branch.id, '再念一遍')).toContain('plain words')
  expect(await send(asked, '看看排版')).toContain('mermaid')
  // Deletes the stored copies behind the program's back. Without the force option a missing path
  // would throw, so this also proves that each copy was there.
  for (const { attachments = [] } of messages) {
    for (const { storedPath } of attachments) rmSync(storedPath)
  }
  // The conversation still refers to the lost files, and the turn must be answered all the same.
  expect(await send(asked, '还在吗')).toContain('还在吗')
})

/**
 * The list is JSON on the single line after the tag, as the dot stops at a line end. Without a tag
 * the result is an empty list.
 */
const resourcesIn = ({ lastText }: ScriptedRequest): FileResourceRef[] =>
  JSON.parse(/<file-resources>\n(.*)/.exec(lastText)?.[1] ?? '[]').map(
    ({ resource }: { resource: FileResourceRef }) => resource,
  )

chatJourney('a model gets read-only copies for one turn, and never the originals', async (page, machine) => {
  // Beside the conversations, the program asks for titles and for things to remember.
  const aside = { when: ({ toolNames }: ScriptedRequest) => toolNames.length === 0, text: 'NO_MEMORY' }
  // Twenty replies kept for requests without tools, so that titles and memories cannot use up
  // those meant for a turn.
  const model = await startScriptedMessagesServer(...Array(20).fill(aside))
  try {
    await connectOwnModel(machine, model.url)
    await page.reload()
    await openPartner(page)
    const { ai, partners, wkpCode, originals, put, begin, send } = await openDesk(page, machine)
    // Skips the side requests, which may arrive after the turn and would otherwise be taken for
    // its last request.
    const last = () =>
      model.requests.findLast(request => !aside.when(request)) ?? expect.fail('The model was not asked.')
    const call = (name: string, input: Record<string, unknown>) => ({ name, input })
    // The second conversation is needed later, to ask for a file that belongs to the first.
    const [sessionId, other] = [await begin(), await begin()]

    let copies: FileResourceRef[] = []
    // A function, because the path of the copy is known only once the request has arrived. The
    // reply after it answers the request that brings the tool results.
    model.reply(request => {
      copies = resourcesIn(request)
      const file_path = copies[0]?.inputPath
      const tools = [call('Read', { file_path }), call('Bash', { command: `cat ${file_path}` })]
      return { tools: [...tools, call('Write', { file_path, content: 'changed' })] }
    }, 'Read.')
    await send(sessionId, 'Look', { 'notes.txt': 'first words', 'screen.png': await picture(2_500, 1_000) })
    const [{ id: resourceId, inputPath = '' } = expect.fail('No file arrived.')] = copies
    // In the order of the calls: reading and printing the copy succeed, writing to it is an error.
    expect(last().toolResults.map(({ is_error }) => is_error === true)).toEqual([false, false, true])
    // Once from the Read tool and once from the command.
    expect(last().lastText).toMatch(/first words[\s\S]*first words/)
    // The refused write left the content as it was.
    expect(readFileSync(inputPath, 'utf8')).toBe('first words')
    const sent = JSON.stringify(model.requests.map(({ body }) => body))
    // Looks through all requests so far, side requests included, for the folder of the originals.
    expect(sent).not.toContain(originals)
    const image = Buffer.from(/"data":"([^"]+)"/.exec(sent)?.[1] ?? '', 'base64')
    // The longer side is brought down to 2000 pixels: 2500 × 1000 times 0.8 gives 2000 × 800.
    expect(await sharp(image).metadata()).toMatchObject({ format: 'jpeg', width: 2000, height: 800 })

    model.reply('Again.')
    await send(sessionId, 'Once more')
    // A copy lasts for one turn. The next turn gets another under a new path, with the same
    // content.
    expect(existsSync(inputPath)).toBe(false)
    expect(readFileSync(resourcesIn(last())[0]?.inputPath ?? '', 'utf8')).toBe('first words')
    // Both files still stand in the conversation, once.
    expect(last().lastText).not.toContain('first words')
    expect(JSON.stringify(last().body).match(/"type":"image"/g)).toHaveLength(1)

    const material = await partners.addMaterialFromPath(wkpCode, { sourcePath: put('prices.txt', 'nine yuan') })
    // The order of the calls matters, since the expected results below are compared by position.
    // The first asks for a resource of the other conversation and must be denied; the rest find a
    // material by search, by id and by its path in the library.
    model.reply(
      {
        tools: [
          call('mcp__session__file_resource_inspect', { resourceId }),
          call('mcp__workspace__material_search', { query: 'prices' }),
          call('mcp__workspace__material_get', { materialId: material.id }),
          call('Read', { file_path: material.libraryPath }),
        ],
      },
      'Found.',
    )
    await send(other, 'Search', { 'own.txt': 'own words' })
    expect(last().toolResults.map(({ content }) => JSON.stringify(content))).toEqual(
      ['FILE_RESOURCE_SCOPE_DENIED', material.id, material.libraryPath, 'nine yuan'].map(text =>
        expect.stringContaining(text),
      ),
    )

    // Partners have no tool for handing a file over; the sessions of a plain workspace do.
    const { id: workspaceId } = await ai.createWorkspaceAtPath('Plain', join(machine.folder, 'plain'))
    // Allowed everything, so handing the message over does not wait for a permission.
    const sender = await ai.createSession(workspaceId, { permissionMode: 'allow-all', systemPromptPreset: 'default' })
    const receiver = await ai.createSession(workspaceId)
    // Passes on the path of the sender's own copy, which is read from the request of that turn.
    const handOver = (request: ScriptedRequest) => {
      const attachments = [{ path: resourcesIn(request)[0]?.inputPath }]
      return {
        tools: [call('mcp__session__send_agent_message', { sessionId: receiver.id, message: 'For you', attachments })],
      }
    }
    // The request for a title quotes the message too, but has no tools.
    const isHandedOver = ({ lastText, toolNames }: ScriptedRequest) =>
      toolNames.length > 0 && lastText.includes('For you')
    // The receiver's turn runs apart from the sender's, so its request may come before or after
    // the one answered with “Sent.”. The condition ties the reply to the right one.
    model.reply({ when: isHandedOver, text: 'Thanks.' }, handOver, 'Sent.')
    await send(sender.id, 'Pass it on', { 'gift.txt': 'handed over' })
    // Sending waits only for the sender's turn, so the receiver's request has to be polled for.
    await expect.poll(() => model.requests.find(isHandedOver)?.lastText).toContain('handed over')

    // Sent along with each further message, a refused picture would end the conversation.
    const blind = await begin()
    // The first reply refuses the turn with the picture, the second answers the next message.
    model.reply({ status: 400, error: 'This model does not support image input' }, 'Hello.')
    await send(blind, 'Look', { 'dot.png': await picture(10, 10) })
    expect(await send(blind, 'Hello')).toBe('Hello.')
    expect(JSON.stringify(last().body)).not.toContain('"type":"image"')

    expect(await send(sessionId, '/compact keep the names')).toBe(NOTICES.compacted)
    // The words behind the command have to reach the model as the end of a request.
    expect(model.requests.some(({ lastText }) => lastText.endsWith('Also mind: keep the names'))).toBe(true)

    // Lists the user folder afresh on each call, with relative paths, so a directory named after
    // the conversation is found as well as a file.
    const left = () => readdirSync(join(machine.folder, 'user'), { recursive: true, encoding: 'utf8' })
    const transcripts = () => left().filter(name => name.endsWith('.jsonl'))
    const { length } = transcripts()
    await ai.deleteSession(sessionId)
    expect(left().filter(name => name.includes(sessionId))).toEqual([])
    // Exactly one transcript goes, so the other conversations keep theirs.
    expect(transcripts()).toHaveLength(length - 1)
    expect(model.refusals).toEqual([])
  } finally {
    await model.close()
  }
})
