import { expect, it, vi } from 'vitest'
import type { LoadedSkill } from '../../../common/config/skill'
import type { FileResourceRef, NativeFileInput } from '../../../common/knowledge/file-resources'
import { makeFolder, writeSkill } from '../../config/skills/testing'
import type { BackendConfig, ChatOptions } from '../backend/backend-types'
import { buildBranchSeedContext, buildRecoveryContext } from './recovery-context'
import { composeTurnMessage } from './turn-message'

const skill = (slug: string, path: string): LoadedSkill => ({
  slug,
  metadata: { name: slug.toUpperCase(), description: '' },
  content: '',
  path,
  source: 'builtin',
  updatedAt: '',
})

function compose(message: string, options: ChatOptions = {}, config: Partial<BackendConfig> = {}) {
  const skills = [skill('pdf', writeSkill(makeFolder(), 'pdf')), skill('lost', '/nowhere')]
  // Only the callbacks are read.
  const session = { config: config as BackendConfig, skills, workingDirectory: 'C:\\work', debug: () => {} }
  return composeTurnMessage(message, options, session)
}

const selection = `<runtime-skill-selection>
The user explicitly selected: pdf.
Invoke the Skill tool for each selected skill before any other task action; it loads the complete SKILL.md of the skill progressively.
</runtime-skill-selection>`

it.each([
  ['nothing but a skill', '[skill:pdf]', `${selection}\n\nFollow the explicitly selected Skill instructions.`],
  ['a skill of a workspace', 'Use [skill:my team:pdf]', `${selection}\n\nUse [Mentioned skill: PDF (slug: pdf)]`],
  ['a skill without instructions', '[skill:lost]', '[Mentioned skill: LOST (slug: lost)]'],
  ['no token', 'a [skill:p d f] [agent:a]', 'a [skill:p d f] [agent:a]'],
  ['a source', '[source:unknown]', '[Mentioned source: unknown]'],
  [
    'files',
    '[file:a/b.md] [file:~/c] [folder:D:\\d] [folder:e/]',
    '[Mentioned file: b.md (at C:\\work\\a/b.md)] [Mentioned file: c (at ~/c)] ' +
      '[Mentioned folder: D:\\d (at D:\\d)] [Mentioned folder: e/ (at C:\\work\\e/)]',
  ],
  ['an empty message', '', ''],
])('reads %s', (_case, message, text) => expect(compose(message)).toEqual({ text }))

it('uses up no context for a message with a missing skill, which only the user can name', () => {
  const getBranchSeedMessages = vi.fn()
  expect(compose('[skill:a] [skill:b] [skill:a]', {}, { getBranchSeedMessages })).toEqual({ missingSkills: ['a', 'b'] })
  expect(getBranchSeedMessages).not.toHaveBeenCalled()
  expect(compose('[skill:a]', { routingMessage: 'Hello' })).toEqual({ text: '[Mentioned skill: a (slug: a)]' })
  expect(compose('[skill:a]', { internal: true })).toEqual({ text: '[skill:a]' })
})

it('puts everything that the turn has to know before the message', () => {
  const file = { id: 'file_res_1', displayName: 'a.txt', originPath: '/secret' } as unknown as FileResourceRef
  const input: NativeFileInput = {
    kind: 'text',
    representation: 'complete',
    complete: true,
    encoding: 'utf-8',
    truncated: false,
    resourceId: 'file_res_1',
    revision: '1',
    displayName: 'a.txt',
    mimeType: 'text/plain',
    text: 'Hello "you"',
    byteLength: 11,
  }
  const markBranchSeedApplied = vi.fn()
  const markTransferredSessionSummaryApplied = vi.fn()
  const message = compose(
    'Read it',
    {
      fileResources: [file, { ...file, id: 'file_res_2' }],
      nativeFileInputs: [input],
      nativeFileInputIssues: [
        {
          resourceId: 'file_res_2',
          revision: '1',
          code: 'FILE_NATIVE_INPUT_UNSUPPORTED',
          message: 'm',
          fallback: 'shell',
        },
      ],
    },
    {
      getBranchSeedMessages: () => [{ type: 'user', content: 'Before' }],
      markBranchSeedApplied,
      getTransferredSessionSummary: () => 'Summary',
      markTransferredSessionSummaryApplied,
    },
  )
  const text = 'text' in message ? message.text : ''
  const order = [
    '<branch_seed_context>',
    '<session_transfer_summary>',
    '"id":"file_res_1","displayName":"a.txt"},"nativeRepresentation":"complete_text"',
    '"nativeRepresentation":"none"',
    '<file-resource-text metadata="{\\"resourceId\\":\\"file_res_1\\"',
    'Hello "you"\n</file-resource-text>',
    '<file-resource-native-input-issues>',
    '\n\nRead it',
  ]
  const places = order.map(part => text.indexOf(part))
  expect(places).toEqual([...places].sort((a, b) => a - b))
  expect(places).not.toContain(-1)
  expect(text).not.toContain('/secret')
  expect(markBranchSeedApplied).toHaveBeenCalledOnce()
  expect(markTransferredSessionSummaryApplied).toHaveBeenCalledOnce()
})

it('retells a conversation within limits and never cuts a character in two', () => {
  expect(buildRecoveryContext([])).toBeNull()
  const recovery = buildRecoveryContext([{ type: 'assistant', content: `${'a'.repeat(999)}😀 more` }])
  expect(recovery).toContain(`[Assistant]: ${'a'.repeat(999)}...[truncated]\n`)
  const messages = Array.from({ length: 30 }, (_, index) => ({ type: 'user' as const, content: `message ${index}.` }))
  const seed = buildBranchSeedContext(messages)
  expect(seed?.match(/\[User\]: message \d+\./g)).toHaveLength(24)
  expect(seed).toContain('message 6.')
})
