/*
 * Runs prompt files and role installs against a real SQLite store. Each test gets its own fixture,
 * and the store built on its database is registered globally, because the install functions fetch
 * it from the registry instead of taking it as an argument. The role tests then read back what an
 * install or a scope change has saved.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createFileAssetFixture } from '../store/file-assets/testing'
import { ensurePromptAsset, readPromptAsset, writePromptAsset } from './prompt-assets'
import { configureDigitalHumanRuntimeStore } from './runtime-registry'
import { SqliteDigitalHumanRuntimeStore } from './sqlite-runtime-store'
import { changeRoleToolScope, findRuntimeTemplateInstall, writeRuntimeInstall } from './template-install'

const toolScope = { apps: [], agents: [], sources: [] }

let fixture: ReturnType<typeof createFileAssetFixture>
let store: SqliteDigitalHumanRuntimeStore
beforeEach(() => {
  fixture = createFileAssetFixture()
  store = new SqliteDigitalHumanRuntimeStore(fixture.database)
  configureDigitalHumanRuntimeStore(store)
  fixture.database.transaction(connection =>
    connection.exec(`
      INSERT INTO workspaces (id, name, slug, root_path, created_at, updated_at) VALUES ('ws', 'A', 'a', '/partner', 1, 1);
    `),
  )
})
afterEach(() => fixture.remove())

describe('a prompt', () => {
  it('is rewritten under its id and read without its last line end', () => {
    const { id } = ensurePromptAsset(fixture.files, 'dh', 'role', 'first')
    // A prompt that exists keeps its text: the second call returns the same id and drops 'second'.
    expect(ensurePromptAsset(fixture.files, 'dh', 'role', 'second').id).toBe(id)
    expect(readPromptAsset(fixture.files, 'dh', 'role')).toBe('first')
    // The stored bytes have LF in place of CRLF, and both closing line ends stay in the file.
    expect(writePromptAsset(fixture.files, 'dh', 'role', 'a\r\nb\n\n').id).toBe(id)
    expect(Buffer.from(fixture.files.read(id)).toString()).toBe('a\nb\n\n')
    // An empty prompt still counts as registered, so reading it gives '' where the system prompt,
    // which was never written, throws.
    writePromptAsset(fixture.files, 'dh', 'role', '')
    expect(readPromptAsset(fixture.files, 'dh', 'role')).toBe('')
    expect(() => readPromptAsset(fixture.files, 'dh', 'system')).toThrow(
      'Required system prompt asset is not registered: dh',
    )
  })
})

describe("a partner's role", () => {
  const install = (id: string) =>
    writeRuntimeInstall(fixture.files, {
      digitalHumanInstanceId: id,
      roleId: 'helper',
      workspaceRoot: '/partner/',
      templateRef: { id: 'writer', version: '1', name: 'Writer' },
      roleProfile: { id: 'helper', toolScope: { ...toolScope, skills: ['old'] } },
      systemPrompt: '',
      rolePrompt: 'a writer',
      pythonRef: 'execution-envs/python/default',
    })

  it('is the newest active one of the folder that has a policy', () => {
    expect(findRuntimeTemplateInstall('/partner')).toBeNull()
    const { instance: writer } = install('dh-writer')
    // One second ahead makes both copies newer than the writer, so a lookup that ignored the
    // missing policy or the status would return one of them. The paused copy keeps the writer's
    // policy reference, so only its status rules it out.
    const later = { updatedAt: new Date(Date.now() + 1000).toISOString() }
    store.saveDigitalHumanInstance({ ...writer, ...later, id: 'no-policy', runtimePolicyRef: 'policies/none.json' })
    store.saveDigitalHumanInstance({ ...writer, ...later, id: 'paused', status: 'paused' })
    expect(findRuntimeTemplateInstall('/partner/x/..')?.instance).toEqual(writer)
    expect(findRuntimeTemplateInstall('/other')).toBeNull()
  })

  it('changes only the given list of its scope, and only when that differs', () => {
    const before = install('dh-writer')
    // Trimming, dropping the empty text and removing the duplicate leave a single 'crm'.
    const after = changeRoleToolScope(before, { apps: ['crm', ' crm ', ''] })
    expect(after.policy.roleProfile?.toolScope).toEqual({ ...toolScope, skills: ['old'], apps: ['crm'] })
    expect(changeRoleToolScope(after, { apps: ['crm'] })).toBe(after)
    const countRevisions = 'SELECT COUNT(*) FROM digital_human_policies'
    // One row comes from the install and one from the first change; the repeated change adds none.
    expect(fixture.database.read(connection => connection.prepare(countRevisions).pluck().get())).toBe(2)
    expect(findRuntimeTemplateInstall('/partner')?.policy.systemPromptAssetId).toBe(before.policy.systemPromptAssetId)
  })
})
