/*
 * Works out which addresses a step opens and opens one of them in the current tab. Cookies are set
 * before the visit, so that its first request can carry them, and scrolling comes after it.
 */
import { linesOf } from '../../../common/apps/flow-steps'
import type { FlowStep } from '../../../common/apps/step-kinds'
import { isWebAddress, withScheme } from '../../../common/web-address'
import { loopText } from './elements'
import { LOCAL_ADDRESS } from './local-files'
import type { StepHost } from './run-context'
import { scroll } from './scroll'
import { resolveInput } from './texts'

const BLANK = 'about:blank'

/**
 * Links that are blank or just "about:blank" give way to `url`, unless that is empty too.
 */
const ownAddresses = ({ links, url }: FlowStep): string => (['', BLANK].includes(links.trim()) ? url || links : links)

export async function addressesOf(host: StepHost, step: FlowStep): Promise<string[]> {
  const addresses = step.useLoop
    ? [await loopText(host, 0)]
    : linesOf(await resolveInput(ownAddresses(step), step, host))
  if (addresses.length === 0) throw new Error('没有填写网址')
  return addresses.map(withScheme)
}

/** Nothing when a caller or a web page has given the address. */
const authorsText = ({ item }: StepHost, step: FlowStep): string | undefined =>
  step.useLoop ? item?.authorsLines : step.isInputGiven ? undefined : ownAddresses(step)

export async function openPage(host: StepHost, step: FlowStep, address: string): Promise<void> {
  const { tabs, localFiles } = host
  if (!localFiles.mayOpen(address, [authorsText(host, step)])) return tabs.refuse(address, LOCAL_ADDRESS)
  for (const line of isWebAddress(address) ? step.cookies.split('\n') : []) {
    const split = line.indexOf('=')
    // Skips lines without a name: "abc" gives -1 and "=abc" gives 0. Only the first sign splits,
    // so "a=b=c" is named "a" and has the value "b=c".
    if (split < 1) continue
    const cookie = { name: line.slice(0, split).trim(), value: line.slice(split + 1).trim() }
    const { origin } = new URL(address)
    // Each cookie has its own attempt, so one that fails costs a warning and the visit still takes
    // place.
    await host.attempt(step.title, () =>
      tabs.page
        .context()
        .addCookies([{ ...cookie, url: `${origin}/` }])
        .catch(() => {
          // The library's own text may hold the cookie's value.
          throw new Error('有 Cookie 无法设置')
        }),
    )
  }
  await tabs.visit(address, step.maxWaitTime)
  await scroll(host, step)
}
