import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { getLastApiError, mergeAndWriteMetadata, writeCapturedApiError } from './session-side-files'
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

describe('a captured API error', () => {
  const error = { status: 429, statusText: 'Too Many Requests', message: 'slow down', timestamp: Date.now() }

  it('is read once, and only by the session that it belongs to', () => {
    vi.stubEnv('DRELLIS_SESSION_DIR', sessionA)
    writeCapturedApiError(error)
    vi.stubEnv('DRELLIS_SESSION_DIR', sessionB)
    writeCapturedApiError({ ...error, status: 401 })
    vi.stubEnv('DRELLIS_SESSION_DIR', '')

    expect(getLastApiError()).toBeUndefined()
    expect(getLastApiError(sessionA)).toEqual(error)
    expect(getLastApiError(sessionA)).toBeUndefined()
    expect(getLastApiError(sessionB)?.status).toBe(401)
  })

  it('lies in the configuration folder when there is no session', () => {
    writeCapturedApiError(error)
    expect(readdirSync(folder)).toContain('api-error.json')
    expect(getLastApiError()).toEqual(error)
  })

  it.each([
    { age: 299_000, isFound: true },
    { age: 300_000, isFound: false },
  ])('that is $age ms old counts: $isFound', ({ age, isFound }) => {
    vi.useFakeTimers({ now: error.timestamp + age })
    writeCapturedApiError(error, sessionA)
    expect(getLastApiError(sessionA) !== undefined).toBe(isFound)
    expect(existsSync(join(sessionA, 'api-error.json'))).toBe(false)
  })

  it('that is damaged reads as none and stays for a look', () => {
    writeFileSync(join(sessionA, 'api-error.json'), '{"status":5')
    expect(getLastApiError(sessionA)).toBeUndefined()
    expect(existsSync(join(sessionA, 'api-error.json'))).toBe(true)
  })
})

describe('tool metadata', () => {
  it('written by the agent program is found by the folder of its session', () => {
    mergeAndWriteMetadata(records => Object.assign(records, { call_1: { intent: 'Count lines' } }), sessionA)
    toolMetadataStore.setSessionDir(sessionB)
    expect(toolMetadataStore.get('call_1')).toBeUndefined()
    expect(toolMetadataStore.get('call_1', sessionA)).toEqual({ intent: 'Count lines' })
  })

  it('keeps what another process wrote, and survives a damaged file', () => {
    const file = join(sessionA, 'tool-metadata.json')
    writeFileSync(file, '{"torn')
    toolMetadataStore.setSessionDir(sessionA)
    toolMetadataStore.set('call_2', { displayName: 'Tests' })
    mergeAndWriteMetadata(records => Object.assign(records, { call_3: { intent: 'Run' } }), sessionA)
    toolMetadataStore.delete('call_2')
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ call_3: { intent: 'Run' } })
    expect(readdirSync(sessionA)).toEqual(['tool-metadata.json'])
  })
})
