import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { WorkspaceContentModule } from '../content-module'
import type { KeyedQueue } from '../keyed-queue'
import type { CommitPort, RevisionStore } from '../ports'
import type { SqliteArtifactRepository } from '../publication/artifact-repository'
import type { RunningWork } from '../running-work'
import type { FileSystemStagedExecutionStore } from '../staging/staged-execution-store'
import type { ContentRunOwner, ContentRuns } from './content-runs'

export interface ContentServiceOptions {
  database: DatabaseRuntime
  files: FileAssetService
  module: WorkspaceContentModule
  commit: Omit<CommitPort, 'commitApply'>
  revisions: RevisionStore
  staging: FileSystemStagedExecutionStore
  artifacts: SqliteArtifactRepository
  work: RunningWork
  /** Holds the folders of workspaces that have none of their own. */
  deliveryRoot?: string
}

/** What the operations of the session service work with. */
export interface ContentServices extends ContentServiceOptions {
  runs: ContentRuns
  /** By folder: a name that was found free stays so until its copy is there. */
  placements: KeyedQueue
}

/** Who asks, from which session. */
export interface Actor extends ContentRunOwner {
  principalId: string
}

/** Without the root run of a turn, an operation begins one. */
export interface TurnActor extends Actor {
  rootExecutionRunId?: string
}
