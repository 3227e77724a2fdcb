/** Lies in the profile, which is open to its owner alone and closed to agents' tools. */
export const KEEPER_NOTE = 'korvane-keeper.json'

export interface KeeperNote {
  /** A copied profile brings along the note of the Chrome that has the original. */
  profile: string
  /** The keeper's own process. Once that has ended, a stranger may listen on its port. */
  pid: number
  /** Speaks Chrome's DevTools protocol. The address holds a secret. */
  endpoint: string
}

/** What else the keeper does for a connection whose address ends so. */
export const KEEPER_WISHES = {
  /** Nobody else ends Chrome as long as the connection lasts. See `Visitors`. */
  visit: '/visit',
  /** The same for the user, whose tabs are nobody else's from then on. */
  visitOfPerson: '/visit-of-person',
  /** Chrome's DevTools protocol as usual, but without the tabs that are there. */
  besideTabs: '/beside-tabs',
  /** Opens a port without a secret for as long as the connection lasts, and tells its number. */
  plainPort: '/plain-port',
}

/** What a visitor hears: how he finds Chrome, and when somebody else comes in. */
export interface VisitNews {
  /** The user has signed in or designed a flow here, so tabs may be his. */
  hasPerson: boolean
  isAlone: boolean
}

/** Told to the keeper's starter, once. With neither member, the profile's Chrome was open before. */
export interface KeeperReport {
  endpoint?: string
  failure?: string
}
