/*
 * Hands rich views the actions that their host supports, through a React context. Without a
 * provider the record is empty, so a view finds no action at all. The desktop record is built from
 * the bridge of the page. Its actions for opening and revealing report a failure in a toast
 * themselves, while the reads return their promise, so that the caller must handle a rejection.
 */
import { createContext, type ReactNode, useContext } from 'react'
import { pageGlobals } from '../shell/bridge/bridge'
import { failureText } from '../shell/feedback/error-text'
import { appToast } from '../shell/feedback/toast'
import { TooltipDelay } from '../ui'

/** What a host lets rich views do with files and addresses. A view hides what is missing. */
export interface PlatformActions {
  onOpenFile?: (path: string) => void
  onOpenFileExternal?: (path: string) => void
  onOpenUrl?: (url: string) => void
  onRevealInFinder?: (path: string) => void
  onReadFile?: (path: string) => Promise<string>
  onReadFileDataUrl?: (path: string) => Promise<string>
  onReadFileBinary?: (path: string) => Promise<Uint8Array>
  onCopyToClipboard?: (text: string) => Promise<void>
  fileManagerName?: string
  onSetTrafficLightsVisible?: (visible: boolean) => void
}

/**
 * One shared constant, so a provider without actions passes the same record on every render and
 * doesn't make its readers render again.
 */
const NOTHING: PlatformActions = {}
const PlatformContext = createContext(NOTHING)

const TOOLTIPS_AFTER = 300

/** Surrounds rich content. Keep one record for the life of a view: a new one makes every block read its file again. */
export const PlatformProvider = ({
  actions = NOTHING,
  children,
}: {
  actions?: PlatformActions
  children?: ReactNode
}) => (
  <PlatformContext value={actions}>
    <TooltipDelay value={TOOLTIPS_AFTER}>{children}</TooltipDelay>
  </PlatformContext>
)

export const usePlatform = () => useContext(PlatformContext)

/**
 * The test for a Mac must come first, because "darwin" also contains "win" and would otherwise
 * give Explorer.
 */
export function detectFileManagerName(platform = globalThis.navigator?.platform ?? '') {
  if (/mac|darwin/i.test(platform)) return 'Finder'
  return /win/i.test(platform) ? 'Explorer' : 'File Manager'
}

export function createDesktopPlatformActions(): PlatformActions {
  const api = pageGlobals().aiApi
  const always: PlatformActions = {
    onCopyToClipboard: text => navigator.clipboard.writeText(text),
    fileManagerName: detectFileManagerName(),
  }
  if (!api) return always
  return {
    ...always,
    onOpenFile: path => tellFailure(api.openFile(path), '打开文件失败'),
    onOpenFileExternal: path => tellFailure(api.openFileExternal(path), '打开文件失败'),
    onOpenUrl: url => tellFailure(api.openUrl(url), '打开链接失败'),
    onRevealInFinder: path => tellFailure(api.revealInFinder(path), '打开文件夹失败'),
    onReadFile: path => api.readFileUtf8(path),
    onReadFileDataUrl: path => api.readFileDataUrl(path),
    onReadFileBinary: path => api.readFileBinary(path),
  }
}

/**
 * Returns nothing, so a caller can neither wait for the work nor learn that it failed.
 */
const tellFailure = (work: Promise<unknown>, otherwise: string) =>
  void work.catch(error => appToast.error(failureText(error, otherwise)))
