/*
 * Fills one partner with files, materials and two documents, then times its assets tab, typing in
 * the editor and the frames during an import. Setup goes through the page's own API, while most
 * times are taken by scripts inside the page, so that Playwright's round trips are not counted.
 * The steps share one running program and build on each other: the imports come before the
 * openings, and the frame measurement must be last because it gives up the page.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { WorkspaceSessionApi } from '../common/ipc/window'
import { apiOf } from '../tests/bridge'
import { inTemporaryFolder, type Measurement, median } from './measurement'
import { type RunningProgram, runProgram } from './running-program'

const FILES = 1000
const MATERIALS = 500
const POLLED_FILES = 50
const PARAGRAPH = `${'本周共巡检十二家门店，其中三家的价签与系统不符，已经通知店长改正。'.repeat(5)}\n\n`

/** The assets tab and the document editor of a partner that knows much, in the real program. */
export const measurePartnerPages = (): Promise<Measurement[]> =>
  inTemporaryFolder(async folder => {
    // A script takes the place of the file chooser.
    await mkdir(join(folder, 'bin'))
    // Prints whatever the choice file holds at that moment, so each import takes the files of the
    // latest call of choose. The mode makes it executable.
    await writeFile(join(folder, 'bin/zenity'), `#!/bin/sh\ncat '${join(folder, 'choice')}'\n`, { mode: 0o755 })
    const choose = async (name: string, count: number) => {
      const paths = Array.from({ length: count }, (_, number) => join(folder, `${name}-${number}.txt`))
      // Each file begins with its own path, so no two have the same content.
      for (const path of paths) await writeFile(path, `${path}\n${PARAGRAPH}`)
      await writeFile(join(folder, 'choice'), paths.join('\u001f'))
    }
    // The folder with the script stands first in PATH and is therefore found before an installed
    // zenity.
    const program = await runProgram(folder, 1, {
      PATH: join(folder, 'bin') + delimiter + process.env.PATH,
      DISPLAY: ':77',
    })
    try {
      const { page } = program
      page.setDefaultTimeout(180_000)
      await page.getByRole('button', { name: '的更多操作' }).first().click()
      await page.getByRole('menuitem', { name: '管理' }).click()
      await page.getByRole('heading', { name: '角色说明' }).waitFor()
      // Takes the part of the address before /manage: "/x/p1/manage" gives "p1".
      const wkpCode = /([^/]+)\/manage/.exec(page.url())?.[1] ?? ''
      const partners = apiOf<WorkspaceSessionApi>(page, 'workspaceSessionApi')
      await choose('资料', FILES)
      await partners.importKnowledgeFiles(wkpCode)
      await choose('素材', MATERIALS)
      await partners.importMaterialFiles(wkpCode)
      await partners.createKnowledgeDocument(wkpCode, { title: '空文档' })
      const { id } = await partners.createKnowledgeDocument(wkpCode, { title: '长文档' })
      // A paragraph has 5 × 33 characters and two line breaks, 167 in all, so 480 repeats give
      // 80,160 characters.
      const contentMarkdown = PARAGRAPH.repeat(Math.ceil(80_000 / PARAGRAPH.length))
      await partners.saveKnowledgeDocument(wkpCode, id, { contentMarkdown })

      const openings: number[] = []
      for (let run = 0; run < 3; run++) openings.push(await openAssets(page))
      // A ratio cancels the speed of the machine: 30 ms against 20 ms gives 1.5.
      const keys = (await timeKey(page, '长文档')) / (await timeKey(page, '空文档'))
      await choose('新资料', POLLED_FILES)
      // Stays after everything that needs the page, since unwatched closes the connection to it.
      const frame = await worstFrameOfImport(program)
      return [
        { name: 'a key in 80,000 characters, against one in an empty document', value: keys, limit: 2, unit: 'times' },
        {
          name: `assets tab with ${FILES} files and ${MATERIALS} materials`,
          value: median(openings),
          limit: 500,
          unit: 'ms',
        },
        { name: 'worst frame there while an import is polled', value: frame, limit: 50, unit: 'ms' },
      ]
    } finally {
      // Runs before the temporary folder is removed, also when a step fails.
      await program.quit()
    }
  })

/**
 * Selects the other tab first, so that each run really opens the assets tab. The script then
 * presses the first unselected tab and looks once a frame until both lists have an entry; the
 * timeout lets that frame be drawn before the clock is read.
 */
async function openAssets(page: Page): Promise<number> {
  await page.getByRole('tab', { name: '角色与人设' }).click()
  await page.getByRole('heading', { name: '角色说明' }).waitFor()
  return page.evaluate<number>(`new Promise(resolve => {
    const start = performance.now()
    document.querySelector('[role="tab"][aria-selected="false"]').dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
    const look = () => {
      const stands = document.querySelector('[aria-label="上传文件"] li') && document.querySelector('[aria-label="素材库"] [aria-label="打开素材"]')
      if (stands) setTimeout(() => resolve(performance.now() - start))
      else requestAnimationFrame(look)
    }
    look()
  })`)
}

/** From the key until its letter is drawn. */
async function timeKey(page: Page, title: string): Promise<number> {
  await page.getByRole('button', { name: title, exact: true }).click()
  const text = page.getByRole('textbox', { name: '文档正文' })
  await text.focus()
  // Listens on the focused element, hence the focus call before it. An event's timeStamp and
  // performance.now() share one clock, so their difference also includes the time the key waited
  // for a busy page.
  await page.evaluate(`{
    window.keyTimes = []
    document.activeElement.addEventListener('keydown', ({ timeStamp }) =>
      requestAnimationFrame(() => setTimeout(() => keyTimes.push(performance.now() - timeStamp))))
  }`)
  await page.keyboard.type('a'.repeat(60), { delay: 60 })
  const times = await page.evaluate<number[]>('keyTimes')
  // The editor must be gone before the next document is opened, or its text box could be taken for
  // the new one.
  await page.keyboard.press('Escape')
  await text.waitFor({ state: 'detached' })
  return median(times)
}

async function worstFrameOfImport({ page, unwatched }: RunningProgram): Promise<number> {
  await page.getByRole('button', { name: '导入知识文件' }).click()
  await page.getByRole('button', { name: '选择文件' }).click()
  await page.getByText('个解析中').waitFor()
  // Past the notice's entrance.
  await pause(500)
  // Watches for five seconds and keeps the longest gap between two frames: looks at 0, 16 and 90
  // ms give 74.
  return unwatched<number>(`new Promise(resolve => {
    const start = performance.now()
    let last = start
    let worst = 0
    const look = () => {
      const now = performance.now()
      worst = Math.max(worst, now - last)
      last = now
      if (now - start < 5000) requestAnimationFrame(look)
      else resolve(worst)
    }
    look()
  })`)
}
