export interface InstalledGit {
  platform: string
  arch: string
  /** What `git --exec-path` answers. */
  execPath: string
  version: string
}

/** Replaces the folder "git" of the resources. */
export declare function packageSystemGit(resourcesRoot: string, git?: InstalledGit): Promise<void>
