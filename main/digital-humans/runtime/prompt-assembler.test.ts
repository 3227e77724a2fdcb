/*
 * Pins how prompts are assembled and how tool scopes are worked out, by calling the functions with
 * plain values. Two builders give a complete role and a complete assembly input, so a test spells
 * out just the fields it is about. The first group fixes the exact text of the per-turn context
 * and which inputs change the hash. The second fixes what is cut from a role's scope when the
 * workspace offers less, and how a role profile turns into a scope.
 */
import { describe, expect, it } from 'vitest'
import type { RuntimeToolScope } from '../../../common/digital-humans/tool-scope'
import type { RoleInstance } from '../runtime-records'
import { buildPerTurnContext, type PromptAssemblyInput, RuntimePromptAssembler } from './prompt-assembler'
import { resolveRuntimeScope, roleProfileToolScope } from './runtime-scope'

const toolScope = { apps: ['app-a', 'app-b'], agents: [], sources: ['workspace-knowledge'] }
/**
 * A list given here replaces the default one whole: role({ apps: [] }) has no apps but keeps the
 * workspace source.
 */
const role = (scope: Partial<RuntimeToolScope> = {}): RoleInstance => ({
  id: 'role-s1',
  digitalHumanInstanceId: 'dh',
  sessionId: 's1',
  teamInstanceId: 'team',
  roleId: 'r',
  rolePromptRef: 'role.md',
  roleProfileRef: 'p',
  cwd: '/',
  allowedWorkspaceRoots: ['/'],
  permissionMode: 'ask',
  transcriptRef: 't',
  memoryScope: { roleMemoryRef: 'm' },
  status: 'active',
  createdAt: '',
  updatedAt: '',
  toolScope: { ...toolScope, ...scope },
})
const input = (fields: Partial<PromptAssemblyInput> = {}): PromptAssemblyInput => ({
  sessionId: 's1',
  role: role(),
  platformPrompt: 'rules\n',
  rolePrompt: ' a writer ',
  platformPromptVersion: '1',
  rolePromptVersion: '1',
  ...fields,
})

describe('an assembled prompt', () => {
  it('names what the turn may use', () => {
    const context = buildPerTurnContext(
      input({
        role: role({ features: { materialLibrary: true } }),
        turnGoal: ' Summarise sales ',
        memoryRefs: ['memory/roles/dh-s1', 'memory/projects/w1'],
      }),
    )
    // Agents are an empty list and skills are not set at all, yet both read "none". The artifact
    // line is missing because no artifact refs were given.
    expect(context.split('\n')).toEqual([
      '<runtime_context session_id="s1" role_id="role-s1">',
      'Current goal: Summarise sales',
      'Allowed apps: app-a, app-b',
      'Allowed agents: none',
      'Allowed sources: workspace-knowledge',
      'Allowed skills: none',
      'Memory refs: memory/roles/dh-s1, memory/projects/w1',
      'Material library: enabled',
      '</runtime_context>',
    ])
  })

  it('is told apart by its hash', () => {
    const assemble = (fields?: Partial<PromptAssemblyInput>) => new RuntimePromptAssembler().assemble(input(fields))
    expect(assemble().cachedSystemPrompt).toBe('rules\n\na writer')
    expect(assemble({ platformPrompt: ' ' }).cachedSystemPrompt).toBe('a writer')
    // Five inputs give four hashes: a blank goal falls back to the same text as a missing one,
    // while a goal, other apps or memory refs each change the context.
    const hashes = [{}, { turnGoal: ' ' }, { turnGoal: 'x' }, { role: role({ apps: [] }) }, { memoryRefs: ['m'] }].map(
      fields => assemble(fields).snapshot.assembledHash,
    )
    expect(hashes[0]).toMatch(/^[0-9a-f]{16}$/)
    expect(hashes[1]).toBe(hashes[0])
    expect(new Set(hashes).size).toBe(4)
  })
})

describe('a runtime scope', () => {
  it('lacks what the workspace does not offer', () => {
    const request = { sessionId: 's1', workspaceRoot: '/', role: role({ agents: ['writer'], skills: ['pdf'] }) }
    expect(resolveRuntimeScope(request)).toMatchObject({
      scope: { ...toolScope, agents: ['writer'], skills: ['pdf'], roleInstanceId: 'role-s1' },
      denied: { toolNames: [] },
    })
    // An absent list limits nothing, so the agent "writer" stays. An empty list offers nothing, so
    // the one source is denied.
    const offered = { workspaceAvailableApps: ['app-b'], workspaceAvailableSources: [] }
    expect(resolveRuntimeScope({ ...request, ...offered })).toMatchObject({
      scope: { apps: ['app-b'], agents: ['writer'], sources: [] },
      denied: { apps: ['app-a'], agents: [], toolNames: ['app_app-a', 'source:workspace-knowledge'] },
    })
  })

  it('begins with what the role profile says', () => {
    expect(roleProfileToolScope({ capabilities: { materialLibrary: false } }, toolScope)).toEqual({
      ...toolScope,
      features: { materialLibrary: false },
    })
    // Once a profile has its own tool scope, the fallback adds nothing: the lists it leaves out
    // come back empty.
    const profile = { capabilities: { materialLibrary: false }, toolScope: { apps: ['b', ' a ', 'b'] } }
    expect(roleProfileToolScope(profile, toolScope)).toEqual({
      apps: ['b', 'a'],
      agents: [],
      sources: [],
      skills: [],
      features: { materialLibrary: false },
    })
  })
})
