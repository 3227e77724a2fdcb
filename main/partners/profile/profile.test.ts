/*
 * Checks the partner service from outside, against a database and files on disk that
 * `openPartners` sets up. Each test gets a new set of partners and removes it afterwards, so tests
 * share nothing but the `partners` variable. Most steps change something through the service and
 * read it back. Where storage matters, the tests also look at raw rows and sealed files, or damage
 * them on purpose to see what the next read or change does.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { RunnableAgent } from '../../../common/partners/runnable-agent'
import { STORED_SECRET_PLACEHOLDER } from '../../../common/partners/stored-secret'
import { openPartners } from '../testing'
import { CHANNEL_CONFIG_CHANGED } from './partner-channels'

let partners: Awaited<ReturnType<typeof openPartners>>
beforeEach(async () => {
  partners = await openPartners()
})
afterEach(() => partners.remove())

/**
 * The extra fields are spread last, so they can replace the client id as well as add to it. Two
 * calls without them describe the same robot, 'id', which is what the tests of conflicts between
 * partners rely on.
 */
const robot = (clientSecret: string, fields = {}) => ({
  channelType: 'dingtalk',
  enabled: true,
  config: { clientId: 'id', clientSecret, ...fields },
})
/**
 * Gives the path on disk, so a test can read, damage or restore the file behind the service's
 * back.
 */
const secretFile = (name: string) => partners.files.resolve('security', name)
/**
 * Goes through the service and therefore gives the opened secret. It is undefined for a partner
 * without a channel, and '' for a channel without a secret.
 */
const secretOf = (code: string) => partners.service.get(code).channelConfigs[0]?.config.clientSecret

describe('a profile', () => {
  it('has defaults, keeps what is set, and leaves the rest alone', () => {
    const { service } = partners
    expect(service.get('W1')).toMatchObject({
      llmConnectionSlug: null,
      digitalHumanRef: { rootDir: 'digital-human' },
      digitalHumanRoleProfile: null,
      knowledgeSettings: { cloudParsing: { enabled: false, provider: 'mineru' } },
      appScopeConfigured: false,
    })
    service.profiles.setDigitalHumanRoleProfile('W1', { title: 'Seller' })
    service.profiles.writeContextFile('W1', '# House rules')
    // Blanks around the slug are dropped on the way in: ' mine ' is expected back as 'mine'.
    service.profiles.setLlmConnection('W1', ' mine ')
    // The answer of this last setter is checked for values of the earlier ones too, since each
    // setter passes on a patch and must leave the other fields as they were.
    expect(service.profiles.setSystemPromptAppend('W1', 'Be brief')).toMatchObject({
      llmConnectionSlug: 'mine',
      systemPromptAppend: 'Be brief',
      digitalHumanRoleProfile: { title: 'Seller' },
    })
    expect(service.profiles.readContextFile('W1')).toBe('# House rules')
    // Only the file goes, while the database still names it. The prompt must then do without the
    // section instead of failing, and the next write must bring the file back.
    rmSync(join(service.getWorkspacePath('W1'), 'AGENTS.md'))
    expect(service.policy.getRuntimePromptExtraSections('W1')).toEqual([])
    service.profiles.writeContextFile('W1', '# New rules')
    expect(service.profiles.readContextFile('W1')).toBe('# New rules')
    expect(service.profiles.setDigitalHumanRoleProfile('W1', null).digitalHumanRoleProfile).toBeNull()
    expect(() => service.get('W9')).toThrow('Workspace not found: W9')
  })

  it('is gone with its files and secrets after its removal', () => {
    const { service } = partners
    const changed: string[] = []
    // Saving the channel and deleting the profile are each expected to announce the code once,
    // hence two entries. Writing the context file in between must add none.
    service.on(CHANNEL_CONFIG_CHANGED, code => changed.push(code))
    service.upsertChannelConfig('W1', robot('s'))
    service.profiles.writeContextFile('W1', 'text')
    service.profiles.delete('W1')
    // The workspace outlives its profile, so reading still works and gives defaults instead of
    // "Workspace not found".
    expect(service.get('W1')).toMatchObject({ channelConfigs: [], agentsMdRef: null })
    expect(() => readFileSync(secretFile('channels/W1/dingtalk.json'))).toThrow('ENOENT')
    expect(changed).toEqual(['W1', 'W1'])
  })
})

it('serves one partner only with a robot, until that one lets it go', () => {
  const { service } = partners
  service.upsertChannelConfig('W1', robot('s'))
  // Both calls carry the client id 'id', so the second partner is refused. The message names the
  // holder, 'One', so the user knows where to look.
  expect(() => service.upsertChannelConfig('W2', robot('s'))).toThrow('已经连接了数字伙伴“One”')
  // A disabled channel no longer claims its robot. Partner W1 keeps its configuration, yet the
  // same call for W2 now passes.
  service.upsertChannelConfig('W1', { ...robot('s'), enabled: false })
  service.upsertChannelConfig('W2', robot('s'))
  expect(service.getDingTalkConfigs().map(({ wkpCode }) => wkpCode)).toEqual(['W2'])
})

