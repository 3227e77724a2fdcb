/*
 * Follows files from a scripted model turn to the user's folders and back into the page. Messages
 * go through the chat as a user sends them, while the page's API and the disk show what was
 * delivered. The journeys edit, remove or rename the user's files between turns and expect those
 * edits to survive, with newer versions put beside them. Settings reach the program by its
 * environment, so a change of them takes a restart.
 */
import { once } from 'node:events'
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, vi } from 'vitest'
import type { DeliverySummary } from '../common/content/delivery'
import { answered, chatJourney, conversation, openPartner, say } from './chat'
import type { Machine } from './program'

/**
 * The call is source text placed into a page expression, where it can use sessionId. That is the
 * first session in the list, so these journeys work with that one.
 */
const inSession = <T>(page: Page, call: string) =>
  page.evaluate<T>(`aiApi.getSessions().then(([{ id: sessionId }]) => ${call})`)
const deliveries = (page: Page) =>
  inSession<DeliverySummary[]>(page, 'workspaceContentApi.listDeliveries({ sessionId })')

async function findAll(folder: string, ending: string): Promise<string[]> {
  const paths = await readdir(folder, { recursive: true })
  // Paths are relative to the folder when they are compared. The ending "/data" therefore matches
  // "a/data", but neither "a/mydata" nor a "data" directly inside the folder.
  return paths.filter(path => path.endsWith(ending)).map(path => join(folder, path))
}
const inUserFolders = (machine: Machine, ending: string) => findAll(join(machine.folder, 'home/Korvane'), ending)

/** Answers like both real services, and refuses whatever comes with the key "picky". */
async function startImageService(): Promise<string> {
  const server = createServer((request, response) => {
    if (request.method === 'GET') return response.end(Buffer.from('89504e470d0a1a0a', 'hex'))
    if (request.headers.authorization === 'Bearer picky') {
      return response.writeHead(400).end('{"code":"DataInspectionFailed","message":"content safety policy"}')
    }
    // One body holds both answer shapes: the list under data and the message under output. Each
    // names two pictures, so an accepted request adds two deliveries. The handler can read url,
    // though it is assigned further down, because no request comes before the caller has the
    // address.
    const content = [1, 2].map(number => ({ image: `${url}/${number}.png`, url: `${url}/${number}.png` }))
    response.end(JSON.stringify({ data: content, output: { choices: [{ message: { content } }] } }))
  })
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return url
}

chatJourney('delivers a note and pictures, and keeps them all', async (firstPage, machine) => {
  let page = firstPage
  await say(page, '画一张图')
  // With no image provider set, the answer names the setting and nothing is delivered.
  await answered(page, 'DRELLIS_IMAGE_PROVIDER=mock')
  expect(await deliveries(page)).toEqual([])

  // The listener and the watch are in place before the message is sent, so the event cannot pass
  // unheard.
  await page.evaluate('window.heard = []; void workspaceContentApi.onChanged(({ action }) => heard.push(action))')
  await inSession(page, 'workspaceContentApi.watch(sessionId)')
  await say(page, '写一个文件')
  await answered(page, '文件写好了')
  await expect.poll(() => page.evaluate('heard')).toContain('artifact.available')
  expect(await deliveries(page)).toMatchObject([{ displayName: '练习笔记.md', status: 'available' }])
  // The note lies in the user's folder under its own name, and a second copy under published with
  // a name that ends in "_.md". If either is not found, the empty default makes the checks below
  // fail.
  const [note = '', copy = ''] = [
    ...(await inUserFolders(machine, '练习笔记.md')),
    ...(await inUserFolders(machine, '_.md')),
  ]
  expect(copy).toContain('Korvane/published/')
  expect(await readFile(copy, 'utf8')).toBe(await readFile(note, 'utf8'))

  const DRELLIS_IMAGE_BASE_URL = await startImageService()
  // The counts are running totals: the note and two pictures make 3, two more make 5, then 7. The
  // refused request adds nothing, so the total stays at 7.
  const tries: [provider: string, key: string, answer: string, deliveries: number][] = [
    ['mock', '', '两张图片都生成好了', 3],
    ['openai', 'right', '两张图片都生成好了', 5],
    ['qwen', 'right', '两张图片都生成好了', 7],
    ['qwen', 'picky', '这张图片无法生成，请换一种描述。', 7],
  ]
  for (const [DRELLIS_IMAGE_PROVIDER, key, answer, count] of tries) {
    // The program is started anew for each provider. As the counts include earlier deliveries,
    // this also shows that they outlast a restart.
    await machine.quit()
    machine.environment = {
      DRELLIS_IMAGE_PROVIDER,
      DRELLIS_IMAGE_BASE_URL,
      OPENAI_API_KEY: key,
      DRELLIS_IMAGE_API_KEY: key,
    }
    page = await machine.open()
    await openPartner(page)
    await say(page, '画一张图')
    await expect.poll(() => deliveries(page)).toHaveLength(count)
    await answered(page, answer)
  }
  // Three successful tries gave 6 pictures, and each is found twice, like the note and its copy:
  // 12.
  expect(await inUserFolders(machine, '.png')).toHaveLength(12)
  expect(await readFile(note, 'utf8')).toContain('练习笔记')

  // The agent has not seen what the user has made of its note.
  await writeFile(note, '我的修改')
  await say(page, '写一个文件')
  await answered(page, '练习笔记 2.md')
  expect(await readFile(note, 'utf8')).toBe('我的修改')
  expect(await inUserFolders(machine, '练习笔记 2.md')).toHaveLength(1)
})

