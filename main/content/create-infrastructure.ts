import type { DatabaseRuntime } from '../store/database-runtime'
import type { FileAssetService } from '../store/file-assets/file-asset-service'
import type { AppStorageLayout } from '../store/storage-layout'
import { clearInterruptedWork } from './clear-interrupted-work'
import { WorkspaceContentModule } from './content-module'
import { FileAssetImportResourceAdapter } from './import-resources'
import { DefaultDeterministicContentInspector } from './inspection/deterministic-inspector'
import { SqliteWorkspaceContentInspectionAdapter } from './inspection/inspection-records'
import type { ContentRenderer, RevisionStore } from './ports'
import { SqliteArtifactRepository } from './publication/artifact-repository'
import { SqliteWorkspaceContentPublicationAdapter } from './publication/publication-adapter'
import { SqliteWorkspaceContentReviewAdapter } from './publication/review-adapter'
import { FileSystemStagedExecutionStore } from './staging/staged-execution-store'
import { SqliteWorkspaceContentCommitAdapter } from './worksets/commit-adapter'
import { EMPTY_CHANGES } from './worksets/records'

export interface ContentStorage {
  database: DatabaseRuntime
  files: FileAssetService
  storage: AppStorageLayout
}

const unavailable = (name: string) => () => Promise.reject(new Error(`${name} is unavailable`))
const noGit = unavailable('Managed Git')

/** Puts workspace content together, and finishes what the last process left half done before anybody can ask. */
export async function createWorkspaceContentInfrastructure({ database, files, storage }: ContentStorage) {
  const revisions: RevisionStore = {
    prepare: noGit,
    verifyCommit: noGit,
    diff: noGit,
    readFile: noGit,
    discard: noGit,
    summarizeChanges: async () => EMPTY_CHANGES,
  }
  const renderer: ContentRenderer = { fingerprint: 'unavailable', render: unavailable('Renderer') }

  const commit = new SqliteWorkspaceContentCommitAdapter(database)
  const staging = new FileSystemStagedExecutionStore(storage.workspaceContentExecutionStagingDir, files)
  const artifacts = new SqliteArtifactRepository(database)
  const publication = new SqliteWorkspaceContentPublicationAdapter(artifacts, files)
  await clearInterruptedWork(database, files, storage)
  await publication.recoverPending()

  const module = new WorkspaceContentModule({
    commit,
    revisions,
    imports: new FileAssetImportResourceAdapter(files),
    staging,
    inspection: new SqliteWorkspaceContentInspectionAdapter({ database, files, commit, revisions }),
    deterministicInspector: new DefaultDeterministicContentInspector(),
    renderer,
    publication,
    review: new SqliteWorkspaceContentReviewAdapter(database),
  })
  return { module, commit, revisions, staging, artifacts }
}
