/*
 * Builds the stores and adapters of workspace content and joins them into one module. They share a
 * single database runtime and file service, and the commit, revision and artifact stores are each
 * created once and passed to those that depend on them. The order of construction follows these
 * dependencies, with the cleanup of old work placed before the module.
 */
import type { DatabaseRuntime } from '../store/database-runtime'
import type { FileAssetService } from '../store/file-assets/file-asset-service'
import type { AppStorageLayout } from '../store/storage-layout'
import { clearInterruptedWork } from './clear-interrupted-work'
import { WorkspaceContentModule } from './content-module'
import { ManagedGitRevisionStore } from './git/revision-store'
import { resolveManagedGitRuntime, selfTestManagedGitRuntime } from './git/runtime'
import { FileAssetImportResourceAdapter } from './import-resources'
import { DefaultDeterministicContentInspector } from './inspection/deterministic-inspector'
import { SqliteWorkspaceContentInspectionAdapter } from './inspection/inspection-records'
import { SqliteArtifactRepository } from './publication/artifact-repository'
import { SqliteWorkspaceContentPublicationAdapter } from './publication/publication-adapter'
import { SqliteWorkspaceContentReviewAdapter } from './publication/review-adapter'
import { UserFiles } from './publication/user-files'
import { OffscreenWorkspaceContentRenderer } from './rendering/content-renderer'
import { ClaudeWorkspaceContentVisualEvaluator } from './rendering/visual-evaluator'
import { RunningWork } from './running-work'
import { FileSystemStagedExecutionStore } from './staging/staged-execution-store'
import { SqliteWorkspaceContentCommitAdapter } from './worksets/commit-adapter'

export interface ContentStorage {
  database: DatabaseRuntime
  files: FileAssetService
  storage: AppStorageLayout
  /** Holds the shipped git. */
  resourcesRoot: string
}

/**
 * Puts workspace content together. Runs that the last process left open have ended before anybody can ask; its
 * interrupted deliveries, which may be large, are finished by `publication.recoverPending`.
 */
export async function createWorkspaceContentInfrastructure({
  database,
  files,
  storage,
  resourcesRoot,
}: ContentStorage) {
  // Git comes first: when it cannot be resolved or fails its self-test, the call rejects before
  // any store is built or any old work is cleared.
  const git = await resolveManagedGitRuntime({ resourcesRoot })
  await selfTestManagedGitRuntime(git)

  // The revision store, the renderer and the visual evaluator get this same instance, and it is
  // returned too, so the caller holds the object that all three were given. A second instance
  // would split their work.
  const work = new RunningWork()
  const revisions = new ManagedGitRevisionStore(
    {
      executablePath: git.executablePath,
      execPath: git.execPath,
      repositoriesRoot: storage.workspaceContentRepositoriesDir,
      stagingRoot: storage.workspaceContentApplyStagingDir,
      privateHomeRoot: storage.workspaceContentGitHomeDir,
    },
    work,
  )
  const commit = new SqliteWorkspaceContentCommitAdapter(database)
  const staging = new FileSystemStagedExecutionStore(storage.workspaceContentExecutionStagingDir, files)
  // These three build on each other: userFiles needs artifacts, and publication needs both.
  // Reordering them would use a constant before it is set.
  const artifacts = new SqliteArtifactRepository(database)
  const userFiles = new UserFiles(database, artifacts, files, storage.artifactsRootDir)
  const publication = new SqliteWorkspaceContentPublicationAdapter(artifacts, files, userFiles)
  // Awaited before the module exists, so that no command can open a new run while the leftovers of
  // the last process are still being closed. A failure here rejects the whole call.
  await clearInterruptedWork(database, files, storage)

  const module = new WorkspaceContentModule({
    commit,
    revisions,
    imports: new FileAssetImportResourceAdapter(files),
    staging,
    inspection: new SqliteWorkspaceContentInspectionAdapter({ database, files, commit, revisions }),
    deterministicInspector: new DefaultDeterministicContentInspector(),
    renderer: new OffscreenWorkspaceContentRenderer(work),
    visual: new ClaudeWorkspaceContentVisualEvaluator(work),
    publication,
    review: new SqliteWorkspaceContentReviewAdapter(database),
  })
  // The stores are returned beside the module for callers that use them directly. The adapters for
  // imports, inspection, rendering and review are not, and are reached through the module's
  // commands.
  return { module, commit, revisions, staging, artifacts, userFiles, publication, work }
}
