/*
 * Checks the material library through a partner service opened anew for each test, with real files
 * on disk as sources. The cases cover adding, searching and deleting, an import in which some
 * paths fail, and a role that turns the library off.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { DigitalHumanRoleProfile } from '../../../common/digital-humans/role-template'
import type { WorkspaceMaterialQuery } from '../../../common/partners/material'
import { openPartners } from '../testing'

let partners: Awaited<ReturnType<typeof openPartners>>
beforeEach(async () => {
  partners = await openPartners()
})
afterEach(() => partners.remove())

/**
 * Writes the file's own name as its content, so a test can tell which source a copy came from.
 * Missing folders are made, so a name may hold a path.
 */
function file(name: string): string {
  const path = join(partners.folder, 'mine', name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, name)
  return path
}

it('keeps a copy for one partner, finds it, and deletes it once', async () => {
  const { service } = partners
  // The question mark turns into an underscore in the title. Of the four tags two remain: ' Red'
  // becomes a duplicate of 'Red', and the empty one drops out.
  const cover = await service.materials.addMaterialFromPath('W1', {
    sourcePath: file('Cover?.PNG'),
    tags: [' Red', 'Red', '', 'Öl'],
  })
  await service.materials.addMaterialFromPath('W1', { sourcePath: file('price.csv'), source: 'pexels' })
  expect(cover).toMatchObject({
    title: 'Cover_.PNG',
    type: 'image',
    tags: ['Red', 'Öl'],
    thumbnailPath: cover.libraryPath,
  })
  expect(readFileSync(cover.libraryPath, 'utf8')).toBe('Cover?.PNG')

  // Text queries ignore case and outer spaces, and a blank one finds both materials. Tags match by
  // exact case, and all of them must be present.
  const searches: [WorkspaceMaterialQuery, number][] = [
    [{ query: ' rEd ' }, 1],
    [{ tags: ['red'] }, 0],
    [{ types: ['document'], source: 'pexels' }, 1],
    [{ query: ' ' }, 2],
    [{ query: '本地' }, 1],
    [{ query: 'cover_.png image' }, 1],
    [{ query: 'ÖL' }, 1],
    [{ tags: ['Red', 'Öl'] }, 1],
    [{ tags: ['Red', 'blue'] }, 0],
  ]
  for (const [query, count] of searches) expect(service.listMaterials('W1', query).assets).toHaveLength(count)
  // A limit of 0 still returns one asset, and assetCount counts the whole library rather than the
  // page.
  expect(service.listMaterials('W1', { limit: 0 })).toMatchObject({ assetCount: 2, assets: { length: 1 } })
  expect(service.materials.deleteMaterial('W2', cover.id)).toBeNull()

  expect(service.materials.deleteMaterial('W1', cover.id)).toEqual(cover)
  expect(service.materials.deleteMaterial('W1', cover.id)).toBeNull()
  expect(existsSync(cover.libraryPath)).toBe(false)
  expect(service.materials.getMaterialLibraryState('W1').assetCount).toBe(1)
})

it('imports what it knows of a folder, and goes on after what fails', async () => {
  const shots = dirname(dirname(file('shots/day/one.mp4')))
  // The link turns up neither among the imported nor among the failed files.
  symlinkSync(file('private.txt'), join(shots, 'link.txt'))
  // An unknown type is imported when the file is chosen directly, as b.xyz is, but a folder that
  // holds nothing else fails.
  const chosen = ['/nowhere', shots, dirname(file('other/a.xyz')), file('b.xyz')]
  expect(await partners.service.materials.importMaterialFiles('W1', chosen)).toMatchObject({
    imported: [{ type: 'video', source: 'local', origin: { relativePath: 'day/one.mp4' } }, { type: 'unknown' }],
    failed: [{ reason: '素材文件不存在' }, { reason: '文件夹内没有可识别素材' }],
  })
})

it('is empty and takes nothing while the role switches it off', async () => {
  const { service } = partners
  // Added while the library is still on, so the null below comes from the switch and not from a
  // missing material.
  const { id } = await service.materials.addMaterialFromPath('W1', { sourcePath: file('a.txt') })
  service.profiles.setDigitalHumanRoleProfile('W1', {
    capabilities: { materialLibrary: false },
  } as DigitalHumanRoleProfile)
  expect(service.listMaterials('W1')).toEqual({ enabled: false, assetCount: 0, assets: [] })
  expect(service.getMaterial('W1', id)).toBeNull()
  await expect(service.materials.importMaterialFiles('W1', [])).rejects.toThrow('当前数字人未启用素材库')
})
