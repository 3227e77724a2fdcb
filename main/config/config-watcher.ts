/*
 * Translates reported paths into callbacks. A path is tried first as part of a source and then as
 * a status icon; anything else is dropped silently. For a source the current state is loaded anew
 * at each report, so a listener gets what is stored now, whatever kind of change was reported.
 */
import type { LoadedSource, SourceGuide } from '../../common/sources/source-types'
import { loadSource, loadSourceGuide, loadWorkspaceSources } from './sources/sources'

export interface ConfigWatcherCallbacks {
  /** Without a source when it is gone. */
  onSourceChange?(slug: string, source: LoadedSource | null): void
  onSourcesListChange?(sources: LoadedSource[]): void
  onSourceGuideChange?(slug: string, guide: SourceGuide): void
  onStatusIconChange?(workspaceId: string, fileName: string): void
  onError?(path: string, error: Error): void
}

/**
 * "sources/weather/guide.md" yields "weather" and "guide.md". For the bare folder the second group
 * stays undefined, and "sources/weather/other.txt" doesn't match at all.
 */
const SOURCE_PATH = /^(?:\.ai\/)?sources\/([^/]+)(?:\/(config\.json|guide\.md))?$/
const STATUS_ICON_PATH = /^statuses\/icons\/([^/]+)$/

/** Tells what a changed file of a workspace means. It doesn't watch the files itself: others report the changes. */
export class ConfigWatcher {
  private readonly workspaceId: string
  private isRunning = false

  constructor(
    private readonly workspaceRootPath: string,
    private readonly callbacks: ConfigWatcherCallbacks,
  ) {
    // After a trailing separator the last part is empty, and the whole path serves as the id.
    this.workspaceId = workspaceRootPath.split(/[/\\]/).at(-1) || workspaceRootPath
  }

  getWorkspaceSlug(): string {
    return this.workspaceId
  }

  start(): void {
    this.isRunning = true
  }

  stop(): void {
    this.isRunning = false
  }

  /** The path is relative to the workspace's root folder. */
  notifyFileChange(relativePath: string): void {
    if (!this.isRunning) return
    const path = relativePath.replaceAll('\\', '/')
    const [, sourceSlug, sourceFile] = SOURCE_PATH.exec(path) ?? []
    if (sourceSlug) {
      // The listeners run inside this try too: an error thrown by one ends in onError, and the
      // list is then not reported.
      try {
        this.reportSource(sourceSlug, sourceFile === 'guide.md')
      } catch (error) {
        this.callbacks.onError?.(path, error instanceof Error ? error : new Error(String(error)))
      }
      return
    }
    const [, iconFile] = STATUS_ICON_PATH.exec(path) ?? []
    if (iconFile) this.callbacks.onStatusIconChange?.(this.workspaceId, iconFile)
  }

  private reportSource(slug: string, isGuide: boolean): void {
    const root = this.workspaceRootPath
    if (isGuide) {
      const guide = loadSourceGuide(root, slug)
      if (guide) this.callbacks.onSourceGuideChange?.(slug, guide)
    } else {
      this.callbacks.onSourceChange?.(slug, loadSource(root, slug))
    }
    // Follows every source path, even one of a guide that doesn't exist.
    this.callbacks.onSourcesListChange?.(loadWorkspaceSources(root))
  }
}
