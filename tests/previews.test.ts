/*
 * Takes attached files through inspection and publishing in a running program whose judging model
 * is scripted. `attach` stores a file, finds its workset by title and gives calls bound to that
 * revision; `judge` sets the replies for the inspection that follows. The order of the steps
 * matters, because verdicts from earlier inspections of a file are reused and each script covers
 * only what is still open. At the end the program quits amid an inspection and must leave no
 * browser profile behind.
 */
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { WorksetHistory, WorksetSummary } from '../common/content/worksets'
import type { InspectionPassed } from '../common/ipc/channels/workspace-content'
import { answered, chatJourney, openPartner, say } from './chat'
import type { Machine } from './program'

/**
 * The same keys serve as headings in the PDF and as scope keys in the verdicts, one for each
 * printed page.
 */
const PAGES = Array.from({ length: 12 }, (_, index) => `page-${index + 1}`)

async function printPdf(page: Page, format: string): Promise<Buffer> {
  const printer = await page.context().newPage()
  await printer.setContent(PAGES.map(key => `<h1 style="break-before: page">季度报告 ${key}</h1>`).join(''))
  return printer.pdf({ format }).finally(() => printer.close())
}

/** Attaches a file to the conversation, and gives what a page can ask about it. */
async function attach(page: Page, machine: Machine, name: string, data: string | Buffer) {
  const path = join(machine.folder, name)
  await writeFile(path, data)
  const sessionId = await page.evaluate<string>(`(async () => {
    const [{ id }] = await aiApi.getSessions()
    await aiApi.storeAttachment(id, await aiApi.inspectUploadFile(${JSON.stringify(path)}, { explicitSelection: true }))
    return id
  })()`)
  // The arguments enter the page's script as a JSON array that is spread there, so only what JSON
  // can hold gets across. An `outputKey` that is undefined is simply left out.
  const ask = <T>(method: string, ...args: unknown[]) =>
    page.evaluate<T>(`workspaceContentApi.${method}(...${JSON.stringify(args)})`)
  const worksets = await ask<WorksetSummary[]>('listWorksets', sessionId)
  const { worksetId, headRevisionId: revisionId } = worksets.find(({ title }) => title === name) ?? expect.fail(name)
  const history = () => ask<WorksetHistory>('getHistory', sessionId, worksetId)
  const outputKey = (await history()).outputs[0]?.outputKey
  const onOutput = <T>(method: string, fields: object) =>
    ask<T>(method, { sessionId, worksetId, revisionId, outputKey, ...fields })
  return {
    revisionId,
    onOutput,
    inspect: () => onOutput<InspectionPassed>('inspect', { requestedQuality: 'visual' }),
    findings: async () =>
      (await history()).revisions[0]?.observations.flatMap(({ scopes }) => scopes.flatMap(({ findings }) => findings)),
  }
}

const verdicts = (keys: string[], verdict = 'pass', findings: string[] = []) => ({
  text: JSON.stringify({ evaluations: keys.map(scopeKey => ({ scopeKey, verdict, findings })) }),
})

chatJourney('draws previews, and has a model judge each picture once', async (_page, machine) => {
  const temporary = join(machine.folder, 'tmp')
  await mkdir(temporary)
  // The new environment is set between two starts, so that the second one runs with it. With a
  // temporary folder of its own, the profiles counted at the end can only be this program's.
  await machine.quit()
  machine.environment = { TMPDIR: temporary }
  const page = await machine.open()
  await openPartner(page)
  // `attach` takes the first session, so a conversation has to exist by then.
  await say(page, '你好')
  await answered(page, '接入真实的模型')
  const judge = (...replies: { text: string }[]) => machine.cloud.switches.playModel('JSON Schema', replies)

  // Unscripted, the practice model gives no verdict: a pass can only be a scripted or an earlier one.
  const report = await attach(page, machine, '报告.pdf', await printPdf(page, 'A5'))
  // The pages are judged in batches of eight. The second reply covers page-9 to page-11 and omits
  // page-12, and this spoils its whole batch: four findings, not one, while the eight verdicts of
  // the first batch are kept.
  judge(verdicts(PAGES.slice(0, 8)), verdicts(PAGES.slice(8, 11)))
  expect(await report.inspect()).toMatchObject({ status: 'inspection_error' })
  expect(await report.findings()).toEqual(Array(4).fill('视觉模型遗漏了必需检查范围'))
  judge(verdicts(PAGES.slice(8)))
  expect(await report.inspect()).toMatchObject({ ok: true, reusedScopeCount: 8, changedScopeCount: 4 })
  expect(await report.inspect()).toMatchObject({ ok: true, reusedScopeCount: 12, changedScopeCount: 0 })

  // Again twelve pages, but on sheets of twice the area, which is enough to exceed the budget.
  const large = await attach(page, machine, '大报告.pdf', await printPdf(page, 'A4'))
  expect(await large.inspect()).toMatchObject({ code: 'BUDGET_EXHAUSTED' })

  const note = await attach(page, machine, '笔记.md', '# 概要\n\n正文')
  expect(await note.inspect()).toMatchObject({ status: 'inspection_error' })
  // A verdict of `fail` is a result and leads to `needs_revision`, unlike a missing verdict, which
  // leads to `inspection_error`.
  judge(verdicts(['概要'], 'fail', ['标题被裁切']))
  expect(await note.inspect()).toMatchObject({ status: 'needs_revision' })
  // The findings are gathered over the revision's observations, so their order isn't relied on.
  // Sorted, 标 (U+6807) comes before 视 (U+89C6).
  expect((await note.findings())?.sort()).toEqual(['标题被裁切', expect.stringMatching(/^视觉模型/)])

  // What can't be drawn is judged by the user.
  const contract = await attach(page, machine, '合同.docx', 'PK')
  const { candidateDerivedFileId, observationId } = await contract.inspect()
  // Both attempts to publish carry the same idempotency key, so the first answer, `needs_review`,
  // must not stand in the way of the second.
  const candidate = { candidateDerivedFileId, idempotencyKey: 'contract' }
  const publish = (grant = {}) =>
    contract.onOutput('publish', {
      ...candidate,
      expectedHead: contract.revisionId,
      expectedPreviewId: observationId,
      ...grant,
    })
  expect(await publish()).toMatchObject({ status: 'needs_review' })
  const review = { ...candidate, previewObservationId: observationId }
  const { reviewGrantId } = await contract.onOutput<{ reviewGrantId: string }>('grantReview', review)
  expect(await publish({ reviewGrantId })).toMatchObject({ delivery: { status: 'available' } })

  const endless = await attach(page, machine, '长文.md', '# 一节\n'.repeat(10_000))
  // Quitting below cuts this call off; without the `catch` its rejection would go unhandled and
  // fail the test run.
  endless.inspect().catch(() => {})
  const profiles = async () => (await readdir(temporary)).filter(name => name.startsWith('korvane-offscreen'))
  await expect.poll(profiles).toHaveLength(1)
  await machine.quit()
  expect(await profiles()).toEqual([])
})
