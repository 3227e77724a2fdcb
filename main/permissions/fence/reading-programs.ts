import type { ReadOnlyBashPattern } from '../../config/permission-rules/safe-mode-config'

/**
 * Programs that write no file, in addition to those that the rules of Explore name. Nobody needs to be asked whether
 * they may write somewhere; whether they run at all is not decided here.
 */
export const READING_PROGRAMS: readonly ReadOnlyBashPattern[] = [
  '(?:\\[|basename|cd|cksum|cmp|comm|cut|df|diff|dirname|du|free|id|jq|md5sum|nl|nproc|od|paste|printf)(?: .*)?',
  '(?:readlink|realpath|rev|sha1sum|sha256sum|stat|strings|tac|test|tr|true|uname|uptime|which|whoami)(?: .*)?',
  // Their other options can name a file to write.
  '(?:file|sort|tree)(?!.* -(?:\\w*[CoRT]|-(?:co|o|t)))(?: .*)?',
  'uniq(?: -[a-z]+)*',
  // Scripts that only choose lines. What else "sed" knows can write files or start programs.
  'sed(?: -[nErsz]+)* (?:\\d+|\\$|/[^/\\\\]*/)(?:,(?:\\d+|\\$|/[^/\\\\]*/))?[dp](?!.* -)(?: .*)?',
  '[gmn]?awk .*',
].map(source => ({ source, regex: new RegExp(`^(?:${source})$`, 's') }))
