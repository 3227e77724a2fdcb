/*
 * Locators and small steps for driving the task flow chart page, from opening it to picking
 * options and context menu entries.
 */
import type { Locator, Page } from 'playwright-core'
import { visit } from './visit'

export const visitEditor = (page: Page, appCode?: string) =>
  visit(page, `/taskFlowChart${appCode ? `?appCode=${appCode}` : ''}`)

/**
 * With the title "Start" this matches "Start #12" but neither "Restart #12" nor a bare "Start".
 */
export const card = (page: Page, title: string) => page.getByRole('group', { name: new RegExp(`^${title} #\\d+$`) })

export const panel = (page: Page) => page.getByRole('region', { name: '节点配置' })

export async function choose(select: Locator, option: string) {
  await select.click()
  await select.page().getByRole('option', { name: option, exact: true }).click()
}

export async function chooseFromMenu(target: Locator, entry: string) {
  await target.click({ button: 'right' })
  await target.page().getByRole('menuitem', { name: entry, exact: true }).click()
}
