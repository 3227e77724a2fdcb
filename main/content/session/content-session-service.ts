/*
 * Binds the content operations to one set of services and offers them as properties of a single
 * object. An operation is a plain function that takes the services first; offer fills in that
 * argument, and callers pass the rest. A few properties reach the runs, the user's files, the
 * publication or the running work directly. Arguments, results and errors otherwise pass through
 * unchanged.
 */
import { log } from '../../logging/product-log'
import { findContentFile, readContentFile, resolveContentFile, resolveSourceProjection } from './content-files'
import { ContentRuns } from './content-runs'
import type { ContentServiceOptions, ContentServices } from './content-services'
import { applyControlledChange } from './controlled-change'
import { listDeliveries, listDeliveriesForUser } from './deliveries'
import { applyDeclaredFiles, applyExecutionOutputs } from './execution-outputs'
import { getWorksetHistory } from './history'
import { presentFiles } from './present-files'
import { getPublicationReadiness } from './readiness'
import { diffRevisions, readSource } from './revision-reads'
import { grantReview, publish, registerUpload, requestInspection } from './user-commands'
import { listWorksets, openWorkset, resolveSessionWorkspace, resolveWorkspaceLocator } from './worksets'

/** The one way in which pages, agents and apps reach a workspace's content. */
export class WorkspaceContentSessionService {
  /**
   * Set in the constructor's body, thus after the property initializers below have run. They may
   * capture this object but must not read the services yet.
   */
  private readonly services: ContentServices

  constructor(options: ContentServiceOptions) {
    // One ContentRuns for the whole service: it queues a session's changes in memory, so a second
    // instance would let two changes of one session overlap.
    this.services = { ...options, runs: new ContentRuns(options.database) }
  }

  readonly resolveSessionWorkspace = this.offer(resolveSessionWorkspace)
  readonly resolveWorkspaceLocator = this.offer(resolveWorkspaceLocator)
  /**
   * The services are read at the call, not when the property is made, when they would still be
   * undefined.
   */
  readonly resolveUserVisibleWorkspaceDirectory = (workspaceId: string) =>
    this.services.userFiles.resolveUserVisibleWorkspaceDirectory(workspaceId)

  /**
   * The type is taken from ContentRuns, so a change of the signature there shows up here.
   */
  readonly beginPersistentContentTurn: ContentRuns['beginPersistentContentTurn'] = turn =>
    this.services.runs.beginPersistentContentTurn(turn)
  readonly finishPersistentContentTurn: ContentRuns['finishPersistentContentTurn'] = turn =>
    this.services.runs.finishPersistentContentTurn(turn)

  readonly registerUpload = this.offer(registerUpload)
  readonly applyExecutionOutputs = this.offer(applyExecutionOutputs)
  readonly applyDeclaredFiles = this.offer(applyDeclaredFiles)
  readonly applyControlledChange = this.offer(applyControlledChange)
  readonly presentFiles = this.offer(presentFiles)

  /** Those that the end of the last process cut off. They may be large, so the window comes first. */
  readonly finishInterruptedDeliveries = () =>
    this.services.publication
      .recoverPending()
      .catch(error => log.warn('[workspace-content] interrupted deliveries wait for the next start:', error))

  readonly listWorksets = this.offer(listWorksets)
  readonly openWorkset = this.offer(openWorkset)
  readonly getWorksetHistory = this.offer(getWorksetHistory)
  readonly readSource = this.offer(readSource)
  readonly diffRevisions = this.offer(diffRevisions)

  readonly requestInspection = this.offer(requestInspection)
  readonly getPublicationReadiness = this.offer(getPublicationReadiness)
  readonly grantReview = this.offer(grantReview)
  readonly publish = this.offer(publish)

  readonly listDeliveries = this.offer(listDeliveries)
  readonly listDeliveriesForUser = this.offer(listDeliveriesForUser)
  readonly readContentFile = this.offer(readContentFile)
  /**
   * Answers at once, while readContentFile and resolveContentFile return promises; its errors are
   * thrown straight at the caller.
   */
  readonly findContentFile = this.offer(findContentFile)
  readonly resolveContentFile = this.offer(resolveContentFile)
  readonly resolveSourceProjection = this.offer(resolveSourceProjection)

  /** For the quit: ends git, hidden pages, PDF workers and visual checks. */
  readonly endProcesses = () => this.services.work.endAll()

  /**
   * The inner function reads this.services on each call, which is why offer can be used in
   * initializers. As an arrow function it also keeps its object when it is passed around on its
   * own.
   */
  private offer<Args extends unknown[], Result>(operation: (services: ContentServices, ...args: Args) => Result) {
    return (...args: Args): Result => operation(this.services, ...args)
  }
}
