import { createDesktopPlatformActions, type PlatformActions } from '../../rich-content/platform'
import { getAiApi } from '../../shell/bridge/bridge'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'

/** Asks the system to open the file, and says when it can't. */
export async function openFileOrTell(path: string, failure: string): Promise<void> {
  try {
    await getAiApi().openFile(path)
  } catch (error) {
    appToast.error(failureText(error, failure))
  }
}

/**
 * What the views of a conversation can do with files and addresses. The agent works in its partner's folder, so that is
 * where the relative paths in its answers begin.
 */
export function createConversationPlatformActions(folder: string | undefined): PlatformActions {
  const actions = createDesktopPlatformActions()
  const inFolder =
    <Result>(act: (path: string) => Result) =>
    (path: string) =>
      act(resolveInFolder(folder, path))
  return {
    ...actions,
    onOpenFile: actions.onOpenFile && inFolder(actions.onOpenFile),
    onOpenUrl: actions.onOpenUrl ?? (url => void window.open(url, '_blank', 'noopener,noreferrer')),
    onOpenFileExternal: actions.onOpenFileExternal && inFolder(actions.onOpenFileExternal),
    onRevealInFinder: actions.onRevealInFinder && inFolder(actions.onRevealInFinder),
    onReadFile: actions.onReadFile && inFolder(actions.onReadFile),
    onReadFileDataUrl: actions.onReadFileDataUrl && inFolder(actions.onReadFileDataUrl),
    onReadFileBinary: actions.onReadFileBinary && inFolder(actions.onReadFileBinary),
  }
}

export function resolveInFolder(folder: string | undefined, path: string): string {
  const isAbsolute = /^(?:[a-z]:|[\\/~])/i.test(path)
  return !folder || isAbsolute ? path : `${folder.replace(/[\\/]+$/, '')}/${path.replace(/^(?:\.[\\/])+/, '')}`
}
