/*
 * The tests pin which tools each combination of switches and profile offers, and which of them
 * Explore mode lets through. They run the real table through the visibility check, so a changed
 * flag there shows up here.
 */
import { expect, it } from 'vitest'
import {
  getSessionSafeAllowedToolNames,
  isSessionToolVisible,
  SESSION_TOOL_FLAGS,
  type SessionToolVisibility,
} from './session-tool-flags'

/**
 * Filtering keeps the table's order, and the exact comparisons below depend on it.
 */
const visible = (visibility: SessionToolVisibility) =>
  SESSION_TOOL_FLAGS.filter(tool => isSessionToolVisible(tool, visibility)).map(tool => tool.name)

it('offers all but the tools that a switch or a profile takes away', () => {
  const all = visible({ includeSessionMetadataMutators: true })
  // Leaving out the metadata switch hides both setters, whereas feedback has to be switched off
  // explicitly.
  const usual = visible({ includeDeveloperFeedback: false })
  expect(all.filter(name => !usual.includes(name))).toEqual([
    'send_developer_feedback',
    'set_session_labels',
    'set_session_status',
  ])

  const always = ['SubmitPlan', 'ask_user', 'update_user_preferences', 'transform_data', 'render_template']
  const runtime = [...always, ...['list', 'read', 'create', 'update'].map(action => `runnable_agent_${action}`)]
  // The metadata switch is on, yet neither setter appears, because they have no `runtimeExposure`.
  expect(visible({ visibilityProfile: 'runtime', includeSessionMetadataMutators: true })).toEqual(runtime)
  const withFiles = visible({ visibilityProfile: 'runtime', includeFileResourceTools: true })
  expect(withFiles.filter(name => !runtime.includes(name))).toEqual(
    ['list', 'inspect', 'query'].map(action => `file_resource_${action}`),
  )
  expect(visible({ visibilityProfile: 'file-query' })).toEqual(['file_resource_inspect', 'file_resource_query'])
})

it('lets Explore mode look but not change', () => {
  const allowed = getSessionSafeAllowedToolNames({ prefix: 'mcp__session__', includeDeveloperFeedback: false })
  expect(allowed).toContain('mcp__session__transform_data')
  // The first three are blocked by `safeMode`; the feedback tool is allowed there and drops out
  // through its switch.
  for (const name of ['spawn_session', 'update_user_preferences', 'send_agent_message', 'send_developer_feedback']) {
    expect(allowed).not.toContain(`mcp__session__${name}`)
  }
})
