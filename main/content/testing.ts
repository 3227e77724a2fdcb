/*
 * Sets up a content service for tests over real files and a database, with helpers that all act as
 * one actor in one session. Workspaces and sessions are inserted before the first start, since
 * starting already finishes interrupted deliveries. A test can call `start` again to get a second
 * service over the same database and files.
 */
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createFileAssetFixture } from '../store/file-assets/testing'
import { upsertWorkspace } from '../store/workspace-rows'
import { createWorkspaceContentInfrastructure } from './create-infrastructure'
import { resourcesWithGit } from './git/testing/shipped-git'
import { WorkspaceContentSessionService } from './session/content-session-service'

export type ContentOfTest = Awaited<ReturnType<typeof openContent>>

/** Content over real folders and a database: the partners "w1" and "w2" with the sessions "s1", "s3" and "s2". */
export async function openContent() {
  const { folder, layout: storage, database, files, remove } = createFileAssetFixture()
  // Resolves links in the fixture's folder, so expected paths match those from code that works
  // with real paths.
  const at = (...path: string[]) => join(realpathSync(folder), ...path)
  database.transaction(connection => {
    for (const id of ['w1', 'w2']) {
      // Only the path is stored here; the folder itself appears when `write` puts a file below it.
      upsertWorkspace(connection, { id, name: id, slug: id, rootPath: at(id), createdAt: 1 })
    }
    const addSession = connection.prepare(
      "INSERT INTO sessions (id, workspace_id, token_usage_json, created_at, last_used_at) VALUES (?, ?, '{}', 1, 1)",
    )
    for (const session of [
      ['s1', 'w1'],
      ['s2', 'w2'],
      ['s3', 'w1'],
    ])
      addSession.run(session)
  })

  const resourcesRoot = await resourcesWithGit()

  /** As at a start of the program. */
  async function start() {
    // Each start builds new objects, so whatever the earlier ones held only in memory is gone, as
    // after a restart.
    const infrastructure = await createWorkspaceContentInfrastructure({ database, files, storage, resourcesRoot })
    const service = new WorkspaceContentSessionService({ ...infrastructure, database, files })
    await service.finishInterruptedDeliveries()
    return { ...infrastructure, service }
  }
  // `present` and `upload` stay bound to this first service, also after a test has called `start`
  // again.
  const started = await start()
  const actor = { principalId: 'ann', workspaceId: 'w1', sessionId: 's1' }
  const sourceScopes = [
    { rootPath: at('data'), delivery: 'default' },
    { rootPath: at('w1'), delivery: 'in-place' },
  ] as const

  // Content defaults to the path, so files with different paths differ in hash unless a test says
  // otherwise.
  function write(path: string, data: string | Uint8Array = path): string {
    mkdirSync(dirname(at(path)), { recursive: true })
    writeFileSync(at(path), data)
    return at(path)
  }

  // Gives each upload its own id, so two uploads of one name count as two and not as a repeat.
  let uploads = 0
  return {
    ...started,
    database,
    files,
    storage,
    actor,
    sourceScopes,
    start,
    at,
    write,
    remove,
    /** "data" is the session's private folder, "w1" the partner's. */
    present: (...paths: string[]) => started.service.presentFiles({ ...actor, paths, sourceScopes }),
    upload(fileName: string, data: string | Uint8Array = fileName) {
      const uploadId = `upload-${++uploads}`
      // The asset has to exist first, because the registration refers to it by id and hash.
      const { id, sha256 } = files.write({ storageArea: 'content', relativePath: uploadId, data })
      return started.service.registerUpload({ ...actor, uploadId, fileAssetId: id, fileAssetSha256: sha256, fileName })
    },
    /** The first column of each row. */
    column: (query: string) => database.read(connection => connection.prepare(query).pluck().all()),
  }
}
