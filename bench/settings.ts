/*
 * Times how long the workspace settings take to show their rules for a partner with many sources.
 * The data folder is prepared in two steps: a first run of the program signs in and creates the
 * sources, then the rules are written straight into its database. A second run on the same folder
 * is the one measured.
 */
import { join } from 'node:path'
import type { Workspace } from '../common/config/stored-config'
import { SqliteStructuredStateStore } from '../main/config/structured-state/sqlite-structured-state-store'
import { DatabaseRuntime } from '../main/store/database-runtime'
import { inTemporaryFolder, type Measurement, median } from './measurement'
import { type RunningProgram, runProgram } from './running-program'

const PARTNERS = 50
const SOURCES = 30
const RULES = 500

/** The workspace settings of a much used partner, in the real program. */
export const measureSettings = (): Promise<Measurement[]> =>
  inTemporaryFolder(async folder => {
    const first = await runProgram(folder, PARTNERS)
    // The first program quits whether or not the sources were added, and has ended before addRules
    // opens its database.
    const rootPath = await addSources(first).finally(first.quit)
    addRules(folder, rootPath)
    // Finds what the first run stored. The number of partners is left at its default, as it
    // matters only when somebody has to sign in.
    const { page, quit } = await runProgram(folder)
    try {
      await page.evaluate(`location.hash = '#/ai-settings'`)
      const times: number[] = []
      for (let run = 0; run < 5; run++) {
        // Leaves the workspace settings, so that each of the five runs has to build them again.
        await page.getByRole('button', { name: /^外观/ }).click()
        times.push(await page.evaluate<number>(OPEN_WORKSPACE))
      }
      const name = `workspace settings with ${PARTNERS} partners, ${SOURCES} sources, ${RULES} rules`
      return [{ name, value: median(times), limit: 300, unit: 'ms' }]
    } finally {
      await quit()
    }
  })

/** To the partner that the page chooses first. */
async function addSources({ page, ask }: RunningProgram): Promise<string> {
  await page.getByRole('button', { name: '开始任务', exact: true }).first().click()
  await page.waitForURL(/\/chat/)
  // The partner's code is the third part of the hash: "#/a/p1/chat" splits into "#", "a", "p1" and
  // "chat".
  const { id, rootPath } = await page.evaluate<Workspace>(
    `workspaceSessionApi.ensureSessionWorkspace(location.hash.split('/')[2])`,
  )
  for (let number = 0; number < SOURCES; number++) {
    const mcp = { transport: 'http', url: `http://127.0.0.1:9/${number}`, authType: 'none' } as const
    await ask('createSource', id, { name: `Source ${number}`, provider: 'bench', type: 'mcp', mcp })
  }
  return rootPath
}

/**
 * Writes to the file below the user folder that runProgram gives the program. The root path
 * decides which workspace the rules belong to, so it has to be the one addSources returned.
 */
function addRules(folder: string, workspaceRootPath: string) {
  const database = DatabaseRuntime.open(join(folder, 'user/database/korvane.db'))
  // The number makes all 500 patterns different; the page is ready only when it lists exactly that
  // many.
  const allowedBashPatterns = Array.from({ length: RULES }, (_, number) => `^npm run task-${number}$`)
  new SqliteStructuredStateStore(database).savePermissionRules(
    { type: 'workspace', workspaceRootPath },
    { version: '1', allowedBashPatterns },
  )
  database.close()
}

/**
 * Runs inside the page and looks once a frame until the list is complete. The timeout lets that
 * frame be drawn before the time is taken. After 30 seconds it rejects, so a wrong number of rules
 * ends the benchmark instead of hanging it.
 */
const OPEN_WORKSPACE = `new Promise((resolve, reject) => {
  const start = performance.now()
  const rows = [...document.querySelectorAll('nav[aria-label="设置"] button')]
  rows.find(row => row.textContent.startsWith('Workspace')).click()
  const look = () => {
    if (document.querySelectorAll('[aria-label="始终允许规则"] li').length === ${RULES}) {
      setTimeout(() => resolve(performance.now() - start))
    } else if (performance.now() - start > 30000) reject(new Error('The rules are not shown.'))
    else requestAnimationFrame(look)
  }
  requestAnimationFrame(look)
})`
