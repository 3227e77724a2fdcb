/*
 * Tests the settings store against a fake main process that keeps real state, so that results can
 * be compared with what was stored and not just with the calls made. Each test gets a fresh fake
 * and a fresh store, and most begin with a load. Error toasts are collected as text, because the
 * store reports a failed save that way and does not reject.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { appToast } from '../../shell/feedback/toast'
import { setupI18n } from '../../shell/i18n'
import { WorkspaceSettingsStore } from './workspace-settings'

const KNOWLEDGE = 'workspace-knowledge'
const source = (slug: string) => ({ config: { slug } })

/** The main process: it keeps what it is sent, and removes rules by their place. */
function fakeProgram() {
  // Handed out as a clone, so that a change in here reaches the store only through another read.
  const stored = {
    filePermissionMode: 'default',
    trustedDirectories: [{ path: 'c:/work', access: 'read' }],
    enabledSourceSlugs: [KNOWLEDGE, 'mail'],
  }
  const rules = ['a', 'b', 'c', 'd']
  const aiApi = {
    getWorkspaceSettings: vi.fn(async () => ({
      ...structuredClone(stored),
      permissionRules: rules.map((value, place) => ({ id: String(place), kind: 'allowedBashPattern', value })),
    })),
    getSources: vi.fn(async (): Promise<unknown> => ['mail', 'crm'].map(source)),
    updateWorkspaceSetting: vi.fn(async (_id: string, key: string, value: unknown) => {
      Object.assign(stored, { [key]: value })
    }),
    // Ids are places at the time of reading: once place 1 is removed, the rule from place 2
    // answers to '1'.
    removeWorkspacePermissionRule: async (_id: string, place: string) => void rules.splice(Number(place), 1),
    createSource: vi.fn(async () => source('files')),
  }
  // The workspace id is the partner code itself, which is why the calls below carry 'w1'.
  vi.stubGlobal('window', { aiApi, workspaceSessionApi: { ensureSessionWorkspace: async (id: string) => ({ id }) } })
  return { stored, rules, aiApi }
}

let program: ReturnType<typeof fakeProgram>
let store: WorkspaceSettingsStore
const errors: string[] = []

beforeEach(() => {
  // The expected messages are Chinese, so the language is fixed.
  setupI18n([], { lng: 'zh-Hans' })
  // Emptied in place, as the array is shared by all tests.
  errors.length = 0
  vi.spyOn(appToast, 'error').mockImplementation(text => void errors.push(text))
  vi.spyOn(appToast, 'success').mockImplementation(() => {})
  program = fakeProgram()
  store = new WorkspaceSettingsStore('w1')
})
afterEach(() => vi.unstubAllGlobals())

/**
 * An immediate runs after the promise callbacks that are waiting, so work that nobody awaits has
 * ended by then.
 */
const settle = () => new Promise(setImmediate)

// `load` does not wait for the write that drops 'gone', hence the `settle`. The knowledge base is
// in no list of sources and still has to stay.
it('switches off a source that is gone, but never the knowledge base', async () => {
  program.stored.enabledSourceSlugs = ['gone', KNOWLEDGE, 'mail']
  await store.load()
  await settle()
  expect(program.aiApi.updateWorkspaceSetting.mock.calls).toEqual([['w1', 'enabledSourceSlugs', [KNOWLEDGE, 'mail']]])
})

// An answer that is no array must count as a failure. Taken as an empty list, it would make 'mail'
// look gone and switch it off.
it.each([
  ['fails', () => Promise.reject(new Error('busy'))],
  ['is missing', async () => undefined],
])('shows and saves nothing when the list of sources %s', async (_name, answer) => {
  program.aiApi.getSources.mockImplementationOnce(answer)
  await store.load()
  expect(store.state.settings).toBeUndefined()
  expect(store.state.loadError).toBeTruthy()
  // With nothing loaded there is no list to build on, so the change fails before anything is sent.
  expect(await store.trustDirectory({ path: '/new', access: 'read' })).toBe(false)
  expect(program.aiApi.updateWorkspaceSetting).not.toHaveBeenCalled()
  // The bad answer was set for one call, so this load succeeds and clears the error.
  await store.load()
  expect(store.state).toMatchObject({ settings: program.stored, loadError: undefined })
})

it('drops a load that ends after the page has gone on to another partner', async () => {
  let answer = (_sources: unknown) => {}
  program.aiApi.getSources.mockReturnValueOnce(new Promise(resolve => (answer = resolve)))
  const end = store.start()
  await settle()
  end()
  // Comes after the end. Were the empty list still used, 'mail' would be switched off, which the
  // last check would catch.
  answer([])
  await settle()
  expect(store.state.settings).toBeUndefined()
  expect(program.aiApi.updateWorkspaceSetting).not.toHaveBeenCalled()
})

it('shows a choice at once, and takes it back with the reason when it cannot be saved', async () => {
  await store.load()
  program.aiApi.updateWorkspaceSetting.mockRejectedValueOnce(new Error('disk full'))
  const saving = store.setFilePermissionMode('full-access')
  // Checked before the await: the new mode shows while the save is still under way.
  expect(store.state.settings?.filePermissionMode).toBe('full-access')
  await saving
  expect(store.state.settings?.filePermissionMode).toBe('default')
  expect(errors).toEqual(['无法保存 文件访问范围：disk full'])
})

// The first write, which switches 'mail' off, is refused, so 'mail' stays. 'crm' is added to a
// fresh read that has 'from-agent', and 'files' comes last because its server must be created
// before it can queue.
it('builds each list on what is stored by then', async () => {
  await store.load()
  program.stored.enabledSourceSlugs.push('from-agent')
  program.aiApi.updateWorkspaceSetting.mockRejectedValueOnce(new Error('busy'))
  await Promise.all([
    store.addLocalServer('Files', { command: 'node' }, true),
    store.setSourceEnabled('mail', false),
    store.setSourceEnabled('crm', true),
    store.trustDirectory({ path: '/opt', access: 'read' }),
    store.trustDirectory({ path: 'C:\\Work\\', access: 'read-write' }),
  ])
  expect(program.stored.enabledSourceSlugs).toEqual([KNOWLEDGE, 'mail', 'from-agent', 'crm', 'files'])
  // 'C:\Work\' and 'c:/work' count as one folder, so the new entry replaces the old one and lands
  // at the end.
  expect(program.stored.trustedDirectories.map(({ path }) => path)).toEqual(['/opt', 'C:\\Work\\'])
  expect(store.state.settings).toMatchObject(program.stored)
})

it('removes exactly the rules that were clicked, however their places shift', async () => {
  await store.load()
  const clicked = store.state.settings?.permissionRules.slice(1, 3) ?? []
  // Moves b and c from places 1 and 2 to 2 and 3; going by the old ids would remove a and b.
  program.rules.unshift('new')
  // Each rule is removed twice, as by a double click. The second round finds no copy and must not
  // take a neighbour.
  await Promise.all([...clicked, ...clicked].map(rule => store.removeRule(rule)))
  expect(program.rules).toEqual(['new', 'a', 'd'])
  expect(store.state.settings?.permissionRules.map(({ value }) => value)).toEqual(program.rules)
})

// A relative path, a quoted one and one with a null character. `%j` keeps that character readable
// in the test's name.
it.each(['docs', '"C:\\My Files"', '/a\0b'])('trusts no folder for the text %j, and says so', async path => {
  await store.load()
  expect(await store.trustDirectory({ path, access: 'read-write' })).toBe(false)
  expect(program.aiApi.updateWorkspaceSetting).not.toHaveBeenCalled()
  expect(errors).toHaveLength(1)
})
