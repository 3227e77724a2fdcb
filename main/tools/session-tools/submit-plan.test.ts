import { expect, it } from 'vitest'
import { textOf, toolContextOfTest } from '../testing'
import { handleSubmitPlan } from './submit-plan'

it("shows no file of the program's own folder for a relative path", async () => {
  const shown: string[] = []
  const context = toolContextOfTest({ callbacks: { onPlanSubmitted: path => void shown.push(path) } })
  const result = await handleSubmitPlan(context, { planPath: 'package.json' })
  expect(textOf(result)).toMatch(/not found at package\.json\. .*absolute path/)
  expect(shown).toEqual([])
})
