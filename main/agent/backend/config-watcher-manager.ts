/*
 * Puts a start and stop switch around a workspace's configuration watcher and passes its events on
 * to replaceable callbacks. Each event is logged first and then handed to the callback that is
 * current at that moment. The watcher field doubles as the running state: it is set by start() and
 * emptied by stop().
 */
import { ConfigWatcher, type ConfigWatcherCallbacks } from '../../config/config-watcher'
import { debug } from '../../logging/debug-logger'

export interface ConfigWatcherManagerOptions {
  workspaceRootPath: string
  isHeadless?: boolean
  onDebug?: (text: string) => void
}

export type WatchedChanges = Pick<ConfigWatcherCallbacks, 'onSourceChange' | 'onSourcesListChange' | 'onError'>

/** Watches the configuration of a backend's workspace, for backends whose owner doesn't do it for them. */
export class ConfigWatcherManager {
  private watcher: ConfigWatcher | undefined

  constructor(
    private readonly options: ConfigWatcherManagerOptions,
    private callbacks: WatchedChanges = {},
  ) {}

  /**
   * Can be called again without harm: a running watcher is kept, so events aren't delivered twice.
   */
  start(): void {
    if (this.watcher) return
    if (this.options.isHeadless) {
      this.log('Config watching disabled in headless mode')
      return
    }
    this.watcher = new ConfigWatcher(this.options.workspaceRootPath, {
      // A source without a value means that it was deleted, and the callback gets it in that form
      // too.
      onSourceChange: (slug, source) => {
        this.log(`Source changed: ${slug} ${source ? 'updated' : 'deleted'}`)
        this.callbacks.onSourceChange?.(slug, source)
      },
      onSourcesListChange: sources => {
        this.log(`Sources list changed: ${sources.length} sources`)
        this.callbacks.onSourcesListChange?.(sources)
      },
      onError: (file, error) => {
        this.log(`Config file error: ${file} - ${error.message}`)
        this.callbacks.onError?.(file, error)
      },
    })
    this.watcher.start()
    this.log('Config watcher started')
  }

  stop(): void {
    if (!this.watcher) return
    this.watcher.stop()
    // Emptied so that a later start() builds a new watcher instead of returning early.
    this.watcher = undefined
    this.log('Config watcher stopped')
  }

  isRunning(): boolean {
    return this.watcher !== undefined
  }

  updateCallbacks(callbacks: WatchedChanges): void {
    // Merges by name: callbacks that aren't mentioned stay. It works on a running watcher, whose
    // handlers read this field at each event.
    this.callbacks = { ...this.callbacks, ...callbacks }
  }

  private log(text: string): void {
    const line = `[ConfigWatcherManager] ${text}`
    this.options.onDebug?.(line)
    debug(line)
  }
}
