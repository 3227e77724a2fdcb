/*
 * Writes the session's mode, its last change and its folders as a text block for the model.
 * Calling it has a side effect: a pending notice of the user's change is used up, so the block
 * must reach the model and not be built merely for a look.
 */
import { PERMISSION_MODE_CONFIG } from '../../../common/config/permission-modes'
import { consumeUserModeSignal, getPermissionModeDiagnostics } from './mode-manager'

/** The session's folders that the model is told about. */
export interface SessionStateFolders {
  runFolderPath?: string
  plansFolderPath?: string
  dataFolderPath?: string
  outputsFolderPath?: string
  uploadsFolderPath?: string
}

/**
 * Sets the order of the folder lines. A folder that is missing or empty gets no line.
 */
const FOLDER_LINES = [
  'runFolderPath',
  'plansFolderPath',
  'dataFolderPath',
  'outputsFolderPath',
  'uploadsFolderPath',
] as const

/** The block in front of a user's message. The news that the user changed the mode stands in one block only. */
export function formatSessionState(sessionId: string, folders: SessionStateFolders = {}): string {
  const mode = getPermissionModeDiagnostics(sessionId)
  const { canonicalName, displayName } = PERMISSION_MODE_CONFIG[mode.permissionMode]
  const { lastChangedBy, lastChangedAt, modeVersion, transitionDisplay, userModeSignalPending } = mode
  // Only the summary uses this fallback, as in "Unknown -> Explore"; the modeTransition line is
  // left out instead.
  const transition = transitionDisplay ?? `Unknown -> ${displayName}`
  // The flag was read above, so this block still carries the notice and the next one doesn't.
  if (userModeSignalPending) consumeUserModeSignal(sessionId)
  return [
    '<session_state>',
    `sessionId: ${sessionId}`,
    `permissionMode: ${canonicalName}`,
    ...(transitionDisplay ? [`modeTransition: ${transitionDisplay}`] : []),
    `modeChangedBy: ${lastChangedBy}`,
    `modeChangedAt: ${lastChangedAt}`,
    `modeVersion: ${modeVersion}`,
    `modeChangeSummary: Last mode change by ${lastChangedBy} at ${lastChangedAt} (${transition}, modeVersion=${modeVersion})`,
    ...(userModeSignalPending
      ? ['modeChangeUserSignal: The user changed mode manually. Apply this mode immediately for this turn.']
      : []),
    ...FOLDER_LINES.flatMap(name => (folders[name] ? [`${name}: ${folders[name]}`] : [])),
    '</session_state>',
  ].join('\n')
}
