/*
 * Holds the shipped skills against the program's own rules. They are loaded once from the
 * resources folder. One test compares the tool names in their text with the tools on offer, and
 * the other puts the example agent through the schema and the package validation.
 */
import { resolve } from 'node:path'
import { expect, it } from 'vitest'
import { validateRunnableAgentPackage } from '../../../common/partners/agent-validation'
import { isSessionToolVisible, SESSION_TOOL_FLAGS } from '../../../common/session-tool-flags'
import { RunnableAgentCreateSchema } from '../../tools/session-server/runnable-agent-schemas'
import { appCatalogTool, workflowTools } from '../../tools/workspace-server/app-tools'
import type { WorkspaceToolContext } from '../../tools/workspace-server/workspace-tool-callbacks'
import { loadSkillsFromDir } from './skill-file'

const skills = loadSkillsFromDir(resolve(import.meta.dirname, '../../../resources/bundled-skills'), 'builtin')

it('come with the program, and name only tools that every partner has', () => {
  expect(skills.map(({ slug }) => slug).sort()).toEqual(['modify-agent', 'persist-agent', 'run-agent'])
  // Takes words in backticks with at least one underscore, so `some_tool` counts and `json` does
  // not.
  const named = skills.flatMap(({ content }) => content.match(/(?<=`)[a-z]+(?:_[a-z]+)+(?=`)/g) ?? [])
  const offered = SESSION_TOOL_FLAGS.filter(tool => isSessionToolVisible(tool, { visibilityProfile: 'runtime' }))
  // Only their names are asked for, which need no partner.
  const partner = {} as WorkspaceToolContext
  const known = [...offered, appCatalogTool(partner), ...workflowTools(partner)].map(({ name }): string => name)
  // Without a single name found, the next check would pass on an empty list.
  expect(named.length).toBeGreaterThan(0)
  expect(named.filter(name => !known.includes(name))).toEqual([])
})

it('show an agent that can be saved', () => {
  const text = skills.find(({ slug }) => slug === 'persist-agent')?.content ?? ''
  // Takes the first JSON block. With none, the empty text fails to parse and so fails the test.
  const [, example = ''] = /```json\n(.*?)```/s.exec(text) ?? []
  const { manifest, skill } = RunnableAgentCreateSchema.parse(JSON.parse(example))
  expect(validateRunnableAgentPackage(manifest, skill).issues).toEqual([])
})
