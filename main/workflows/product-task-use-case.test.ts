import { expect, it } from 'vitest'
import { ProductTaskUseCase } from './product-task-use-case'

const useCase = new ProductTaskUseCase()

it.each([
  ['local', 'ask', 'local'],
  ['scheduled', 'allow-all', 'local'],
  ['dingtalk', 'allow-all', 'dingtalk'],
] as const)('lets only the user at the desktop choose the permissions: %s', (actor, permissionMode, source) => {
  const options = useCase.buildSessionOptions({
    actor,
    workspaceCode: 'W1',
    name: ' Report ',
    model: ' ',
    permissionMode: 'ask',
    runtimePolicy: { systemPromptPreset: 'runtime', systemPromptAppend: '', allowedSkillSlugs: ['a'] },
    labels: [' x ', '', 'x'],
  })
  expect(options).toEqual({
    permissionMode,
    source,
    name: 'Report',
    labels: ['x'],
    businessWorkspaceCode: 'W1',
    agentId: 'W1',
    systemPromptPreset: 'runtime',
    enabledSourceSlugs: [],
    allowedSkillSlugs: ['a'],
  })
})

it('sets level and model before it sends a further message', async () => {
  const calls: unknown[][] = []
  const note =
    (name: string) =>
    async (...args: unknown[]) =>
      void calls.push([name, ...args])
  await useCase.followUp({
    sessionId: 's',
    prompt: 'Go on',
    thinkingLevel: 'high',
    model: '',
    setThinkingLevel: note('level'),
    setSessionModel: note('model'),
    sendMessage: note('send'),
  })
  expect(calls).toEqual([
    ['level', 's', 'high'],
    ['model', 's', ''],
    ['send', 's', 'Go on', undefined, undefined],
  ])
})
