/*
 * Works out from a source's base URL which Google, Slack or Microsoft service it talks to. Each
 * exported function hands the address to parse and compares the resulting host with the hosts it
 * knows; where one host carries several services, the path decides by a table whose first match
 * counts. Undefined means that nothing matched.
 */
import type { GoogleService, MicrosoftService, SlackService } from '../../../common/sources/source-types'

const GOOGLE_HOSTS = new Map<string, GoogleService>([
  ['calendar.googleapis.com', 'calendar'],
  ['drive.googleapis.com', 'drive'],
  ['gmail.googleapis.com', 'gmail'],
  ['docs.googleapis.com', 'docs'],
  ['sheets.googleapis.com', 'sheets'],
  ['youtube.googleapis.com', 'youtube'],
  ['searchconsole.googleapis.com', 'searchconsole'],
  ['webmasters.googleapis.com', 'searchconsole'],
])

/** How paths begin on the host that several services share. */
const GOOGLE_PATHS: readonly [string, GoogleService][] = [
  ['/calendar/', 'calendar'],
  ['/drive/', 'drive'],
  ['/gmail/', 'gmail'],
  ['/v1/documents', 'docs'],
  ['/documents/', 'docs'],
  ['/v4/spreadsheets', 'sheets'],
  ['/spreadsheets/', 'sheets'],
  ['/youtube/', 'youtube'],
  ['/webmasters/', 'searchconsole'],
]

/** What paths of Microsoft Graph contain; the first match counts. */
const GRAPH_PATHS: readonly [string, MicrosoftService][] = [
  ['/me/messages', 'outlook'],
  ['/me/mailfolders', 'outlook'],
  ['/mail', 'outlook'],
  ['/me/calendar', 'microsoft-calendar'],
  ['/me/events', 'microsoft-calendar'],
  ['/me/drive', 'onedrive'],
  ['/drives', 'onedrive'],
  ['/teams', 'teams'],
  ['/chats', 'teams'],
  ['/sites', 'sharepoint'],
]

export function inferGoogleServiceFromUrl(baseUrl?: string): GoogleService | undefined {
  const { host, path } = parse(baseUrl)
  if (['googleapis.com', 'www.googleapis.com'].includes(host)) {
    // Entries with a closing slash need it in the path: /drive/v3 gives drive, a bare /drive gives
    // undefined.
    return GOOGLE_PATHS.find(([beginning]) => path.startsWith(beginning))?.[1]
  }
  return GOOGLE_HOSTS.get(host)
}

export function inferSlackServiceFromUrl(baseUrl?: string): SlackService | undefined {
  return ['slack.com', 'api.slack.com'].includes(parse(baseUrl).host) ? 'full' : undefined
}

export function inferMicrosoftServiceFromUrl(baseUrl?: string): MicrosoftService | undefined {
  const { host, path } = parse(baseUrl)
  if (['outlook.office.com', 'outlook.office365.com'].includes(host)) return 'outlook'
  if (host !== 'graph.microsoft.com') return undefined
  // The order decides when several parts occur: /v1.0/sites/x/drives gives onedrive, because
  // /drives stands before /sites.
  return GRAPH_PATHS.find(([part]) => path.includes(part))?.[1]
}

function parse(address = ''): { host: string; path: string } {
  // A missing or malformed address becomes an empty host, which is in none of the lists, so the
  // callers need no check of their own.
  if (!URL.canParse(address)) return { host: '', path: '' }
  const { hostname, pathname } = new URL(address)
  return { host: hostname, path: pathname.toLowerCase() }
}
