/*
 * Prepares a folder with 10,000 sessions of 100 messages each and keeps it for later calls. The
 * program itself creates the database and the partners' workspaces; once it has quit, `fill`
 * writes the sessions through the session store. All of this happens under a temporary name, and
 * the final rename marks the folder as complete.
 */
import { existsSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { StoredMessage } from '../common/sessions/session-types'
import { SqliteSessionStateStore } from '../main/sessions/store/sqlite-session-state-store'
import { DatabaseRuntime } from '../main/store/database-runtime'
import { listWorkspaces } from '../main/store/workspace-rows'
import { runProgram } from './running-program'

const PARTNERS = 50
const SESSIONS = 10_000
const MESSAGES_A_SESSION = 100
const DAY_MS = 86_400_000

/** Raised when its content changes, so that nobody measures an old one. */
const VERSION = 1

/** Stands in twenty of the messages. */
export const RARE_WORD = '白鹭洲'

/** The folder of somebody who has worked with 50 partners for years. Made once, then kept in the temporary folder. */
export async function longUsedFolder(): Promise<string> {
  const folder = join(tmpdir(), `korvane-years-${VERSION}`)
  // Existence is proof enough, because the folder gets this name only after everything in it has
  // been written.
  if (existsSync(folder)) return folder
  console.log('Making 1,000,000 messages, once …')
  const unfinished = `${folder}.unfinished`
  // Clears what an interrupted attempt may have left.
  await rm(unfinished, { recursive: true, force: true })
  const program = await runProgram(unfinished, PARTNERS)
  while ((await program.ask('getWorkspaces')).length < PARTNERS) await pause(50)
  await program.quit()
  await fill(join(unfinished, 'user/database/korvane.db'))
  await rename(unfinished, folder)
  return folder
}

async function fill(databaseFile: string): Promise<void> {
  const database = DatabaseRuntime.open(databaseFile)
  const store = new SqliteSessionStateStore(database)
  const workspaces = database.read(listWorkspaces)
  const now = Date.now()
  // A hundred sessions, and so 10,000 messages, share one transaction, which spares a commit for
  // each session.
  for (let start = 0; start < SESSIONS; start += 100) {
    database.transaction(() => {
      for (let number = start; number < start + 100; number++) {
        // Spreads the sessions evenly over 1,000 days, oldest first: number 0 lies 1,000 days
        // back, number 5,000 lies 500, and number 9,999 only 2.4 hours.
        const time = now - Math.round(((SESSIONS - number) / SESSIONS) * 1_000 * DAY_MS)
        store.persistSession({
          id: `years-${number}`,
          name: `第 ${number} 个任务`,
          workspaceRootPath: workspaces[number % workspaces.length]?.rootPath ?? '',
          createdAt: time,
          lastUsedAt: time,
          lastMessageAt: time,
          tokenUsage: { inputTokens: 1, outputTokens: 1, totalTokens: 2, contextTokens: 0, costUsd: 0 },
          messages: Array.from({ length: MESSAGES_A_SESSION }, (_, index) => messageOf(number, index, time)),
        })
      }
    })
  }
  database.close()
}

const SENTENCES = [
  '请把上个月的销售数据整理成表格，并说明哪些门店下降了。',
  '好的，我先读取文件，再按门店汇总。The report lists 12 stores with their weekly revenue.',
  '第三季度的预算需要重新核对，尤其是市场部分。',
  '已经完成：结果保存在工作目录里，共 348 行，没有发现缺失值。',
  '客户反馈主要集中在配送时间和包装，建议先改进包装。',
]

function messageOf(session: number, index: number, time: number): StoredMessage {
  // 10,000 / 20 is 500, so sessions 7, 507 and so on up to 9,507 match, each with its message 50.
  // Changing `SESSIONS` keeps the twenty only while it remains a multiple of 20 and its twentieth
  // part exceeds 7.
  const isRare = session % (SESSIONS / 20) === 7 && index === 50
  const sentence = SENTENCES[(session + index) % SENTENCES.length]
  return {
    id: `years-${session}-${index}`,
    type: index % 2 ? 'assistant' : 'user',
    content: `${session}-${index} ${sentence}${isRare ? ` ${RARE_WORD}` : ''}`,
    timestamp: time + index,
  }
}