chatJourney(
  'asks once for a result that the model forgot to present, and reads an attachment',
  async (page, machine) => {
    const { switches } = machine.cloud
    await say(page, '你好')
    await answered(page, '接入真实的模型')
    // The greeting before this line starts a session, whose data folder is then on disk for the
    // scripted paths.
    const [data = ''] = await findAll(join(machine.userData, 'runtime/work'), '/data')
    const file_path = join(data, '结果.md')
    // The replies are played in order. The second ends the turn without presenting the file, so
    // the program must ask again to reach the third, and both that text and the request have to
    // stay out of the conversation.
    switches.playModel('整理结果', [
      { tools: [{ name: 'Write', input: { file_path, content: '# 结果' } }] },
      { text: '这句话不该出现。' },
      { tools: [{ name: 'mcp__workspace__present_files', input: { paths: [file_path] } }] },
      { text: '结果已经交给您。' },
    ])
    await say(page, '整理结果')
    await answered(page, '结果已经交给您。')
    expect(await conversation(page).innerText()).not.toMatch(/不该出现|system_delivery_check/)
    const [delivered = expect.fail('Nothing was delivered.')] = await inUserFolders(machine, '结果.md')

    // The user edits it. The next version is presented twice in one response, beside a file from outside.
    await writeFile(delivered, '我的修改')
    await writeFile(file_path, '# 第二版')
    // Three calls go out in one response: the same file twice, then the Node executable, which
    // lies outside the session's folders.
    const paths = [file_path, file_path, process.execPath]
    switches.playModel('再来一版', [
      { tools: paths.map(path => ({ name: 'mcp__workspace__present_files', input: { paths: [path] } })) },
    ])
    // Keyed to the words of the refusal, so the answer awaited below shows that the outside file
    // was turned down.
    switches.playModel('Final file escapes authorized source locations', [{ text: '第二版也好了。' }])
    await say(page, '再来一版')
    await answered(page, '第二版也好了。')
    expect(await readFile(delivered, 'utf8')).toBe('我的修改')
    expect(await readFile(delivered.replace('.md', ' (2).md'), 'utf8')).toBe('# 第二版')
    // One published copy for each of the two versions: presenting the same file twice made no
    // third.
    expect(await inUserFolders(machine, '_.md')).toHaveLength(2)

    const attached = join(machine.folder, '订单.txt')
    await writeFile(attached, '三十七张订单')
    // JSON.stringify turns the path into a quoted literal, as the call is evaluated as source
    // text.
    await inSession(
      page,
      `aiApi.inspectUploadFile(${JSON.stringify(attached)}, { explicitSelection: true })
      .then(upload => aiApi.storeAttachment(sessionId, upload))`,
    )
    // Asked for after the attachment is stored, so that the head revision is one that holds it.
    const [{ worksetId, headRevisionId: revisionId }] = await inSession<[Record<string, string>]>(
      page,
      'workspaceContentApi.listWorksets(sessionId)',
    )
    switches.playModel('看看附件', [{ tools: [{ name: 'mcp__workspace__content_list', input: {} }] }])
    // Each script is keyed to what the tool before it returns: the listing leads to the read, and
    // the file's words lead to the final answer. That answer thus appears only if the content
    // reached the model.
    switches.playModel('uploaded-file', [
      { tools: [{ name: 'mcp__workspace__content_read', input: { worksetId, revisionId, path: '订单.txt' } }] },
    ])
    switches.playModel('三十七张订单', [{ text: '附件读到了。' }])
    await say(page, '看看附件')
    await answered(page, '附件读到了。')
  },
)

