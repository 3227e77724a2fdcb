/*
 * Tests the local knowledge library from both sides: files that a person imports for a partner,
 * and documents that a model files through its tools. The first test imports good and bad files
 * through a replaced file chooser, asks for a word from each good one, then kills the program
 * during an import and goes on with a copy of its data. The second scripts a model that tries to
 * file four paths of a plain workspace, of which only one is accepted, and then searches.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import type { AiApi, WorkspaceSessionApi } from '../common/ipc/window'
import type { KnowledgeImportOptions } from '../common/knowledge/records'
import { pdfOf, zipOf } from '../main/knowledge/extraction/testing'
import {
  type ScriptedRequest,
  startScriptedMessagesServer,
} from '../platform/agent-program/testing/scripted-messages-server'
import { build } from '../scripts/build.mjs'
import { apiOf } from './bridge'
import { answered, button, chatJourney, openPartner, say, signIn } from './chat'
import { untilNothingWrites } from './direct-chat'
import { connectOwnModel } from './own-model'
import { Machine } from './program'

const made = (name: string) => readFileSync(join(import.meta.dirname, 'documents', name))

/** A script takes the place of the file chooser, and picks what the test has put down. */
function installChooser(machine: Machine): void {
  const bin = join(machine.folder, 'bin')
  mkdirSync(join(machine.folder, 'picked'))
  mkdirSync(bin)
  writeFileSync(join(bin, 'zenity'), `#!/bin/sh\ncat '${join(machine.folder, 'choice')}'\n`, { mode: 0o755 })
  // The folder goes to the front of PATH, so this script is found before an installed zenity. It
  // reads the choice anew at each call, so a test can change the selection between imports.
  Object.assign(machine.environment, { PATH: bin + delimiter + process.env.PATH, DISPLAY: ':77' })
}

async function openDesk(page: Page, machine: Machine) {
  await openPartner(page)
  const ai = apiOf<AiApi>(page, 'aiApi')
  const partners = apiOf<WorkspaceSessionApi>(page, 'workspaceSessionApi')
  const wkpCode = (await partners.list())[0]?.wkpCode ?? expect.fail('There is no partner.')
  return {
    partners,
    wkpCode,
    sources: async () => (await partners.listKnowledgeLibrary(wkpCode)).uploaded.sources,
    /** Null makes a folder. */
    importFiles(files: Record<string, string | Uint8Array | null>, options?: KnowledgeImportOptions) {
      const paths = Object.entries(files).map(([name, content]) => {
        const path = join(machine.folder, 'picked', name)
        if (content === null) mkdirSync(path)
        else writeFileSync(path, content)
        return path
      })
      // The paths are joined by the unit separator, which the script passes on as the chooser's
      // output. They must be in place before the import starts, because that is what opens the
      // chooser.
      writeFileSync(join(machine.folder, 'choice'), paths.join('\u001f'))
      return partners.importKnowledgeFiles(wkpCode, options)
    },
    // Each question gets a session of its own, so an earlier answer can't supply the word that is
    // looked for. The mode is set before the prompt is sent, and the result is the content of the
    // last message.
    async ask(prompt: string, { explores = false, localKnowledgeFirst = false } = {}) {
      const { id: sessionId } = await ai.createLocalProductTaskSession({ wkpCode })
      if (explores) await ai.setSessionPermissionMode(sessionId, 'safe')
      await ai.followUpLocalProductTask({ sessionId, prompt, options: { localKnowledgeFirst } })
      return (await ai.getSession(sessionId))?.messages.at(-1)?.content
    },
  }
}

/**
 * Only the parts needed to reach one sheet: the workbook names a relationship, which leads to the
 * sheet holding the given rows.
 */
const workbook = (rows: string) =>
  zipOf({
    'xl/workbook.xml': '<sheet name="a" r:id="1"/>',
    'xl/_rels/workbook.xml.rels': '<Relationship Id="1" Target="worksheets/s.xml"/>',
    'xl/worksheets/s.xml': rows,
  })

const FILLER = '这是一段用来凑足长度的普通文字，没有别的意思。\n'

