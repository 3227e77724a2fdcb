import { join } from 'node:path'
import { vi } from 'vitest'
import type { Workspace } from '../../common/config/stored-config'
import type { DigitalHumanRoleProfile } from '../../common/digital-humans/role-template'
import type { RunnableAgent } from '../../common/partners/runnable-agent'
import { AppManifestService } from '../apps/bridge/app-manifest-service'
import { withoutRuns } from '../apps/bridge/testing'
import { WorkspaceBridgeService } from '../apps/bridge/workspace-bridge-service'
import { RunLogRepository } from '../apps/run-logs/run-log-repository'
import { RunLogService } from '../apps/run-logs/run-log-service'
import { WorkspaceCacheRepository } from '../apps/workspaces/workspace-cache-repository'
import { FilesystemSkillStore } from '../config/skills/filesystem-skill-store'
import { configureSkillApplicationPort } from '../config/skills/skill-port'
import { buildDefaultRuntimeRoleProfile } from '../digital-humans/runtime/role-defaults'
import { configureDigitalHumanRuntimeStore } from '../digital-humans/runtime-registry'
import { SqliteDigitalHumanRuntimeStore } from '../digital-humans/sqlite-runtime-store'
import { writeRuntimeInstall } from '../digital-humans/template-install'
import { createRuntimeHomePaths } from '../environments/runtime-home'
import { createFileAssetFixture } from '../store/file-assets/testing'
import { createWorkspaceSessionService } from './profile/workspace-session-service'

/** Partners "W1" with the apps "A1" and "A2", and "W2" without any, over real stores of their own. */
export async function openPartners() {
  const fixture = createFileAssetFixture()
  const { folder, layout, database, files } = fixture
  // Both homes are moved below the fixture's folder, so that runtime files of a test don't land in
  // those of the machine.
  vi.stubEnv('KORVANE_RUNTIME_HOME', join(folder, 'runtime'))
  vi.stubEnv('KORVANE_EXECUTION_ENVS_HOME', join(folder, 'envs'))
  configureDigitalHumanRuntimeStore(new SqliteDigitalHumanRuntimeStore(database))
  const skillsDir = join(folder, 'skills')
  configureSkillApplicationPort(new FilesystemSkillStore(() => skillsDir))

  // The cache and the bridge service get the same root, so both work from the same place for a
  // partner's files.
  const deliveryRoot = layout.artifactsRootDir
  const cache = new WorkspaceCacheRepository(database, deliveryRoot)
  await cache.syncWorkspaces([
    { wkpCode: 'W1', wkpName: 'One', ownerDir: 'one' },
    { wkpCode: 'W2', wkpName: 'Two', ownerDir: 'two' },
  ])
  // Comes after the workspaces, which the apps name by `wkpCode`. One version has spaces around it
  // and the other is missing, so tests can see both cases.
  await cache.syncAppInstances([
    { appCode: 'A1', wkpCode: 'W1', appName: 'First', appVersion: ' 1.2 ', source: 0 },
    { appCode: 'A2', wkpCode: 'W1', appName: 'Second', source: 0 },
  ])
  const workspaces = new WorkspaceBridgeService({
    cache,
    ...withoutRuns(),
    runLogs: new RunLogService(new RunLogRepository(database, () => 'ann')),
    manifests: new AppManifestService(cache),
    deliveryRoot,
  })

  /** Gives the partner a role of its own. */
  const install = (
    wkpCode: string,
    roleProfile: DigitalHumanRoleProfile,
    prompts = { system: 'Rules', role: 'A seller' },
  ) =>
    writeRuntimeInstall(files, {
      digitalHumanInstanceId: `dh-${wkpCode}`,
      roleId: 'seller',
      workspaceRoot: workspaces.getWorkspaceLocalPath(wkpCode) ?? '',
      templateRef: { id: 'seller', version: '1', name: 'Seller' },
      roleProfile,
      systemPrompt: prompts.system,
      rolePrompt: prompts.role,
      pythonRef: 'execution-envs/python/default',
    })

  // Empty at first. The service asks this map at each call, so an agent that a test adds later is
  // found as well.
  const agents = new Map<string, RunnableAgent>()
  const agentWorkspaces: Workspace[] = []
  const service = createWorkspaceSessionService({
    database,
    files,
    workspaces,
    agents: { listAgents: () => [...agents.values()], getAgent: slug => agents.get(slug) ?? null },
    sessions: {
      getWorkspaces: () => agentWorkspaces,
      // Without an id each workspace is called "made", so a test that needs two of them must pass
      // ids. The fixed `createdAt` keeps results comparable.
      createWorkspaceAtPath: (name, rootPath, _defaults, id = 'made') => {
        const workspace = { id, name, slug: id, rootPath, createdAt: 1 }
        agentWorkspaces.push(workspace)
        return workspace
      },
    },
    // A partner that needs a runtime gets the default role; a test that wants another one calls
    // `install` itself.
    ensurePartnerRuntime: wkpCode => install(wkpCode, buildDefaultRuntimeRoleProfile()),
    runtimeHome: createRuntimeHomePaths(),
  })

  return {
    ...fixture,
    cache,
    workspaces,
    agents,
    agentWorkspaces,
    skillsDir,
    service,
    install,
    // With `raw`, each row is an array of column values instead of an object, which keeps
    // expectations short.
    rows: (sql: string) => database.read(connection => connection.prepare(sql).raw().all()),
    remove() {
      // `vi.unstubAllEnvs` takes back every stubbed variable, including those that the test
      // stubbed itself.
      fixture.remove()
      vi.unstubAllEnvs()
    },
  }
}
