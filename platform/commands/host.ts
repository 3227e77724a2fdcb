import { homedir } from 'node:os'

/** The machine whose rules apply. Tests set it, so that each platform's rules can be tested on any other. */
export interface Host {
  platform: NodeJS.Platform
  homeDir(): string
}

export const host: Host = { platform: process.platform, homeDir: homedir }