/**
 * Each file comes with a word that only a successful extraction can yield. FILLER has 24
 * characters, so the long text has 504,000 before its last words, and finding those shows that the
 * end was indexed too.
 */
const GOOD: Record<string, [content: string | Uint8Array, word: string]> = {
  // "名称,数量" in GB18030.
  '库存.csv': [Buffer.from('c3fbb3c62ccafdc1bf0a'.repeat(4), 'hex'), '名称'],
  '宽字.txt': [Buffer.from(`\uFEFF${FILLER}仓库钥匙`, 'utf16le'), '仓库钥匙'],
  '长篇.txt': [`${FILLER.repeat(21_000)}卷末的话`, '卷末的话'],
  '合同.pdf': [made('chromium.pdf'), '设备维护手册'],
  '报告.docx': [made('python.docx'), '段落结束'],
  '订单.xlsx': [made('python.xlsx'), '最后一行'],
  '发布.pptx': [made('slides.pptx'), '谢谢观看'],
}

/**
 * Each file comes with part of the reason it must be given. The order counts: files that are
 * imported but yield no text stand first, and those refused outright follow, because the test
 * lists the reasons that way. scan.pdf draws a rectangle and no text, and cut.pptx lacks the end
 * of the archive, where a ZIP keeps its directory.
 */
const BAD: Record<string, [content: string | Uint8Array | null, reason: string]> = {
  'swollen.docx': [zipOf({ 'word/document.xml': new Uint8Array(65 * 1024 * 1024) }), '大小限制'],
  'far-cell.xlsx': [workbook('<row><c r="ZZZZZZZ1"><v>1</v></c></row>'), '请拆分表格'],
  'broken.xlsx': ['no archive', 'Excel 本地解析子进程未成功完成'],
  'cut.pptx': [made('slides.pptx').subarray(0, 40_000), '文档提取失败'],
  'scan.pdf': [pdfOf(['0 0 9 9 re f']), '扫描版'],
  'endless.txt': ['x'.repeat(900_001), '大小限制'],
  'empty.txt': ['', '未提取到'],
  folder: [null, '不能导入文件夹'],
  'old.xls': ['-', '当前本地知识库支持'],
}

it('a partner finds what was imported, also after a crash and in a copy of its data', async () => {
  await build()
  const machine = await Machine.create()
  try {
    installChooser(machine)
    const page = await signIn(machine)
    let desk = await openDesk(page, machine)
    const { partners, wkpCode } = desk
    await partners.removeEnabledSource(wkpCode, 'workspace-knowledge')
    // Nothing has been imported yet, so the answer must not claim to come from the library.
    expect(await desk.ask('卷末的话', { localKnowledgeFirst: true })).not.toContain('本地知识库里')

    const files = Object.entries({ ...GOOD, ...BAD }).map(([name, [content]]) => [name, content])
    const { imported, failed } = await desk.importFiles(Object.fromEntries(files))
    const reasons = [
      ...imported.map(({ extractionReason }) => extractionReason),
      ...failed.map(({ message }) => message),
    ]
    // Good files have no reason and drop out here. What remains must match BAD one to one, so an
    // unexpected failure of a good file breaks the comparison as well.
    expect(reasons.filter(Boolean)).toEqual(Object.values(BAD).map(([, reason]) => expect.stringContaining(reason)))
    for (const [name, [, word]] of Object.entries(GOOD)) {
      const answer = await desk.ask(word, { localKnowledgeFirst: true })
      // The title is the first two characters of the name, such as 《库存》 for 库存.csv. Since no other
      // 《 may come between, the word has to belong to that document and not to the next one cited.
      expect(answer).toMatch(new RegExp(`《${name.slice(0, 2)}》[^《]*${word}`))
    }

    await button(page, '更多功能').click()
    await button(page, '本地知识').click()
    await say(page, '仓库钥匙在哪份文档里')
    await answered(page, '《宽字》')

    // With 3,000 pages each, the two files keep the extraction busy long enough for the kill to
    // hit it.
    const pages = (word: string) => pdfOf(Array(3_000).fill(`BT /F1 9 Tf 50 800 Td (${word}) Tj ET`))
    await desk.importFiles({ 'one.pdf': pages('one'), 'two.pdf': pages('two') }, { background: true })
    await machine.quit('SIGKILL')
    // Processes may outlive the killed program for a moment, and copying while they write could
    // give a mixed state.
    await untilNothingWrites(machine)
    const copy = join(machine.folder, 'elsewhere')
    cpSync(machine.userData, copy, { recursive: true, filter: path => path !== join(machine.userData, 'chromium') })
    // With the original content gone, an answer that still relied on a path into the old folder
    // would fail. Only the copy can serve the questions that follow.
    rmSync(join(machine.userData, 'content'), { recursive: true })
    machine.userData = copy

    // The old desk was bound to a page that died with the program, so a new one is needed. The
    // partner's code stays the same.
    desk = await openDesk(await machine.open(), machine)
    const states = async () => (await desk.sources()).map(({ extractionStatus }) => extractionStatus)
    // An interrupted import has to reach a final state after the restart, and not be shown as
    // processing forever.
    await expect.poll(states).not.toContain('processing')
    expect((await desk.sources()).find(({ title }) => title === 'two')?.extractionReason).toContain('导入被中断')
    expect(await desk.ask('查知识库：卷末的话 文档', { explores: true })).toContain('《长篇》')
    await machine.quit()
    expect(existsSync(join(copy, 'content/workspaces', wkpCode, 'knowledge/manifests/search-index.v2.json'))).toBe(true)
  } finally {
    await machine.remove()
  }
})

