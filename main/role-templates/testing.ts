/*
 * Builds the setting for tests of roles: a service over a real database, real files and real
 * knowledge, with mocks where something would run or be scheduled. `openRoles` starts from
 * `openPartners`, redirects the temporary folder, and then creates the services in the order in
 * which they need each other. The small helpers make package contents, which `write` puts on disk
 * as a folder and `writeArchive` as a file.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { vi } from 'vitest'
import { FilesystemSkillStore } from '../config/skills/filesystem-skill-store'
import { configureSkillApplicationPort } from '../config/skills/skill-port'
import { RuntimeAuditLogService } from '../digital-humans/runtime/runtime-audit-log'
import { RuntimePythonEnvironmentService } from '../environments/python-environment'
import { createRuntimeHomePaths } from '../environments/runtime-home'
import { runKnowledgeBaseInProcess } from '../knowledge/testing'
import { createRunnableAgentService } from '../partners/agents/create-runnable-agent-service'
import { KnowledgeLibrary } from '../partners/knowledge/knowledge-library'
import { openPartners } from '../partners/testing'
import { ScheduledTaskRepository } from '../workflows/schedules/scheduled-task-repository'
import { ScheduledTaskService } from '../workflows/schedules/scheduled-task-service'
import { DigitalHumanTemplateService } from './template-service'
import { createStoredZipBuffer } from './zip-writer'

export type Roles = Awaited<ReturnType<typeof openRoles>>
export type PackageFiles = Record<string, string | Uint8Array>

/**
 * `fields` replaces the description line, so a test can add other front matter or leave the
 * description out.
 */
export const skillText = (name: string, fields = 'description: Does it') =>
  `---\nname: ${name}\n${fields}\n---\nDo it.\n`

/** The least that is a template. */
export const smallestPackage = (id = 'seller'): PackageFiles => ({
  'dh.manifest.json': JSON.stringify({ id, name: '销售', version: '1.0' }),
  'role.manifest.json': '{}',
  'role.md': '你是销售。\n',
})

export const zipOfFiles = (files: PackageFiles): Promise<Buffer> =>
  createStoredZipBuffer(
    Object.entries(files).map(([name, content]) => ({ name, content: Buffer.from(content) })),
    Infinity,
  )

/** The partners "W1" and "W2" of `openPartners` with everything real that a role is spread over. */
export async function openRoles() {
  const partners = await openPartners()
  const { folder, database, files, workspaces, service } = partners
  const temporaryFolder = join(folder, 'tmp')
  mkdirSync(temporaryFolder)
  // Node's `tmpdir()` reads `TMPDIR` on POSIX systems and `TEMP` on Windows. Set before the
  // services are made, this keeps their temporary folders inside the fixture, where `leftovers`
  // can list them.
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, temporaryFolder)
  configureSkillApplicationPort(new FilesystemSkillStore(code => join(service.getWorkspacePath(code), 'skills')))
  runKnowledgeBaseInProcess()

  // Sessions are mocked, so agents can be installed and listed but hold no conversation.
  const agents = createRunnableAgentService({
    database,
    files,
    sessions: { getStoredSession: vi.fn(), sendMessage: vi.fn() },
    profile: () => null,
    // Goes back from a workspace folder to its partner by comparing paths exactly; any other
    // folder gives undefined.
    findPartnerCode: root => ['W1', 'W2'].find(code => service.getWorkspacePath(code) === root),
    partners: () => service,
  })
  // `openPartners` brought its own `agents`. Its `get` now asks the real service, so that the
  // partners see the agents that a hire installs. A null from there becomes undefined.
  vi.spyOn(partners.agents, 'get').mockImplementation(slug => agents.getAgent(slug) ?? undefined)
  // Tasks are really stored, but the scheduler and the execution are mocks, so no cron ever fires
  // during a test.
  const scheduledTasks = new ScheduledTaskService({
    tasks: new ScheduledTaskRepository(database, () => 'ann'),
    cache: partners.cache,
    scheduler: { addJob: vi.fn(), updateJob: vi.fn(), removeJob: vi.fn() },
    settings: { getSetting: vi.fn() },
    execution: { enqueue: vi.fn(), enqueueIfIdle: vi.fn() },
    runLogs: { createRunLog: vi.fn() },
  })
  const python = new RuntimePythonEnvironmentService(createRuntimeHomePaths())
  const knowledge = new KnowledgeLibrary({ database, files, workspaces, scopes: service, python })
  const roles = new DigitalHumanTemplateService({
    partners: service,
    agents,
    scheduledTasks,
    knowledge,
    files,
    auditLog: new RuntimeAuditLogService(database),
    pythonRef: python.defaultRef(),
  })

  /** Answers the folder. */
  function write(name: string, contents: PackageFiles): string {
    // Adds and overwrites, but removes nothing that an earlier call left under the same name.
    // Without contents no folder is made, though its path is still answered.
    for (const [path, content] of Object.entries(contents)) {
      mkdirSync(dirname(join(folder, name, path)), { recursive: true })
      writeFileSync(join(folder, name, path), content)
    }
    return join(folder, name)
  }

  return {
    ...partners,
    roles,
    agents,
    scheduledTasks,
    knowledge,
    temporaryFolder,
    write,
    // Uses one path for all archives, so a second call replaces the first.
    writeArchive: (archive: Uint8Array) => join(write('archives', { 'package.zip': archive }), 'package.zip'),
    leftovers: () => readdirSync(temporaryFolder),
    // Counts the rows of all partners together, so 0 means that nobody has a revision yet.
    countRevisions: () => partners.rows('SELECT id FROM digital_human_policies').length,
  }
}
