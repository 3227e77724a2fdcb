import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { answered, button, chatJourney, newConversation, say } from './chat'

chatJourney('writes outside the partner’s folder only when the user allows it', async (page, machine) => {
  const file = join(machine.folder, 'home/outside.md')
  await say(page, `请写一个文件 ${file}`)
  const card = page.getByRole('region', { name: /文件/ }).filter({ hasText: file })
  await card.getByRole('button', { name: '拒绝' }).click()
  await answered(page, '没有成功')
  expect(existsSync(file)).toBe(false)

  await say(page, `请写一个文件 ${file}`)
  await card.waitFor()
  // The question waits, wherever the user looks meanwhile.
  await newConversation(page).click()
  await page.getByText('个问题等待处理').waitFor({ state: 'attached' })
  await page.getByRole('tab', { name: /^运行/ }).click()
  await page
    .getByRole('tabpanel', { name: /^运行/ })
    .getByRole('button', { name: /^等待授权/ })
    .click()
  await card.getByRole('button', { name: '允许本次' }).click()
  await answered(page, '文件写好了')
  expect(existsSync(file)).toBe(true)

  await say(page, '运行一条命令')
  await page.getByText('会向这条命令开放整个文件夹').waitFor()
  await button(page, '允许本次').click()
  await answered(page, '完成了')
  expect(existsSync(join(machine.folder, 'home/korvane-practice.txt'))).toBe(true)

  // Two questions come one after the other, and a double click answers only the first.
  machine.cloud.switches.playModel('两条命令', [
    { tools: ['one', 'two'].map(name => ({ name: 'Bash', input: { command: `touch ~/${name}.txt` } })) },
    { text: '两条都处理了。' },
  ])
  await say(page, '同时运行两条命令')
  await page.getByText('touch ~/one.txt').waitFor()
  // The page itself clicks as the second appears: a click from here may come too late to count as a double one.
  await page.evaluate(`new MutationObserver((_, observer) => {
    const allow = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === '允许本次')
    if (!allow?.closest('section, [role=region]').textContent.includes('touch ~/two.txt')) return
    observer.disconnect()
    allow.click()
    window.clickedTwice = true
  }).observe(document.body, { childList: true, characterData: true, subtree: true })`)
  await button(page, '允许本次').click()
  await page.waitForFunction('window.clickedTwice')
  await button(page, '拒绝').click()
  await answered(page, '两条都处理了。')
  expect(['one', 'two'].map(name => existsSync(join(machine.folder, `home/${name}.txt`)))).toEqual([true, false])

  // The page has no switch for it.
  await page.evaluate(`aiApi.getSessions().then(all => {
    const [open] = all.sort((one, other) => other.lastMessageAt - one.lastMessageAt)
    return aiApi.setSessionPermissionMode(open.id, 'safe')
  })`)
  await say(page, '请写一个文件 ~/more.md')
  await answered(page, 'Write blocked (Explore mode)')
})
