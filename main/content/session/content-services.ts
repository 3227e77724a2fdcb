/*
 * Declares what the content operations are handed: the stores and ports that the program supplies,
 * the runs that the session service adds, and the caller's identity. Operations take these as
 * arguments and so keep no state of their own here.
 */
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { WorkspaceContentModule } from '../content-module'
import type { CommitPort, RevisionStore } from '../ports'
import type { SqliteArtifactRepository } from '../publication/artifact-repository'
import type { SqliteWorkspaceContentPublicationAdapter } from '../publication/publication-adapter'
import type { UserFiles } from '../publication/user-files'
import type { RunningWork } from '../running-work'
import type { FileSystemStagedExecutionStore } from '../staging/staged-execution-store'
import type { ContentRunOwner, ContentRuns } from './content-runs'

export interface ContentServiceOptions {
  database: DatabaseRuntime
  files: FileAssetService
  module: WorkspaceContentModule
  /**
   * Nothing can be committed through this port by its type; a controlled change, for one, goes
   * through module.apply.
   */
  commit: Omit<CommitPort, 'commitApply'>
  revisions: RevisionStore
  staging: FileSystemStagedExecutionStore
  artifacts: SqliteArtifactRepository
  publication: Pick<SqliteWorkspaceContentPublicationAdapter, 'recoverPending'>
  userFiles: UserFiles
  work: RunningWork
}

/** What the operations of the session service work with. */
export interface ContentServices extends ContentServiceOptions {
  /**
   * Shared by all operations of one service, since the queue and the begun roots live in its
   * memory.
   */
  runs: ContentRuns
}

/** Who asks, from which session. */
export interface Actor extends ContentRunOwner {
  principalId: string
}

/** Without the root run of a turn, an operation begins one. */
export interface TurnActor extends Actor {
  rootExecutionRunId?: string
}
