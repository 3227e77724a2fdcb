import { resolve } from 'node:path'
import { expect, it } from 'vitest'
import { TOOL_DESCRIPTIONS } from '../../tools/session-server/session-tool-descriptions'
import { loadSkillsFromDir } from './skill-file'

const WORKSPACE_TOOLS = ['app_catalog', 'workflow_plan', 'workflow_start', 'workflow_status', 'runnable_agent_run']

it('come with the program, and name only tools that exist', () => {
  const skills = loadSkillsFromDir(resolve(import.meta.dirname, '../../../resources/bundled-skills'), 'builtin')
  expect(skills.map(({ slug }) => slug).sort()).toEqual(['modify-agent', 'persist-agent', 'run-agent'])
  const named = skills.flatMap(({ content }) => content.match(/(?<=`)[a-z]+(?:_[a-z]+)+(?=`)/g) ?? [])
  const known = [...Object.keys(TOOL_DESCRIPTIONS), ...WORKSPACE_TOOLS]
  expect(named.length).toBeGreaterThan(0)
  expect(named.filter(name => !known.includes(name))).toEqual([])
})
