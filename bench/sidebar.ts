/*
 * Measures the chat page of a partner with 500 delivered files: opening a long preview, and the
 * frames and sidebar changes while an answer is streamed. The model's replies are scripted through
 * the cloud's switches, so each conversation runs the same way. The steps depend on their order:
 * the deliveries fill the sidebar, the previews need the report's conversation open, and the
 * answer is streamed first with the sidebar open and then with it closed.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Measurement, median } from './measurement'
import { type RunningProgram, runProgram } from './running-program'

const DELIVERIES = 500
const IN_ONE_CALL = 32
const PATIENCE_MS = 180_000
const SECTION =
  '## 门店情况\n\n本周共巡检 **12 家**门店，其中三家的价签与系统不符，已经通知店长在周五之前改正。\n\n- 华东：已完成\n- 华南：进行中\n\n'

/** The chat page of a partner that has delivered much, with the sidebar open, in the real program. */
export async function measureSidebar(): Promise<Measurement[]> {
  // Makes its own folder rather than using inTemporaryFolder, and retries the removal up to 20
  // times instead of 5.
  const folder = await mkdtemp(join(tmpdir(), 'korvane-sidebar-'))
  const program = await runProgram(folder)
  try {
    program.page.setDefaultTimeout(PATIENCE_MS)
    await program.page.getByRole('button', { name: '开始任务', exact: true }).first().click()
    await say(program, '你好', [{ text: '您好。' }], '您好。')
    await deliver(program)
    const previews: number[] = []
    for (let run = 0; run < 5; run++) previews.push(await openPreview(program))
    const open = await stream(program, 1)
    await program.page.getByRole('button', { name: '右侧栏' }).click()
    const closed = await stream(program, 2)
    // A limit of 0 means that a single change in the sidebar already marks the line.
    return [
      { name: 'from a card to the preview of 50 KB of Markdown', value: median(previews), limit: 150, unit: 'ms' },
      { name: `worst frame of an answer beside ${DELIVERIES} deliveries`, value: open.frame, limit: 50, unit: 'ms' },
      { name: 'the same with the sidebar closed', value: closed.frame, limit: 50, unit: 'ms' },
      { name: 'changes in the sidebar while an answer is written', value: open.changes, limit: 0, unit: 'times' },
    ]
  } finally {
    // The program must have ended before its folder is removed.
    await program.quit()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
}

type Replies = Parameters<RunningProgram['cloud']['switches']['playModel']>[1]

/**
 * Sends a text and waits for the scripted answer. The replies are set before the message goes out.
 * The end must not be on the page already, or the wait would finish too early, and it must hold no
 * single quote, since it is put into a quoted script.
 */
async function say({ page, cloud }: RunningProgram, text: string, replies: Replies, end: string) {
  cloud.switches.playModel(text, replies)
  await page.getByRole('region', { name: '消息输入' }).getByRole('textbox').fill(text)
  await page.keyboard.press('Enter')
  // Seldom, and not by role: looking takes the page's time.
  const hasEnded = `document.querySelector('[aria-label="发送"]') && document.body.textContent.includes('${end}')`
  const deadline = Date.now() + PATIENCE_MS
  while (!(await page.evaluate(`Boolean(${hasEnded})`))) {
    if (Date.now() > deadline) throw new Error(`No answer to "${text}".`)
    await pause(500)
  }
}

/** The long text comes last, in the conversation that stays open. */
async function deliver(program: RunningProgram) {
  const { page } = program
  // Uses the first partner of the list. Its workspace has to exist by now, because rootPath is
  // read from the result directly.
  const folder = await page.evaluate<string>(
    'workspaceSessionApi.list().then(([{ wkpCode }]) => workspaceSessionApi.findSessionWorkspace(wkpCode)).then(found => found.rootPath)',
  )
  const present = (paths: string[]) => ({ name: 'mcp__workspace__present_files', input: { paths } })
  // 499 records, which together with the report below make 500 deliveries.
  const paths = Array.from({ length: DELIVERIES - 1 }, (_, number) => join(folder, `记录-${number}.txt`))
  for (const path of paths) await writeFile(path, path)
  const tools = []
  // Each splice takes up to 32 paths off the list until it is empty: 15 full calls and one with
  // the remaining 19.
  while (paths.length > 0) tools.push(present(paths.splice(0, IN_ONE_CALL)))
  await say(program, '交出记录', [{ tools }, { text: '记录都在。' }], '记录都在。')

  const report = join(folder, '周报.md')
  // Counted in bytes, as a Chinese character takes three in UTF-8. A section has 178, so 281 of
  // them make 50,018.
  await writeFile(report, SECTION.repeat(Math.ceil(50_000 / Buffer.byteLength(SECTION))))
  await page.getByRole('button', { name: '开始新任务' }).first().click()
  await say(program, '交出周报', [{ tools: [present([report])] }, { text: '周报在此。' }], '周报在此。')
  // The button reads 495 once the sidebar knows the deliveries of both conversations, so the
  // measurements start from a full list.
  await page.getByRole('button', { name: `展开更多（${DELIVERIES - 5}）` }).waitFor()
}

/**
 * The click happens inside the page, so Playwright's own search is not timed. A list item stands
 * for the rendered Markdown, as each section ends in a list.
 */
async function openPreview({ page }: RunningProgram): Promise<number> {
  const took = await page.evaluate<number>(`new Promise(resolve => {
    const start = performance.now()
    document.querySelector('[aria-label="打开 周报.md"]').click()
    const look = () => {
      if (document.querySelector('[aria-label="产物内容"] li')) setTimeout(() => resolve(performance.now() - start))
      else requestAnimationFrame(look)
    }
    requestAnimationFrame(look)
  })`)
  // Without closing, the next run would find the list item of this preview at once.
  await page.getByRole('button', { name: '关闭 周报.md' }).click()
  return took
}

/**
 * The run number makes the closing words differ, so the second wait cannot be satisfied by the
 * first answer, which may still be on the page.
 */
async function stream(program: RunningProgram, run: number) {
  const { page } = program
  // Each run puts a new object into window.seen. The frame loop of an earlier run notices that its
  // object was replaced and stops. Changes are counted as mutation records, so one callback can
  // add several.
  await page.evaluate(`{
    const seen = (window.seen = { frame: 0, changes: 0 })
    new MutationObserver(changes => { seen.changes += changes.length })
      .observe(document.querySelector('[aria-label="侧边栏"]'), { subtree: true, childList: true, attributes: true })
    let last = performance.now()
    const look = () => {
      const now = performance.now()
      seen.frame = Math.max(seen.frame, now - last)
      last = now
      if (window.seen === seen) requestAnimationFrame(look)
    }
    look()
  }`)
  await say(program, `写长文 ${run}`, [{ text: `${SECTION.repeat(100)}第 ${run} 篇完。` }], `第 ${run} 篇完。`)
  return page.evaluate<{ frame: number; changes: number }>('seen')
}
