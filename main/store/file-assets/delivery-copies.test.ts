/*
 * Checks the two ways in which an asset's bytes are copied out: into a delivery that was recorded
 * beforehand, and to a path of the user's own. Before each test a new fixture stores one source
 * file with the six bytes "report". The tests then write to the disk directly, past the service,
 * to act as a crash, a changed source or another writer. Folder listings show that no temporary
 * file stays behind.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { sha256 } from '../../../platform/sha256'
import type { FileAsset } from './file-asset-service'
import { createFileAssetFixture } from './testing'

let fixture: ReturnType<typeof createFileAssetFixture>
let source: FileAsset
beforeEach(() => {
  fixture = createFileAssetFixture()
  source = fixture.files.write({ storageArea: 'content', relativePath: 'report.txt', data: 'report' })
})
afterEach(() => fixture.remove())

describe('delivering an asset', () => {
  /** Publication records the delivery's size and digest before any bytes are there. */
  const recordDelivery = (sha256 = source.sha256) =>
    fixture.database.transaction(connection =>
      connection
        .prepare(
          `INSERT INTO file_assets (id, storage_area, relative_path, size, sha256, status, created_at, updated_at)
           VALUES ('d1', 'delivery', 'w1/report.txt', 6, ?, 'pending', 0, 0)`,
        )
        .run(sha256),
    )
  const deliver = () =>
    fixture.files.materializePendingFromAsset({
      assetId: 'd1',
      sourceAssetId: source.id,
      expectedSha256: source.sha256,
    })

  it('puts the recorded bytes in place, and accepts them when it runs again', async () => {
    recordDelivery()
    const target = fixture.files.resolve('delivery', 'w1/report.txt')
    const result = { size: 6, sha256: source.sha256, absolutePath: target }
    mkdirSync(dirname(target), { recursive: true })
    // Left by a run that stopped. The copy opens its temporary file with `wx`, so it would fail
    // with EEXIST if this were not removed first.
    writeFileSync(join(dirname(target), '.report.txt.d1.tmp'), 'rep')
    // Not awaited, so that the next call meets a copy still under way.
    const first = deliver()
    await expect(deliver()).rejects.toThrow('File asset is being written: d1')
    expect(await first).toEqual(result)
    // This run finds the target in place, compares its digest and copies nothing.
    expect(await deliver()).toEqual(result)
    expect(readdirSync(dirname(target))).toEqual(['report.txt'])
    // Only the bytes were moved; completing the row is left to publication.
    expect(fixture.files.get('d1').status).toBe('pending')
  })

  it('keeps a file of somebody else, and refuses a source that has changed', async () => {
    recordDelivery()
    const target = fixture.files.resolve('delivery', 'w1/report.txt')
    // "forged" has six letters like "report": the size still fits and only the hash gives the
    // change away.
    writeFileSync(source.absolutePath, 'forged')
    await expect(deliver()).rejects.toThrow(`File asset changed while being materialized: ${source.id}`)
    expect(readdirSync(dirname(target))).toEqual([])
    // The source is still changed, but a file at the target is checked before copying starts, so
    // the conflict is what gets reported.
    writeFileSync(target, 'theirs')
    await expect(deliver()).rejects.toThrow('Materialized file conflicts with pending intent: d1')
    expect(readFileSync(target, 'utf8')).toBe('theirs')
  })

  it('refuses a delivery that was recorded with another digest', async () => {
    // The source is intact here; the recorded digest differs from it, which is refused before the
    // target is looked at.
    recordDelivery('0'.repeat(64))
    await expect(deliver()).rejects.toThrow('Pending file asset intent does not match its source: d1')
  })
})

describe('copying an asset to the user', () => {
  it('makes the folder, replaces only the file that is named to it, and leaves that when the copy fails', async () => {
    const destinationPath = join(fixture.folder, 'user', 'new', 'report.txt')
    const project = (replacedSha256?: string) =>
      fixture.files.projectToPath({ assetId: source.id, destinationPath, replacedSha256 })
    expect(await project()).toEqual({ size: 6, sha256: source.sha256, absolutePath: destinationPath })
    writeFileSync(destinationPath, 'edited')
    // Without a hash the taken place is left alone. With the source's hash it is too, because the
    // file now holds "edited".
    expect([await project(), await project(source.sha256)]).toEqual([undefined, undefined])
    expect(readFileSync(destinationPath, 'utf8')).toBe('edited')
    expect(await project(sha256('edited'))).toMatchObject({ sha256: source.sha256 })
    expect(readFileSync(destinationPath, 'utf8')).toBe('report')

    // The copy is checked before the destination, so this throws instead of giving undefined for a
    // place that is taken.
    writeFileSync(source.absolutePath, 'forged')
    await expect(project()).rejects.toThrow(`File asset changed while being projected: ${source.id}`)
    expect(readFileSync(destinationPath, 'utf8')).toBe('report')
    expect(readdirSync(dirname(destinationPath))).toEqual(['report.txt'])
    expect(existsSync(destinationPath)).toBe(true)
  })
})