chatJourney('each card opens what the user has', async (first, machine) => {
  let page = first
  const opened = join(machine.folder, 'opened')
  async function restart() {
    await machine.quit()
    // The folder with the substitute xdg-open comes first in PATH, so the program finds that one
    // before the system's.
    machine.environment = { PATH: `${join(machine.folder, 'bin')}:${process.env.PATH}`, DISPLAY: ':99' }
    page = await machine.open()
    await openPartner(page)
  }
  await mkdir(join(machine.folder, 'bin'))
  // Copies the file it is given to a known place, so the test can read what the system's program
  // would have received.
  await writeFile(join(machine.folder, 'bin/xdg-open'), `#!/bin/sh\ncp "$1" '${opened}'\n`, { mode: 0o755 })
  await restart()

  /** The newest card of this name: what its preview shows, and what the system's program for it gets. */
  async function open(name: string) {
    const sidebar = page.getByRole('complementary', { name: '侧边栏' })
    const back = sidebar.getByRole('button', { name: '产物列表' })
    if (await back.isVisible()) await back.click()
    await conversation(page)
      .getByRole('button', { name: `打开 ${name}` })
      .last()
      .click()
    // Without this, the wait below could succeed with the text of an earlier call.
    await rm(opened, { force: true })
    await sidebar.getByRole('button', { name: '本地打开' }).click()
    // An empty text counts as a failure and is tried again, since the copy may exist before its
    // content is written.
    const text = await vi.waitFor(async () => (await readFile(opened, 'utf8')) || expect.fail('Nothing was opened.'))
    await sidebar.getByText(text).waitFor()
    return text
  }

  await say(page, '你好')
  await answered(page, '接入真实的模型')
  const [data = ''] = await findAll(join(machine.userData, 'runtime/work'), '/data')
  // Keyed by aggregate, so a repeated event for one delivery counts once. The record lives in the
  // page and is gone after a restart, so deliver has to be called before the next one.
  await page.evaluate(
    `window.heard = {}; void workspaceContentApi.onChanged(({ action, aggregateId }) => {
      if (action === 'artifact.available') heard[aggregateId] = action
    })`,
  )
  let delivered = 0
  async function deliver(request: string, files: Record<string, string>) {
    const paths = Object.keys(files).map(name => join(data, name))
    for (const [name, text] of Object.entries(files)) await writeFile(join(data, name), text)
    machine.cloud.switches.playModel(request, [
      { tools: [{ name: 'mcp__workspace__present_files', input: { paths } }] },
      { text: `${request}：已经交给您。` },
    ])
    await say(page, request)
    await answered(page, `${request}：已经交给您。`)
    // The notice of a delivery brings the list of files forward, also over a preview.
    delivered += paths.length
    await expect.poll(() => page.evaluate('Object.keys(heard)')).toHaveLength(delivered)
  }
  await deliver('写出报告和计划', { '报告.md': '报告初稿', '计划.md': '春季计划' })
  const [report = ''] = await inUserFolders(machine, '报告.md')
  await writeFile(report, '我改过的报告')
  expect(await open('报告.md')).toBe('我改过的报告')

  await deliver('报告再短一点', { '报告.md': '短报告' })
  // The card shows the new version, while the file that the user edited keeps its text.
  expect([await open('报告.md'), await readFile(report, 'utf8')]).toEqual(['短报告', '我改过的报告'])
  // With the user's file gone, the card still has to open the delivered text.
  await rm(join(dirname(report), '计划.md'))
  expect(await open('计划.md')).toBe('春季计划')

  // Now every path in the user's folder has changed, and the restart leaves the program with only
  // what it keeps on disk.
  await rename(dirname(report), `${dirname(report)} 旧`)
  await restart()
  await page.getByText('写出报告和计划').first().click()
  expect([await open('报告.md'), await open('计划.md')]).toEqual(['短报告', '春季计划'])
})
