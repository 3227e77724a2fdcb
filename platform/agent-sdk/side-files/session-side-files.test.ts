/*
 * Checks that the metadata store and direct writes to a session's file work together. Each test
 * gets a fresh temporary folder, but the store is one object for all of them, so every test needs
 * tool-use ids of its own.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { mergeAndWriteMetadata } from './session-side-files'
import { toolMetadataStore } from './tool-metadata-store'

let folder: string
let sessionA: string
let sessionB: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-side-files-'))
  sessionA = join(folder, 'a')
  sessionB = join(folder, 'b')
  mkdirSync(sessionA)
  vi.stubEnv('DRELLIS_CONFIG_DIR', folder)
  vi.stubEnv('DRELLIS_SESSION_DIR', '')
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.useRealTimers()
  rmSync(folder, { recursive: true, force: true })
})

describe('tool metadata', () => {
  it('written by the agent program is found by the folder of its session', () => {
    mergeAndWriteMetadata(records => Object.assign(records, { call_1: { intent: 'Count lines' } }), sessionA)
    // Folder `b` has no file, so the first lookup finds nothing; naming `a` makes the store read
    // that file.
    toolMetadataStore.setSessionDir(sessionB)
    expect(toolMetadataStore.get('call_1')).toBeUndefined()
    expect(toolMetadataStore.get('call_1', sessionA)).toEqual({ intent: 'Count lines' })
  })

  it('keeps what another process wrote, and survives a damaged file', () => {
    const file = join(sessionA, 'tool-metadata.json')
    writeFileSync(file, '{"torn')
    toolMetadataStore.setSessionDir(sessionA)
    toolMetadataStore.set('call_2', { displayName: 'Tests' })
    // Plays the other process: `call_3` goes into the file without the store's knowledge. Deleting
    // `call_2` must read the file again, or `call_3` would be lost.
    mergeAndWriteMetadata(records => Object.assign(records, { call_3: { intent: 'Run' } }), sessionA)
    toolMetadataStore.delete('call_2')
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ call_3: { intent: 'Run' } })
    // Writes go through a temporary file, which must not stay behind.
    expect(readdirSync(sessionA)).toEqual(['tool-metadata.json'])
  })
})
