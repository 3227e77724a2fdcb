/*
 * Measures the partner services without a window: snapshots of fifty partners at once, then
 * inspecting, hiring and exporting a large package. Both measurements share one set of services on
 * a temporary folder and run one after the other, so neither disturbs the other's times. Opening
 * has a fixed order, because the modules read their surroundings while they load; closing stops
 * the services before the environment is put back.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { promisify } from 'node:util'
import { zipSync } from 'fflate'
import { createInMemoryShell } from '../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../platform/desktop-shell/main'
import { inTemporaryFolder, type Measurement, median } from './measurement'

const ROOT = resolve(import.meta.dirname, '..')
const CODES = Array.from({ length: 50 }, (_, index) => `W${index}`)
/**
 * Receives the large package, so that the fifty partners with skills stay untouched.
 */
const NEWCOMER = 'N'

/** Python says how long the extraction alone takes, without its own start. */
const PLAIN_EXTRACTION = `
import sys, time, zipfile
start = time.perf_counter()
zipfile.ZipFile(sys.argv[1]).extractall(sys.argv[2])
print((time.perf_counter() - start) * 1000)`

type Partners = Awaited<ReturnType<typeof openPartners>>

/** What roles cost the list of partners, and what a large package costs everybody else. */
export const measureRoles = (): Promise<Measurement[]> =>
  inTemporaryFolder(async folder => {
    // A copy, because process.env itself is changed while the partners are opened.
    const environment = { ...process.env }
    const partners = await openPartners(folder)
    try {
      return [await measureSnapshots(partners), ...(await measurePackage(partners, folder))]
    } finally {
      await partners.close()
      process.env = environment
    }
  })

/** The program's own wiring, without a window. Its modules ask for their folders as soon as they are loaded. */
async function openPartners(folder: string) {
  // Has to come before the imports below. They are dynamic for this reason: static ones would load
  // the modules before the shell and the storage folders are set.
  installDesktopShell(createInMemoryShell({ userData: join(folder, 'user'), appPath: ROOT }))
  const { applyAppStorageEnvironment, getAppStorageLayout } = await import('../main/store/storage-layout')
  applyAppStorageEnvironment(getAppStorageLayout())
  // An earlier measurement may have ended the thread, which is for good.
  const { KNOWLEDGE_THREAD_FILE, KnowledgeThreadClient } = await import('../main/knowledge/thread-client')
  const { configureKnowledgeThread } = await import('../main/knowledge/knowledge-base')
  configureKnowledgeThread(new KnowledgeThreadClient(join(ROOT, KNOWLEDGE_THREAD_FILE)))
  const context = (await import('../main/shell/wiring/create-context')).createAppBootstrapContext()
  const sessions = await (await import('../main/shell/wiring/session-manager')).startSessionManager()
  const services = (await import('../main/shell/wiring/partners')).createPartnerServices(context, sessions)
  // Makes the 50 partners and the newcomer known before anything asks for them; the code doubles
  // as name and folder.
  await context.workspaceService.syncWorkspaceCacheWorkspaces(
    [...CODES, NEWCOMER].map(code => ({ wkpCode: code, wkpName: code, ownerDir: code })),
  )
  return {
    roles: services.digitalHumanTemplateService,
    contentFolderOf: services.workspaceSessionService.getWorkspacePath,
    // The library is stopped first, while the database is still open.
    async close() {
      await services.knowledgeLibrary.stop()
      context.databaseRuntime.close()
    },
  }
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function measureSnapshots({ roles, contentFolderOf }: Partners): Promise<Measurement> {
  const slugs = Array.from({ length: 10 }, (_, index) => `skill-${index}`)
  for (const code of CODES) {
    // The skill files must lie in the partner's folder before their slugs are enabled below.
    for (const slug of slugs) {
      const skill = join(contentFolderOf(code), 'skills', slug)
      mkdirSync(skill, { recursive: true })
      writeFileSync(
        join(skill, 'SKILL.md'),
        `---\nname: ${slug}\ndescription: 整理一周的工作\n---\n${'照着做。'.repeat(300)}`,
      )
    }
    roles.ensurePartnerRuntime(code)
    await roles.setEnabledSkillSlugs(code, slugs)
  }
  const times = []
  // The fifty snapshots are requested together, so a round lasts until the slowest is there. The
  // method is passed without its object and also receives the index and array from map.
  for (let round = 0; round < 3; round++)
    times.push(await timed(() => Promise.all(CODES.map(roles.getBuilderSnapshot))))
  return { name: 'snapshots of 50 partners with 10 skills each', value: median(times), limit: 400, unit: 'ms' }
}

/**
 * Inspection is given as a ratio to Python's plain extraction of the same file, hiring and export
 * as the longest delay of the event loop.
 */
async function measurePackage({ roles }: Partners, folder: string): Promise<Measurement[]> {
  const files: Record<string, Uint8Array> = {
    'dh.manifest.json': Buffer.from('{"id":"large","name":"Large","version":"1"}'),
    'role.manifest.json': Buffer.from('{}'),
    'role.md': Buffer.from('A librarian'),
  }
  // The export adds two files of its own.
  for (let index = 0; index < 1_995; index++) {
    // 13,000 random bytes become 26,000 hex characters, about 52 MB over 1,995 files. Random text
    // offers no repeats to the compression, which can only use that each character carries four
    // bits. With the three files above and the two of the export this makes 2,000.
    files[`resources/docs/${index % 20}/文档 ${index}.md`] = Buffer.from(randomBytes(13_000).toString('hex'))
  }
  const templatePath = join(folder, 'large.zip')
  writeFileSync(templatePath, zipSync(files, { level: 1 }))

  const ratios = []
  // Each round times Python and the program right after each other, so a busy machine affects
  // both. Every extraction gets a new folder and never overwrites files.
  for (let round = 0; round < 3; round++) {
    const plain = await promisify(execFile)('python3', [
      '-c',
      PLAIN_EXTRACTION,
      templatePath,
      join(folder, `plain-${round}`),
    ])
    // Number ignores the line break that print adds. 900 ms against Python's 600 gives 1.5.
    ratios.push((await timed(() => roles.inspectLocalTemplate(templatePath))) / Number(plain.stdout))
  }
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  // Hiring comes first, since the export reads what it has created for the newcomer.
  await roles.instantiateLocalTemplate({ wkpCode: NEWCOMER, templatePath })
  await roles.exportLocalTemplate({ wkpCode: NEWCOMER, outputPath: join(folder, 'again.zip') })
  delay.disable()
  // The histogram counts in nanoseconds, so dividing by a million gives milliseconds: 45,000,000
  // becomes 45.
  return [
    {
      name: "inspecting 2,000 files and 50 MB, against Python's zipfile",
      value: median(ratios),
      limit: 2,
      unit: 'times',
    },
    { name: 'longest stop while that package is hired and exported', value: delay.max / 1e6, limit: 100, unit: 'ms' },
  ]
}
