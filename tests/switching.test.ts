/*
 * Checks that conversations stay apart while the user moves between them. One journey leaves an
 * answer running with one partner, talks to a second and comes back; the other clicks two
 * conversations in quick succession. Both look for the text that belongs there and also make sure
 * that the text of the other conversation is absent.
 */
import { expect } from 'vitest'
import { answered, button, chatJourney, conversation, newConversation, openList, openPartner, PHONE, say } from './chat'

chatJourney('works with two partners at once and mixes nothing up', async (page, machine) => {
  await say(page, '慢慢说')
  await conversation(page).getByText('从前有一座山').waitFor()
  // The length at this moment is the mark that the answer must have passed on the return.
  const before = (await conversation(page).innerText()).length

  machine.cloud.switches.addPartners(PHONE, 1)
  await page.reload()
  await button(page, '开始任务').nth(1).waitFor()
  const names = await page.getByRole('heading', { level: 3 }).allInnerTexts()
  // The new partner may be listed first or second, so its place is looked up by name.
  const other = names.indexOf('测试伙伴 001')
  await openPartner(page, other)
  await say(page, '你好')
  await answered(page, '任何兼容 Anthropic Messages API 的服务都可以。')
  expect(await conversation(page).getByText('从前有一座山').count()).toBe(0)

  await page.getByRole('navigation', { name: '主导航' }).getByText('数字伙伴').click()
  // With two partners the places are 0 and 1, so `1 - other` is the first partner's.
  await openPartner(page, 1 - other)
  await conversation(page).getByText('从前有一座山').waitFor()
  await expect.poll(async () => (await conversation(page).innerText()).length).toBeGreaterThan(before)
  await answered(page, '灯火')
})

chatJourney('opens the conversation that was clicked last', async page => {
  for (const word of ['苹果', '香蕉', '橙子']) {
    await newConversation(page).click()
    await say(page, word)
    await answered(page, /Anthropic Messages API/)
  }
  // Nothing waits between the two clicks, so the first conversation may still be loading when the
  // second is chosen. Its late arrival must not replace the one clicked last.
  for (const word of ['香蕉', '苹果']) {
    const list = await openList(page)
    await list.getByRole('button', { name: new RegExp(`^${word}`) }).click()
  }
  await say(page, '最后一条')
  await answered(page, '我收到了：“最后一条”')
  await conversation(page).getByText('苹果', { exact: true }).waitFor()
  // `count` looks once and doesn't wait, so it comes after the right conversation is known to be
  // drawn.
  expect(await conversation(page).getByText('香蕉', { exact: true }).count()).toBe(0)
})
