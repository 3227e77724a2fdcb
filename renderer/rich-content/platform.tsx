import { createContext, type ReactNode, useContext } from 'react'
import { pageGlobals } from '../shell/bridge/bridge'
import { TooltipDelay } from '../ui'
import { isProgramFile } from './links/link-target'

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
  const reveal = (path: string) => ignoreFailure(api.revealInFinder(path))
  // An answer may call a program "the report": the person sees it in its folder first.
  const open = (openFile: (path: string) => Promise<void>) => (path: string) =>
    isProgramFile(path) ? reveal(path) : ignoreFailure(openFile(path))
  return {
    ...always,
    onOpenFile: open(path => api.openFile(path)),
    onOpenFileExternal: open(path => api.openFileExternal(path)),
    onOpenUrl: url => ignoreFailure(api.openUrl(url)),
    onRevealInFinder: reveal,
    onReadFile: path => api.readFileUtf8(path),
    onReadFileDataUrl: path => api.readFileDataUrl(path),
    onReadFileBinary: path => api.readFileBinary(path),
  }
}

// The main process says what went wrong; the view has nothing to add.
const ignoreFailure = (work: Promise<unknown>) => void work.catch(() => {})