describe('a channel secret', () => {
  it('lies sealed in its own file, survives other changes, and goes with an empty one', () => {
    const { service, rows } = partners
    // The blanks around the secret are part of the test: ' top-secret ' has to come back as
    // 'top-secret'.
    service.upsertChannelConfig('W1', robot(' top-secret ', { allowedSenders: ['ann'] }))
    const path = secretFile('channels/W1/dingtalk.json')
    const sealed = readFileSync(path, 'utf8')
    expect(sealed).not.toContain('top-secret')
    expect(JSON.stringify(rows('SELECT * FROM workspace_channel_configs'))).not.toContain('top-secret')

    // The placeholder means "keep the stored secret". The call also names no allowed senders, and
    // 'ann' must still be there afterwards, so fields left out of the configuration are kept.
    service.upsertChannelConfig('W1', robot(STORED_SECRET_PLACEHOLDER))
    expect(service.get('W1').channelConfigs).toMatchObject([
      { config: { clientId: 'id', clientSecret: 'top-secret', allowedSenders: ['ann'] } },
    ])
    // Keeping the secret must leave the sealed file's text exactly as it was.
    expect(readFileSync(path, 'utf8')).toBe(sealed)

    // Unlike the placeholder, an empty secret is an order to remove it: the value reads as '' and
    // the file disappears.
    service.upsertChannelConfig('W1', robot(''))
    expect(secretOf('W1')).toBe('')
    expect(() => readFileSync(path)).toThrow('ENOENT')
    service.upsertChannelConfig('W1', robot('new'))
    expect(secretOf('W1')).toBe('new')
  })

  it('that is damaged counts as none, is not lost by other changes, and can be entered again', () => {
    const { service } = partners
    service.upsertChannelConfig('W1', robot('one'))
    // A client id of its own lets W2 be enabled beside W1.
    service.upsertChannelConfig('W2', robot('two', { clientId: 'other' }))
    const path = secretFile('channels/W1/dingtalk.json')
    const sealed = readFileSync(path)
    // A lone brace is not complete JSON, so the file can't be opened. W1 then counts as a robot
    // without a secret and drops out of the list, while W2 stays.
    writeFileSync(path, '{')
    expect(service.getDingTalkConfigs().map(({ wkpCode }) => wkpCode)).toEqual(['W2'])
    // This patch names no channels, so the channel row and its damaged file must stay untouched.
    // Putting the old bytes back proves it: 'one' is readable again.
    service.profiles.setSystemPromptAppend('W1', 'x')
    writeFileSync(path, sealed)
    expect(secretOf('W1')).toBe('one')
    writeFileSync(path, '{')
    // A newly entered secret has to replace the damaged file without needing to read the old one.
    service.upsertChannelConfig('W1', robot('again'))
    expect(secretOf('W1')).toBe('again')
  })

  it('reaches the robots that can be connected, even when another partner is unreadable', () => {
    const { service, database } = partners
    service.upsertChannelConfig('W1', robot('one'))
    // Being disabled, W2 may name the same robot as W1 and is left out of the list.
    service.upsertChannelConfig('W2', { ...robot('two'), enabled: false })
    expect(service.getDingTalkConfigs()).toMatchObject([
      { wkpCode: 'W1', wkpName: 'One', config: { config: { clientSecret: 'one' } } },
    ])
    service.upsertChannelConfig('W2', robot('two', { clientId: 'other' }))
    // A JavaScript date ends at 8,640,000,000,000,000 milliseconds. This number lies beyond it, so
    // turning W1's time into ISO text throws and its profile can't be read. The robot of W2 must
    // be delivered all the same.
    const damage = "UPDATE workspace_session_profiles SET updated_at = 9000000000000000 WHERE workspace_id = 'W1'"
    database.transaction(connection => connection.exec(damage))
    expect(service.getDingTalkConfigs().map(({ wkpCode }) => wkpCode)).toEqual(['W2'])
  })
})

