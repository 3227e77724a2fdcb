/*
 * Checks that handleSubmitPlan refuses two kinds of path before onPlanSubmitted is called: a
 * relative one and a symbolic link. The paths handed to the callback are gathered in a list that
 * has to stay empty.
 */
import { mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { textOf, toolContextOfTest } from '../testing'
import { handleSubmitPlan } from './submit-plan'

it("shows no file of the program's own folder for a relative path", async () => {
  const shown: string[] = []
  const context = toolContextOfTest({ callbacks: { onPlanSubmitted: path => void shown.push(path) } })
  const result = await handleSubmitPlan(context, { planPath: 'package.json' })
  expect(textOf(result)).toMatch(/not found at package\.json\. .*absolute path/)
  expect(shown).toEqual([])
})

it('shows no closed file for which a command has exchanged the plan since it was judged', async () => {
  // Resolved, so that plan.md is the only link in the path and the refusal can be put down to it.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'korvane-plan-')))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'key'), 'secret')
  // An existence check follows the link and finds the key file, so the refusal has to come from
  // readJudgedFile.
  symlinkSync(join(folder, 'key'), join(folder, 'plan.md'))
  const shown: string[] = []
  const context = toolContextOfTest({ callbacks: { onPlanSubmitted: path => void shown.push(path) } })
  expect(textOf(await handleSubmitPlan(context, { planPath: join(folder, 'plan.md') }))).toContain('was exchanged')
  expect(shown).toEqual([])
})
