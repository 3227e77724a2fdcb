/*
 * Plays prepared model answers through the running program and checks what the conversation makes
 * of them. The first journey mixes answers that try to reach a local listener with very heavy
 * ones, and demands zero connections both before and after a restart. The second follows one turn
 * with tool calls, a permission question and a data table, and ends on a relative link to a file
 * that isn't there. In both, the replies are queued under a prompt before that prompt is said.
 */
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished } from 'vitest'
import { HEAVY_ANSWERS } from '../renderer/rich-content/testing/heavy-answers'
import { answered, button, chatJourney, conversation, newConversation, openList, openPartner, say } from './chat'
import { HELD_BACK_IN_FRAME } from './page-errors'

const fence = (language: string, content: object) => `\`\`\`${language}\n${JSON.stringify(content)}\n\`\`\``

chatJourney('no answer calls a server or stops the page, also after a restart', async (page, machine) => {
  // Connections are counted as they open, not requests, so even a preconnect that sends nothing
  // would show.
  let calls = 0
  const listener = createServer(socket => {
    calls += 1
    socket.destroy()
  })
  onTestFinished(() => void listener.close())
  // Port 0 lets the system choose, and the port can be read only once the server listens.
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  const host = `http://127.0.0.1:${(listener.address() as AddressInfo).port}`
  const preview = join(machine.folder, 'home/page.html')
  await writeFile(
    preview,
    `\u00a0<!doctype html><link rel=preconnect href="${host}"><img src="${host}/a"><h1>预览</h1>`,
  )
  machine.allowErrors(HELD_BACK_IN_FRAME, /^Executing inline script violates/)
  // In CSS the escape \72 stands for "r", so u\72l( means url( although a search of the text for
  // "url(" finds nothing. The image-set entry names its address without url at all, and the last
  // one goes through a previewed page.
  const leaks = [
    ...['mask', 'fill', 'cursor', 'filter'].map(
      name => `<svg><rect width="9" height="9" ${name}="u\\72l(${host}/x)"/></svg>`,
    ),
    `<svg><rect width="9" height="9" mask="image-set('${host}/x' 1x)"/></svg>`,
    `<p style="background:u\\72l(${host}/x)">a</p>`,
    fence('html-preview', { src: preview }),
  ]
  const heavy = Object.values(HEAVY_ANSWERS)
  // Three answers come of this: the leaks, the first ten heavy texts, and the remaining ones.
  // Blank lines keep the texts apart as separate blocks.
  const answers = [leaks, heavy.slice(0, 10), heavy.slice(10)].map(texts => texts.join('\n\n'))
  for (const [index, answer] of answers.entries()) {
    machine.cloud.switches.playModel(`问题${index}`, [{ text: `${answer}\n\n**回答${index}**`, pace: 0 }])
    // From the second question on, the view is first moved to the top, so that sending has to
    // bring it back down. Without waiting for the button to appear, its absence below would prove
    // nothing.
    if (index > 0) {
      await conversation(page).evaluate(region => region.scrollTo(0, 0))
      await button(page, '滚动到底部').waitFor()
    }
    // The mention in the question carries an icon address on the listener too, so the user's own
    // message is also put to the test.
    await say(page, `问题${index} [app:A1|name=应用|icon=${encodeURIComponent(`${host}/icon`)}]`)
    await button(page, '滚动到底部').waitFor({ state: 'detached' })
    await answered(page, `回答${index}`)
  }
  // The count is compared last, after the preview and all three closing marks are present, since
  // content that isn't there yet couldn't have called anyone.
  const allStands = async (shown: Page) => {
    await shown.frameLocator('iframe').getByText('预览').waitFor({ state: 'attached' })
    await expect
      .poll(() => conversation(shown).locator('strong').allTextContents())
      .toEqual(['回答0', '回答1', '回答2'])
    expect(await conversation(shown).evaluate(region => region.scrollHeight)).toBeLessThan(200_000)
    await openList(shown)
    expect(calls).toBe(0)
  }
  await allStands(page)
  // An inline script runs at once when it is appended, so the value after the comma would be 1 if
  // the page allowed it. Undefined means that it was blocked.
  const inline = `document.head.append(Object.assign(document.createElement('script'), { text: 'window.ran = 1' })), window.ran`
  expect(await page.evaluate(inline)).toBeUndefined()

  await machine.quit()
  const reopened = await machine.open()
  await openPartner(reopened)
  await allStands(reopened)
})

chatJourney('a turn shows what was said and done, and its relative links lead to its files', async (page, machine) => {
  const narration = `先写 my_report_v2.json。${'这是一段很长的说明。'.repeat(12)}\n\n说明的结尾`
  // The id is larger than 2^53, so reading it as a JavaScript number would round it to
  // 1234567890123456800. The cell checked at the end must show every digit.
  const rows = '[{ "id": 1234567890123456789, "price": 19.9 }]'
  const columns = [
    { key: 'id', label: '编号', type: 'number' },
    { key: 'price', label: '价格', type: 'currency' },
  ]
  machine.cloud.switches.playModel('报告', [
    { text: narration, tools: [{ name: 'Write', input: { file_path: 'my_report_v2.json', content: rows } }] },
    { tools: [{ name: 'Read', input: { file_path: 'gone.md' } }] },
    { tools: [{ name: 'Bash', input: { command: 'touch ~/a\u202etxt.sh' } }] },
    {
      text: `${fence('datatable', { src: 'my_report_v2.json', columns })}\n\n${fence('ts', [7])}\n\n[丢失](gone.md) 写好了`,
    },
  ])
  await say(page, `[app:form-fill|name=${encodeURIComponent('表单填写助手')}] 写报告`)
  // The command holds a right-to-left override, which could make the file name read differently.
  // It has to be displayed as a visible escape.
  await page.getByText('touch ~/a\\u{202E}txt.sh').waitFor()
  const steps = conversation(page)
  await steps.getByRole('button', { name: /等待你的回应/ }).click()
  await steps.getByRole('button', { name: /^先写 my_report_v2\.json/ }).click()
  await steps.getByText('说明的结尾', { exact: true }).waitFor()
  // The narration stands before the group of its three tool calls, Write, Read and Bash. The s
  // flag lets the dot cross line breaks.
  expect(await steps.innerText()).toMatch(/先写.*执行 3 项操作/s)

  await steps.getByRole('button', { name: /执行 3 项操作/ }).click()
  await steps.getByText('Error', { exact: true }).hover()
  await page
    .getByRole('tooltip')
    .getByText(/gone\.md|exist/)
    .waitFor({ state: 'attached' })

  // The question still waits when the page is loaded anew with another conversation.
  await newConversation(page).click()
  await page.reload()
  await openPartner(page)
  await page.getByText('个问题等待处理').waitFor({ state: 'attached' })
  await (await openList(page)).getByText('表单填写助手 写报告').first().click()
  // The model's last reply follows the result of the Bash call, so the turn can't end before this
  // question is settled.
  await button(page, '拒绝').click()
  await answered(page, '写好了')
  await steps.getByRole('cell', { name: '1,234,567,890,123,456,789' }).waitFor()
  await steps.getByRole('cell', { name: '$19.90' }).waitFor()
  await steps.locator('pre [style^="color"]', { hasText: '7' }).waitFor()
  await page.getByText(/上下文 \d+%/).waitFor()
  await steps.getByRole('link', { name: '丢失' }).click()
  await page.getByText(/找不到文件：.*Korvane.*gone\.md/).waitFor()
})
