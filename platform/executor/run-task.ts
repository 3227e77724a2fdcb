/*
 * Takes a run from its checks to its exit code: it opens Chrome, walks the steps, writes the
 * result file and receipt and reports the last status. A stop, a lost program, a closed Chrome and
 * the time limit all abort one controller, and its reason ends the walk. A failure doesn't skip
 * the rest, so rows gathered before it are still saved. A stopped run only brings its csv file up
 * to date and waits to be killed.
 */
import { mkdir } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { readSteps } from '../../common/apps/flow-steps'
import { APP_STATUS, DONE_WITH_GAPS } from '../../common/apps/run-log'
import type { FlowStep } from '../../common/apps/step-kinds'
import type { TaskFlowNode } from '../../common/apps/task-document'
import { checkTaskGraph } from '../../common/apps/task-graph'
import { closeChrome, type OpenChrome, openChrome, releaseChrome } from '../chrome/chrome-process'
import { reasonOf } from '../chrome/reason-of'
import { RunFailure } from './flow/interruptions'
import { LocalFiles } from './flow/local-files'
import { RunContext } from './flow/run-context'
import { runFlow } from './flow/walk'
import { writeReceipt } from './output/receipt'
import { finishResultFile } from './output/result-file'
import { ResultFolder } from './output/result-folder'
import { columnsOf, RowStore } from './output/rows'
import type { Reporter } from './reporter'
import type { Task } from './task-file'

const WAIT_FOR_KILL_MS = 5_000
const LONGEST_RUN_MS = 24 * 3_600_000

/** One run from its first status to its last. Answers the exit code. */
export async function runTask(task: Task, reporter: Reporter): Promise<0 | 1> {
  reporter.log(`开始运行：${task.app_name}`)
  const fault = task.graph === undefined ? '流程文件是空的或者已经损坏' : checkTaskGraph(task.graph)
  // The check has just vouched for the graph's shape.
  const steps = fault ? [] : readSteps(task.graph as TaskFlowNode[])
  const folder = new ResultFolder(task.resultFolder)
  // Neither object touches the disk yet. The folder is made further down, before the first step
  // can add a row.
  const rows = new RowStore(columnsOf(task.outputs, steps), folder, task)
  const ending = new AbortController()

  let isStopped = false
  let closesChrome = task.is_close_chrome === 1
  reporter.onLost(() => {
    // Between the apps of a chain Chrome stays open for the next one, which nobody will start now.
    closesChrome = true
    ending.abort(new RunFailure('程序已退出，运行中止'))
  })
  reporter.onStop(() => {
    isStopped = true
    ending.abort(new RunFailure('运行已停止'))
  })

  // Others of the partner's runs wait for this one.
  const tooLong = setTimeout(() => ending.abort(new RunFailure('运行超过 24 小时，已中止')), LONGEST_RUN_MS)

  let failure: string | undefined
  const fail = (error: unknown) => {
    // The first failure is the one the user gets to read. Later ones, such as a result file that
    // can't be written, don't replace it.
    failure ??= reasonOf(error)
  }
  let chrome: OpenChrome | undefined
  try {
    // Thrown inside the try, so that an app without steps still gets its log lines, receipt and
    // failed status.
    if (steps.length === 0) throw new RunFailure(`${fault ?? '流程里没有任何步骤'}，请在流程编辑器里检查这个应用`)
    await mkdir(folder.path, { recursive: true }).catch(error => {
      throw new RunFailure(`无法使用保存结果的文件夹：${reasonOf(error)}`)
    })
    chrome = await openChrome({
      executable: task.browser_path,
      profile: task.user_dir,
      maximized: task.settings.maximizeWindow === 1,
    })
    chrome.browser.once('disconnected', () => ending.abort(new RunFailure('Chrome 已被关闭，运行无法继续')))
    const { variables } = task
    const localFiles = new LocalFiles(new Set(task.user_files), task.is_own_app)
    await walk(
      steps,
      await RunContext.create({ chrome, reporter, rows, folder, variables, localFiles, signal: ending.signal }),
    )
  } catch (error) {
    // After an abort a step often fails with an error that is a mere consequence, so the reason
    // for the abort is told in its place.
    fail(ending.signal.aborted ? ending.signal.reason : error)
  }
  // The limit covers the steps, not the saving that follows.
  clearTimeout(tooLong)

  // An executor that ends by itself would leave its Chrome outside the process tree that is about to be killed.
  const waitForKill = async () => (chrome?.visit.hasPerson ? 1 : pause(WAIT_FOR_KILL_MS, 1 as const))
  // No other format, receipt or last status is made here. Without rows no csv file comes into
  // being either.
  if (isStopped) {
    try {
      rows.flush()
    } catch {
      // Nobody is left to tell.
    }
    return waitForKill()
  }

  let resultPath: string | undefined
  // A failed run keeps the rows it has. One that went well without finding any gets a file with
  // just the column names, and a failed one without rows gets none.
  if (rows.all.length > 0 || (!failure && rows.columns.length > 0)) {
    try {
      resultPath = await finishResultFile(rows, folder, task.settings.outputFormat, text => reporter.warn(text))
    } catch (error) {
      fail(`结果文件无法写入：${reasonOf(error)}`)
    }
  }

  // The setting is in seconds: 5 waits 5,000 ms. An abort cuts the wait short, and one that came
  // earlier leaves no wait at all.
  if (chrome && closesChrome)
    await pause(task.settings.quitWaitTime * 1000, undefined, { signal: ending.signal }).catch(() => {})
  // The stop may have come during the saving or the wait above, so it is asked for again.
  if (isStopped) return waitForKill()
  if (chrome) await (closesChrome ? closeChrome(chrome) : releaseChrome(chrome))

  if (failure) reporter.log(`[错误] ${failure}`)
  else if (reporter.warnings.size > 0)
    reporter.log(`${DONE_WITH_GAPS}：${reporter.warnings.size} 处没有做到，见上面标有“[警告]”的各行`)
  reporter.log(`共 ${rows.all.length} 行数据${resultPath ? `，结果文件：${resultPath}` : ''}`)
  try {
    // Written before the last status, so the receipt is in place when the program hears that the
    // run is over.
    await writeReceipt({ task, rows, resultPath, files: folder.files, warnings: [...reporter.warnings], failure })
  } catch (error) {
    // A missing receipt makes an otherwise good run a failed one.
    fail(error)
    reporter.log(`[错误] 运行回执无法写入：${reasonOf(error)}`)
  }
  await reporter.finish(failure ? APP_STATUS.FAILED : APP_STATUS.SUCCESS)
  return failure ? 1 : 0
}

async function walk(steps: FlowStep[], run: RunContext): Promise<void> {
  const { signal } = run
  try {
    // A signal that was aborted earlier, perhaps while Chrome was opening, fires no further event,
    // and the listener below would wait in vain.
    signal.throwIfAborted()
    // A step may be waiting for a page without any limit. The run does not wait with it.
    const ended = new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
    // When the abort wins, the flow isn't ended by the race itself. What it rejects with later is
    // already handled by the race.
    await Promise.race([ended, runFlow(steps, run)])
  } finally {
    // Runs after success, failure and abort alike.
    await run.close()
  }
}
