/*
 * Damages a running program and its database in two ways and checks that the conversations come
 * back. The first journey kills the process during unfinished turns and later cuts the database
 * file short; the second overwrites a single page in a database made large beforehand. Both change
 * the file only after the program has quit, start it again, and look for the number of recovered
 * conversations among the machine's complaints and for a known answer on the page.
 */
import { readFile, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect } from 'vitest'
import {
  answered,
  beginEndlessAnswer,
  button,
  chatJourney,
  closeBy,
  conversation,
  newConversation,
  openList,
  openPartner,
  readWithoutTimes,
  say,
} from './chat'

/**
 * Expected on the page, and in the second journey also the mark by which the page to damage is
 * found.
 */
const ANSWER = '任何兼容 Anthropic Messages API 的服务都可以。'

chatJourney('loses nothing when it is killed in the middle or its database is damaged', async (page, machine) => {
  await say(page, '你好')
  await answered(page, ANSWER)
  const done = await readWithoutTimes(page)
  await newConversation(page).click()
  await beginEndlessAnswer(page, machine)
  await newConversation(page).click()
  // At the kill two conversations are unfinished in different ways: one in the middle of an
  // answer, this one waiting for permission to run a command.
  await say(page, '运行一条命令')
  await button(page, '允许本次').waitFor()
  await machine.quit('SIGKILL')

  const again = await machine.open()
  await openPartner(again)
  await conversation(again).getByText('已中断').waitFor()
  await (await openList(again)).getByRole('button', { name: /^一直说/ }).click()
  await conversation(again).getByText('一直说').waitFor()
  await conversation(again).getByText('已中断').waitFor()
  await say(again, '谢谢')
  await answered(again, '我收到了：“谢谢”')

  await machine.quit()
  // Leaves two pages of 4096 bytes, so nearly all content is gone from the main file.
  await truncate(join(machine.userData, 'database/korvane.db'), 8_192)
  const rescued = await machine.open()
  await openPartner(rescued)
  // The greeting, the endless answer and the command make three. The thanks went into the endless
  // one and add none.
  await expect.poll(() => machine.complaints).toContain('找回了 3 个对话')
  await (await openList(rescued)).getByRole('button', { name: /^你好/ }).click()
  await conversation(rescued).getByText(ANSWER).waitFor()
  await expect.poll(() => readWithoutTimes(rescued)).toBe(done)
})

chatJourney(
  'offers a new start when it meets damage in a large database, and has repaired it then',
  async (page, machine) => {
    await say(page, '你好')
    await answered(page, ANSWER)
    await newConversation(page).click()
    await say(page, '列一个待办清单')
    await answered(page, '清单上的三步都完成了。')
    await machine.quit()
    const file = join(machine.userData, 'database/korvane.db')
    // Too large to be checked before the window shows.
    addOldMessages(file)
    await damagePageOf(file, 'session_messages', ANSWER)

    const again = await machine.open()
    await openPartner(again)
    // Has to be allowed before the click, since opening the conversation is what meets the damage.
    machine.allowErrors('数据文件有一处损坏')
    await (await openList(again)).getByRole('button', { name: /^你好/ }).click()
    await closeBy(again, () => button(again, '重新启动').click())
    await machine.quit()

    const rescued = await machine.open()
    await openPartner(rescued)
    // Two conversations held on the page, and the one added straight to the file.
    await expect.poll(() => machine.complaints).toContain('找回了 3 个对话')
    // From the copy that the first quit made.
    await (await openList(rescued)).getByRole('button', { name: /^你好/ }).click()
    await conversation(rescued).getByText(ANSWER).waitFor()
  },
)

/** In a conversation of their own. */
function addOldMessages(file: string): void {
  // Borrows the workspace and token usage of an existing session. The recursion counts from 0 to
  // 6000, which gives 6001 messages of 3000 characters each, about 18 MB.
  const database = new Database(file)
  database.exec(`
    INSERT INTO sessions (id, workspace_id, name, token_usage_json, created_at, last_used_at)
    SELECT 'old', workspace_id, 'Old', token_usage_json, 1, 1 FROM sessions LIMIT 1;
    WITH RECURSIVE numbers(value) AS (SELECT 0 UNION ALL SELECT value + 1 FROM numbers WHERE value < 6000)
    INSERT INTO session_messages (id, session_id, sequence, role, message_type, created_at, payload_json)
    SELECT value, 'old', value, 'user', 'user', 1, json_object('content', printf('%.*c', 3000, 'x'))
    FROM numbers`)
  database.close()
}

/** Overwrites the page on which the table holds this text. */
async function damagePageOf(file: string, table: string, text: string): Promise<void> {
  const content = await readFile(file)
  const database = new Database(file)
  const pages = database.prepare<[string], number>(
    "SELECT pageno FROM dbstat WHERE name = ? AND pagetype <> 'internal'",
  )
  // Page numbers start at 1, so page 3 covers the bytes from 8192 up to 12288. The text must lie
  // whole within one page to be found.
  const page = pages
    .pluck()
    .all(table)
    .find(number => content.subarray((number - 1) * 4096, number * 4096).includes(text))
  database.close()
  // No page has the number 0, so a falsy value means that nothing was found.
  if (!page) throw new Error(`${table} holds no ${text}`)
  await writeFile(file, content.fill(7, (page - 1) * 4096, page * 4096))
}
