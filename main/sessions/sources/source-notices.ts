/*
 * Turns the state of a session's source connections into notices while a turn waits for them. A
 * timer announces the sources still awaited after a second, and once the connecting promise
 * settles the result is compared with what the session was last told. Missing sources that are
 * news go into the transcript and to the page, while a mere end of the waiting is only published.
 * The last told state is held weakly by session, so it goes when the session does.
 */
import { connectingSources, sourcesConnected, sourcesMissing } from '../../../common/sessions/notices'
import type { FolderSourceConfig } from '../../../common/sources/source-types'
import { getSourcesBySlugs } from '../../config/sources/sources'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { SOURCES_MISSING } from '../records/interruption'
import type { ManagedSession } from '../records/managed-session'
import type { Transcript } from '../registry/transcript'

const SAY_AFTER_MS = 1_000

/** What each conversation has last been told that it goes without. */
const toldMissing = new WeakMap<ManagedSession, string>()

/** Says on the page which sources a turn waits for, and which ones it has to do without. */
export async function tellOfSources(
  { publisher, transcript }: { publisher: SessionEventPublisher; transcript: Transcript },
  session: ManagedSession,
  connecting: Promise<void>,
): Promise<void> {
  // Stays empty unless the timer fires and finds awaited sources, so a quick connection leads to
  // no notice about waiting or its end.
  let awaited: string[] = []
  const timer = setTimeout(() => {
    awaited = namesOf(session, ({ slug }) => session.mcpPool?.isAwaited(slug) === true)
    if (awaited.length > 0) publisher.send(session, { type: 'status', message: connectingSources(awaited) })
  }, SAY_AFTER_MS)
  // Clears the timer on failure too. A rejection is passed on to the caller, and then nothing
  // below is said or remembered.
  await connecting.finally(() => clearTimeout(timer))

  const missing = namesOf(session, config => isMissing(session, config))
  const isNews = missing.length > 0 && missing.join() !== toldMissing.get(session)
  // Stored even when nothing is missing. If A is missing on two turns, it is told once; if a turn
  // with A connected lies between them, it is told again.
  toldMissing.set(session, missing.join())
  const statusType = awaited.length > 0 ? 'sources_connected' : undefined
  if (isNews) {
    const message = sourcesMissing(missing)
    const { timestamp } = transcript.append(session, { role: 'info', content: message, statusType: SOURCES_MISSING })
    publisher.send(session, { type: 'info', message, statusType, timestamp })
  } else if (statusType) {
    // Only reached when the missing ones are no news. If every awaited source is among them, the
    // wait still gets an ending, which names them again.
    const connected = awaited.filter(name => !missing.includes(name))
    const message = connected.length > 0 ? sourcesConnected(connected) : sourcesMissing(missing)
    publisher.send(session, { type: 'info', message, statusType })
  }
}

const namesOf = (
  { workspace, enabledSourceSlugs = [] }: ManagedSession,
  fits: (config: FolderSourceConfig) => boolean,
) =>
  getSourcesBySlugs(workspace.rootPath, enabledSourceSlugs)
    .map(({ config }) => config)
    .filter(fits)
    .map(({ name }) => name)

/** One that the user has never signed in to is missing for no reason to be told. */
const isMissing = ({ mcpPool }: ManagedSession, { slug, enabled, connectionError }: FolderSourceConfig): boolean =>
  enabled && !mcpPool?.isConnected(slug) && Boolean(connectionError)
