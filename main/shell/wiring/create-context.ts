/*
 * Opens the database and builds on it, step by step, the stores, repositories, infrastructure,
 * services and workflows that make up the bootstrap context. Several modules keep a store or
 * reader of their own, which is installed here through their configure functions. Later steps take
 * the results of earlier ones, so the order matters. A failure after opening closes the database
 * and goes on to the caller. Outbox events are turned into events on the bus once a dispatcher
 * delivers them.
 */
import { resolveAuthPrincipalId, resolveLocalPrincipalId } from '../../../common/apps/account'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { configureAuthProfileReader } from '../../account/current-profile'
import { configureDebugTraceUserIdProvider } from '../../agent/observability/langfuse-runtime'
import { configureManagedSessionContentStore } from '../../config/sessions/session-content-store'
import { configureSessionStateStore } from '../../config/sessions/session-state-store'
import { FilesystemSkillStore } from '../../config/skills/filesystem-skill-store'
import { configureSkillApplicationPort } from '../../config/skills/skill-port'
import { configureSourceApplicationPort } from '../../config/sources/source-port'
import { SqliteSourceStore } from '../../config/sources/source-store'
import { SqliteStructuredStateStore } from '../../config/structured-state/sqlite-structured-state-store'
import { configureStructuredStateStore } from '../../config/structured-state/structured-state-store'
import type { ElectronEventBus } from '../../desktop/event-bus'
import { configureDigitalHumanRuntimeStore } from '../../digital-humans/runtime-registry'
import { SqliteDigitalHumanRuntimeStore } from '../../digital-humans/sqlite-runtime-store'
import { log } from '../../logging/product-log'
import { SqliteSessionStateStore } from '../../sessions/store/sqlite-session-state-store'
import { configureProductAccountProvider } from '../../sources/credentials/product-account'
import { configureAppStateStore, SqliteAppStateStore } from '../../store/app-state-store'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { FileAssetService } from '../../store/file-assets/file-asset-service'
import { OutboxDispatcher, type OutboxEvent } from '../../store/outbox-dispatcher'
import { openDatabase, type Rescue } from '../../store/rescue/open-database'
import { getAppStorageLayout } from '../../store/storage-layout'
import { resolveManagedWorkspaceId } from '../../store/workspace-lookup'
import { toWorkspaceContentChangedEvent } from './content-change-notice'
import type { AppBootstrapContext } from './context'
import { createInfrastructure } from './infrastructure'
import { installKnowledgeRootResolver } from './knowledge-root'
import { createRepositories } from './repositories'
import { createServices } from './services'
import { createWorkflowServices } from './workflows'

/** Builds, in a fixed order and without waiting, all that start-up needs before it can serve a page. */
export function createAppBootstrapContext(): AppBootstrapContext {
  const storage = getAppStorageLayout()
  // rescue is set only when there is something to tell the user about a rebuilt database; the
  // start then goes on with the new one.
  const { database: databaseRuntime, rescue } = openDatabase(storage.databaseFile, storage.databaseCopy)
  if (rescue) tellOfRescue(rescue)
  // From here on the database is open, so an error in any step below must close it before it
  // leaves this function.
  try {
    const fileAssetService = new FileAssetService(databaseRuntime, storage)
    // Runs before the file service is handed to any store or repository, so none of them works
    // with it ahead of this recovery.
    fileAssetService.recoverPending()
    // Adapts the file service to the session content store, whose callers know a file's id as
    // fileAssetId.
    configureManagedSessionContentStore({
      write: file => {
        const { id, absolutePath } = fileAssetService.writeSessionContent(file)
        return { fileAssetId: id, absolutePath }
      },
      read: address => fileAssetService.readSessionContent(address),
      delete: fileAssetId => fileAssetService.delete(fileAssetId),
    })
    // The locator is resolved to a workspace id at each lookup, not once at start, so workspaces
    // added later are found as well.
    configureSkillApplicationPort(
      new FilesystemSkillStore(locator =>
        storage.workspaceSkillsDir(resolveManagedWorkspaceId(databaseRuntime, locator)),
      ),
    )
    configureSourceApplicationPort(new SqliteSourceStore(databaseRuntime, fileAssetService))
    installKnowledgeRootResolver(databaseRuntime, storage)
    configureAppStateStore(new SqliteAppStateStore(databaseRuntime))
    configureStructuredStateStore(new SqliteStructuredStateStore(databaseRuntime))
    configureSessionStateStore(new SqliteSessionStateStore(databaseRuntime))
    configureDigitalHumanRuntimeStore(new SqliteDigitalHumanRuntimeStore(databaseRuntime))

    const repositories = createRepositories(databaseRuntime, storage, fileAssetService)
    // Reads the profile anew at each call, so a sign-in or sign-out shows without configuring
    // again.
    configureAuthProfileReader(() => repositories.authRepository.getUserProfile())
    // Without a profile both fields are empty strings, so callers get an object in any case.
    configureProductAccountProvider(() => {
      const profile = repositories.authRepository.getUserProfile()
      return { accountId: resolveAuthPrincipalId(profile) ?? '', loginToken: profile?.token ?? '' }
    })
    configureDebugTraceUserIdProvider(() => resolveLocalPrincipalId(repositories.authRepository.getUserProfile()))
    const infrastructure = createInfrastructure(repositories)

    // async turns an error thrown while publishing into a rejected promise, which the dispatcher
    // gets as the outcome of its handler.
    const outboxDispatcher = new OutboxDispatcher(databaseRuntime, async event =>
      publishOutboxEvent(databaseRuntime, infrastructure.eventBus, event),
    )
    // Services take the repositories and the infrastructure, and workflows take the services, so
    // these calls cannot change places.
    const services = createServices(repositories, infrastructure, storage)
    const workflows = createWorkflowServices(databaseRuntime, repositories, services)
    return { databaseRuntime, fileAssetService, outboxDispatcher, ...infrastructure, ...services, ...workflows }
  } catch (error) {
    closeAfterFailure(databaseRuntime)
    throw error
  }
}

/**
 * Logs the counts and shows them in an error box. With 0 sessions the box says that nothing could
 * be recovered, whatever the message count; the path of the old file is added only if there is
 * one.
 */
function tellOfRescue({ sessions, messages, damagedFile }: Rescue): void {
  log.error(`[database] rescued: sessions=${sessions} messages=${messages} damagedFile=${damagedFile ?? 'none'}`)
  const found = sessions > 0 ? `找回了 ${sessions} 个对话和 ${messages} 条消息。` : '没有找到可以恢复的对话。'
  const place = damagedFile ? `\n原来的文件没有删除，保存在：${damagedFile}` : ''
  desktopShell().app.showErrorBox('Korvane 的数据文件损坏或丢失，已经重新建立', found + place)
}

/**
 * The notice for pages comes first, and only for content changes; the raw event follows for every
 * kind. An error in the workspace lookup stops both.
 */
function publishOutboxEvent(database: DatabaseRuntime, eventBus: ElectronEventBus, event: OutboxEvent): void {
  const notice = toWorkspaceContentChangedEvent(database, event)
  if (notice) eventBus.emit('workspace-content:changed', notice)
  eventBus.emit('outbox:event', event)
}

/**
 * An error from close is only logged, so that the caller still receives the one that made the
 * start fail.
 */
function closeAfterFailure(databaseRuntime: DatabaseRuntime): void {
  try {
    databaseRuntime.close()
  } catch (error) {
    console.error('[bootstrap] failed to close SQLite after context initialization error:', error)
  }
}
