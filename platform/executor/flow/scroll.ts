import type { FlowStep } from '../../../common/apps/flow-steps'
import type { RunContext } from './run-context'

const ScrollType = { NONE: 0, SCREEN: 1, BOTTOM: 2, UNTIL_UNCHANGED: 3 } as const

const ONE_SCREEN = 'scrollBy({ top: innerHeight, behavior: "instant" })'
const TO_BOTTOM = 'scrollTo({ top: document.documentElement.scrollHeight, behavior: "instant" })'
const EXTENT = 'document.documentElement.scrollHeight + " " + document.getElementsByTagName("*").length'

export async function scroll(run: RunContext, { scrollType, scrollCount, scrollWaitTime }: FlowStep): Promise<void> {
  if (scrollType === ScrollType.NONE) return
  const { page } = run
  const once = async () => {
    await page.evaluate(scrollType === ScrollType.SCREEN ? ONE_SCREEN : TO_BOTTOM)
    await run.wait(scrollWaitTime)
  }
  if (scrollType !== ScrollType.UNTIL_UNCHANGED) {
    for (let done = 0; done < scrollCount; done++) await once()
    return
  }
  for (let before: unknown, now = await page.evaluate(EXTENT); now !== before; now = await page.evaluate(EXTENT)) {
    before = now
    await once()
  }
}
