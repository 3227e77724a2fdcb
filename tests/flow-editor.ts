import type { Locator, Page } from 'playwright-core'

/** Goes to the editor as a link would: the router counts the entries of the history, and needs the count to go back. */
export const visitEditor = (page: Page, appCode?: string) =>
  page.evaluate(`{
    history.pushState({ idx: history.state.idx + 1 }, '', '#/taskFlowChart${appCode ? `?appCode=${appCode}` : ''}')
    dispatchEvent(new PopStateEvent('popstate'))
  }`)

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