chatJourney('a model files documents of its workspace, and no others', async (page, machine) => {
  // Beside the conversations, the program asks for titles and for things to remember.
  const aside = { when: ({ toolNames }: ScriptedRequest) => toolNames.length === 0, text: 'NO_MEMORY' }
  const model = await startScriptedMessagesServer(...Array(5).fill(aside))
  try {
    await connectOwnModel(machine, model.url)
    await page.reload()
    await openPartner(page)
    const ai = apiOf<AiApi>(page, 'aiApi')
    // Partners only search. Filing is for the sessions of a plain workspace.
    const folder = join(machine.folder, 'plain')
    const { id: workspaceId } = await ai.createWorkspaceAtPath('Plain', folder)
    const { id: sessionId } = await ai.createSession(workspaceId, {
      permissionMode: 'allow-all',
      systemPromptPreset: 'default',
    })
    // Each file contains its own name, so a search for "price" would reveal any that was wrongly
    // filed. diary.md lands beside the workspace, and is tried both by its relative path and
    // through a link inside.
    for (const name of ['prices.md', 'credentials.json', '../diary.md'])
      writeFileSync(join(folder, name), `price ${name}`)
    symlinkSync(join(machine.folder, 'diary.md'), join(folder, 'link.md'))

    const call = (tool: string, input: Record<string, unknown>) => ({
      name: `mcp__workspace__knowledge_${tool}`,
      input,
    })
    const paths = ['prices.md', '../diary.md', 'link.md', 'credentials.json']
    const ingests = paths.map(sourcePath => call('ingest', { sourcePath }))
    // Three replies in a row: four filings at once, then a search with a lint, then the closing
    // words.
    model.reply({ tools: ingests }, { tools: [call('query', { question: 'price' }), call('lint', {})] }, 'Filed.')
    await ai.followUpLocalProductTask({ sessionId, prompt: 'File them' })
    // A tool's result arrives with the request after it. The first request has none and is
    // skipped, the second holds the four filings in the order of paths, and the third holds the
    // search and the lint.
    const [, filed, searched] = model.requests.filter(request => !aside.when(request))
    expect(filed?.toolResults.map(({ content }) => JSON.stringify(content))).toEqual(
      ['知识已写入', 'outside the', 'outside the', 'credential-like'].map(text => expect.stringContaining(text)),
    )
    expect(searched?.lastText).toMatch(/price prices\.md[\s\S]*"issueCount": 0/)
    expect(searched?.lastText).not.toMatch(/diary|credentials/)
  } finally {
    await model.close()
  }
})
