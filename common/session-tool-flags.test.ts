import { expect, it } from 'vitest'
import {
  getSessionSafeAllowedToolNames,
  isSessionToolVisible,
  SESSION_TOOL_FLAGS,
  type SessionToolVisibility,
} from './session-tool-flags'

const visible = (visibility: SessionToolVisibility) =>
  SESSION_TOOL_FLAGS.filter(tool => isSessionToolVisible(tool, visibility)).map(tool => tool.name)

it('offers all but the tools that a switch or a profile takes away', () => {
  expect(visible({ includeSessionMetadataMutators: true })).toHaveLength(29)
  const usual = visible({ includeDeveloperFeedback: false })
  expect(usual).toHaveLength(26)
  expect(usual).not.toContain('set_session_labels')

  const always = ['SubmitPlan', 'ask_user', 'update_user_preferences', 'transform_data', 'render_template']
  const runtime = [...always, ...['list', 'read', 'create', 'update'].map(action => `runnable_agent_${action}`)]
  expect(visible({ visibilityProfile: 'runtime', includeSessionMetadataMutators: true })).toEqual(runtime)
  expect(visible({ visibilityProfile: 'runtime', includeFileResourceTools: true })).toHaveLength(12)
  expect(visible({ visibilityProfile: 'file-query' })).toEqual(['file_resource_inspect', 'file_resource_query'])
})

it('lets Explore mode look but not change', () => {
  const allowed = getSessionSafeAllowedToolNames({ prefix: 'mcp__session__', includeDeveloperFeedback: false })
  expect(allowed.size).toBe(16)
  expect(allowed).toContain('mcp__session__transform_data')
  for (const name of ['spawn_session', 'update_user_preferences', 'send_agent_message', 'send_developer_feedback']) {
    expect(allowed).not.toContain(`mcp__session__${name}`)
  }
})