describe('settings of document parsing', () => {
  // The given fields land inside `cloudParsing` and replace the defaults there. Without a field,
  // parsing is enabled with an empty endpoint and an empty token.
  const settings = (fields: object) => ({
    cloudParsing: { enabled: true, provider: 'mineru' as const, endpoint: '', accessToken: '', ...fields },
  })

  it('keep the token in a sealed file and take a token of earlier versions over', () => {
    const { service, database, rows } = partners
    service.profiles.setKnowledgeSettings('W1', settings({ accessToken: 'token' }))
    // As with channels, the placeholder keeps the stored token and an empty one, as in the call
    // after the next check, clears it.
    const changed = service.profiles.setKnowledgeSettings('W1', settings({ accessToken: STORED_SECRET_PLACEHOLDER }))
    expect(changed.knowledgeSettings.cloudParsing.accessToken).toBe('token')
    service.profiles.setKnowledgeSettings('W1', settings({}))
    expect(service.get('W1').knowledgeSettings.cloudParsing.accessToken).toBe('')

    // Puts a token in plain text into the column, where earlier versions kept it. The sealed file
    // is already gone at this point, so the column is the only source.
    const column = JSON.stringify(settings({ accessToken: 'older' }))
    database.transaction(connection =>
      connection.prepare('UPDATE workspace_session_profiles SET knowledge_settings_json = ?').run(column),
    )
    // An unrelated change is enough to take the token over, because each change saves the whole
    // profile, the token included.
    service.profiles.setSystemPromptAppend('W1', 'x')
    expect(service.get('W1').knowledgeSettings.cloudParsing.accessToken).toBe('older')
    expect(String(rows('SELECT knowledge_settings_json FROM workspace_session_profiles'))).not.toContain('older')
  })

  // Each row changes one field of otherwise accepted settings. The last address ends in
  // 'mineru.net' but is a different host, so comparing the end of the text alone would let it
  // pass.
  it.each([
    [{ provider: 'document-ai' }, '该云解析服务暂未开放'],
    [{ endpoint: 'http://mineru.net' }, 'MinerU 服务地址仅支持官方 HTTPS 地址'],
    [{ endpoint: 'https://evilmineru.net/' }, 'MinerU 服务地址仅支持官方地址'],
  ])('are refused when they would send documents elsewhere: %o', (fields, message) => {
    expect(() => partners.service.profiles.setKnowledgeSettings('W1', settings(fields))).toThrow(message)
    // The same values are accepted while parsing is switched off, so the checks apply to enabled
    // settings only.
    expect(() =>
      partners.service.profiles.setKnowledgeSettings('W1', settings({ ...fields, enabled: false })),
    ).not.toThrow()
  })
})

describe("a partner's apps", () => {
  it('are all of its workspace until somebody chooses, and then only the chosen ones', async () => {
    const { service, cache } = partners
    expect(service.listWorkspaceAppAccess('W1')).toMatchObject([{ appVersion: '1.2' }, { appVersion: null }])
    expect(service.resolveCallableAppIds('W1')).toEqual(['A1', 'A2'])
    // The choice holds a duplicate and an app the workspace doesn't have. What remains callable is
    // A2, then A1: the order of the choice, each once.
    service.setEnabledAppIds('W1', ['A2', 'unknown', 'A1', 'A2'])
    expect(service.resolveCallableAppIds('W1')).toEqual(['A2', 'A1'])
    // After this sync the workspace has only A1, so A2 is no longer callable although it was
    // chosen.
    await cache.syncAppInstances([{ appCode: 'A1', wkpCode: 'W1', appName: 'First', source: 0 }])
    expect(service.resolveCallableAppIds('W1')).toEqual(['A1'])
    // Choosing nothing is a choice as well. It must give no apps, not fall back to all of them as
    // before the first choice.
    service.setEnabledAppIds('W1', [])
    expect(service.resolveCallableAppIds('W1')).toEqual([])
  })
})

describe("a partner's agents", () => {
  it('are bound in their order, together with the scope of its role', () => {
    const { service, agents, install } = partners
    const manifest = { name: 'Report', description: 'Writes', version: '' }
    // The cast lets the test supply only a slug and a manifest.
    for (const slug of ['report', 'review']) agents.set(slug, { slug, manifest } as unknown as RunnableAgent)
    install('W1', { toolScope: { agents: ['report'] } })
    expect(() => service.addEnabledAgent('W1', 'gone')).toThrow('Runnable agent not found: gone')
    // Binding 'review' a second time neither duplicates it nor moves it behind 'report'.
    for (const slug of ['review', 'report', 'review']) service.addEnabledAgent('W1', slug)
    expect(service.get('W1').enabledAgentSlugs).toEqual(['review', 'report'])
    expect(service.getRuntimePolicy('W1').allowedAgentSlugs).toEqual(['review', 'report'])
    service.removeEnabledAgent('W1', 'review')
    expect(service.policy.getRuntimeRoleProfile('W1')?.toolScope?.agents).toEqual(['report'])
    // The list also holds agents that aren't bound, marked as not enabled. An empty version in the
    // manifest is shown as '0.1.0'.
    expect(service.agents.listAvailableAgents('W1')).toMatchObject([
      { slug: 'report', version: '0.1.0', sourceType: 'local', enabled: true },
      { slug: 'review', enabled: false },
    ])
  })
})
