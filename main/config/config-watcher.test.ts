/*
 * Checks which callbacks a reported path leads to, using a workspace with one source in a
 * temporary store. The single test follows that source in order from before the start through a
 * change, a saved guide and its deletion to the stop, so each step relies on what the earlier ones
 * left behind.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { configureAppStateStore, SqliteAppStateStore } from '../store/app-state-store'
import { createFileAssetFixture } from '../store/file-assets/testing'
import { ConfigWatcher } from './config-watcher'
import { configureSourceApplicationPort, getSourceApplicationPort } from './sources/source-port'
import { SqliteSourceStore } from './sources/source-store'
import { createSource, deleteSource } from './sources/sources'
import { createWorkspaceAtPath } from './workspace-config'

let fixture: ReturnType<typeof createFileAssetFixture>
beforeEach(() => {
  fixture = createFileAssetFixture()
  configureAppStateStore(new SqliteAppStateStore(fixture.database))
  configureSourceApplicationPort(new SqliteSourceStore(fixture.database, fixture.files))
})
afterEach(() => fixture.remove())

it('tells what a changed file means, but only while it runs', async () => {
  const root = join(fixture.folder, 'notes')
  createWorkspaceAtPath(root, 'Notes')
  const api = { baseUrl: 'https://example.org', authType: 'none' } as const
  const { slug } = await createSource(root, { name: 'Weather', provider: 'example', type: 'api', api })

  const calls: string[] = []
  const watcher = new ConfigWatcher(root, {
    onSourceChange: (source, loaded) => calls.push(`source ${source} ${loaded ? 'changed' : 'gone'}`),
    onSourcesListChange: sources => calls.push(`list of ${sources.length}`),
    onSourceGuideChange: (source, guide) => calls.push(`guide ${source} ${guide.raw}`),
    onStatusIconChange: (workspaceId, fileName) => calls.push(`icon ${workspaceId}/${fileName}`),
    onError: path => calls.push(`error ${path}`),
  })
  // Emptying the shared list gives each expectation only the calls of its own path. This works
  // because the watcher calls back before notifyFileChange returns.
  const callsFor = (path: string): string[] => {
    watcher.notifyFileChange(path)
    return calls.splice(0)
  }

  expect(callsFor(`sources/${slug}`)).toEqual([])
  watcher.start()
  // Backslashes and the ".ai" prefix must lead to the same source as the plain path.
  expect(callsFor(`.ai\\sources\\${slug}\\config.json`)).toEqual([`source ${slug} changed`, 'list of 1'])
  // No guide has been saved yet, so only the list is told.
  expect(callsFor(`sources/${slug}/guide.md`)).toEqual(['list of 1'])
  getSourceApplicationPort().saveGuide(root, slug, 'Be kind')
  expect(callsFor(`sources/${slug}/guide.md`)).toEqual([`guide ${slug} Be kind`, 'list of 1'])
  deleteSource(root, slug)
  expect(callsFor(`sources/${slug}`)).toEqual([`source ${slug} gone`, 'list of 0'])
  // The id is the folder name "notes", not the display name "Notes".
  expect(callsFor('statuses/icons/todo.svg')).toEqual(['icon notes/todo.svg'])
  // Only files directly in the icons folder count.
  expect(callsFor('statuses/icons/old/todo.svg')).toEqual([])
  watcher.stop()
  expect(callsFor('statuses/icons/todo.svg')).toEqual([])
})
