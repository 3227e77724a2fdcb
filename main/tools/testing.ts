/*
 * Builds a session context for tests from fixed defaults, over which the given fields are laid
 * last, so they win. It also flattens a tool result to plain text that a test can compare.
 */
import type { SessionToolContext } from './session-server/session-tool-context'
import type { SessionToolResult } from './tool-result'

/** A session whose folders don't exist, unless the test names some. */
export const toolContextOfTest = (fields: Partial<SessionToolContext> = {}): SessionToolContext => ({
  sessionId: 'own',
  workspacePath: '/workspace',
  workspaceId: 'workspace',
  runtimeEnv: {},
  skillsPath: '/workspace/skills',
  skillFolders: [],
  sessionPath: '/session',
  workspaceInputsPath: '/run/inputs',
  workspaceDataPath: '/run/data',
  workspaceOutputsPath: '/run/outputs',
  workspaceUploadsPath: '/run/uploads',
  callbacks: {},
  ...fields,
})

/**
 * Empty content gives an empty string.
 */
export const textOf = ({ content }: Pick<SessionToolResult, 'content'>): string =>
  content.map(({ text }) => text).join('\n')
