/*
 * Times the glob and grep tools on a source tree and on system folders and prints the figures. It
 * checks no result, so it fails only by an error or by the time limit.
 */
import { it } from 'vitest'
import { ToolTestBed } from '/work/main/platform/agent-program/testing/tool-context'
import { globTool } from '/work/main/platform/agent-program/tools/glob'
import { grepTool } from '/work/main/platform/agent-program/tools/grep'
it('bench', async () => {
  const bed = new ToolTestBed({ cwd: '/work/main' })
  // Prints the name, the milliseconds, the number of lines, the length and the first 150
  // characters.
  const t = async (name: string, f: () => Promise<string>) => { const s = performance.now(); const r = await f(); console.log(name, Math.round(performance.now() - s), 'ms', r.split('\n').length, r.length, r.slice(0,150)) }
  for (let i = 0; i < 2; i++) {
  await t('glob ts', () => bed.run(globTool, { pattern: '**/*.ts' }))
  await t('glob nm', () => bed.run(globTool, { pattern: '**/*.js', path: 'node_modules' }))
  await t('glob usr', () => bed.run(globTool, { pattern: '**/*.h', path: '/usr' }))
  await t('grep', () => bed.run(grepTool, { pattern: 'sandbox', output_mode: 'lines' }))
  await t('grep usr', () => bed.run(grepTool, { pattern: 'sandbox', path: '/usr/share' }))
  const env = bed.context.env
  // The changed environment holds for the two runs below. It is put back afterwards so that the
  // next round starts like the first.
  bed.context.env = { PATH: '' }
  await t('plain grep', () => bed.run(grepTool, { pattern: 'sandbox', output_mode: 'lines' }))
  await t('plain grep usr', () => bed.run(grepTool, { pattern: 'sandbox', path: '/usr/share' }))
  bed.context.env = env
  }
}, 100000)
