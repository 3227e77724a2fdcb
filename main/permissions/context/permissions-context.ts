/*
 * Writes the text that tells the model what it may do: its modes, the writable areas, how to
 * deliver files, the hard boundaries and how to react to a rejection. buildPermissionsContext
 * prepares the fixed sections first, then adds as many lines on writable areas as the length limit
 * allows. render is used both for measuring and for the final text, so the two can't drift apart.
 * Values that come from outside, such as paths, go through safeDynamic before they enter a line.
 */
import type { EffectiveCapabilities } from './effective-capabilities'

/**
 * Counts the whole text with its tags. Only the writable areas give way to it, so longer fixed
 * sections leave less room for roots.
 */
const MAX_CONTEXT_LENGTH = 2500
/**
 * Applies before the escaping, so that no entity is cut in half. The escaped value can be longer:
 * 240 ampersands become 1200 characters.
 */
const MAX_DYNAMIC_VALUE_LENGTH = 240

/**
 * The parts that are never shortened, each a list of lines with its heading first.
 */
interface FixedSections {
  permissions: readonly string[]
  durableContent: readonly string[]
  boundaries: readonly string[]
  rejection: readonly string[]
}

const DURABLE_CONTENT = [
  'Durable content:',
  '- persistent script output becomes a Workset Revision; only final files selected with present_files are shown to the user',
  '- intermediate Revisions may be inspected and refined without being exposed in the product',
  '- validate final files with the appropriate format tools before calling present_files; this quality check belongs to the Agent workflow',
  '- pass exact existing final file paths to present_files; never copy files into a special output directory because the Host owns destination selection and registration',
  '- present_files keeps authorized user-located files in place and delivers private Session results to the default user location without user publication, approval, or another model check',
  '- if present_files fails, repair or report the delivery failure; never claim the files were delivered successfully',
]

/** The mini agent hands no files over; it leaves them where the user finds them. */
const FILES_IN_PLACE = [
  'Final files:',
  '- put finished files into the working directory and name the exact path of each in the final reply',
  '- validate final files with the appropriate format tools first; never claim a file that was not written successfully',
]

const REJECTION = [
  'When a call is rejected:',
  '- validation/parameter errors: correct the declared arguments once, then retry',
  '- permission or boundary rejection: use an allowed target or explain the required authorization; do not retry the same path through Bash',
  '- File Resources: use the current turn <file-resources> revision and capability menu; do not invent executors, revisions, upload paths, or runtime paths',
]

/** What the model reads about its rights before each message. Roots that don't fit are left out, the last ones first. */
export function buildPermissionsContext(
  capabilities: EffectiveCapabilities,
  { hideRuntimePaths = false, hasFileDelivery = true } = {},
): string {
  const sections: FixedSections = {
    permissions: currentPermissions(capabilities),
    durableContent: hasFileDelivery ? DURABLE_CONTENT : FILES_IN_PLACE,
    boundaries: hardBoundaries(capabilities, hideRuntimePaths),
    rejection: REJECTION,
  }
  // One fixed line replaces the whole list here, and hardBoundaries gets the same flag, since it
  // would otherwise name the runtime home.
  const candidates = hideRuntimePaths
    ? ['- File Resource Query is read-only; no application Runtime path is model-addressable']
    : writableLines(capabilities)
  // Measures the complete text, so headings, blank lines and tags count too.
  const fits = (lines: readonly string[]) => render(sections, lines).length <= MAX_CONTEXT_LENGTH

  // Tries ever longer beginnings of the list and cuts at the first that is too long. A shorter
  // line further back is not tried, so the order of the candidates is their priority.
  const firstTooLong = candidates.findIndex((_, index) => !fits(candidates.slice(0, index + 1)))
  const lines = firstTooLong === -1 ? candidates : candidates.slice(0, firstTooLong)
  const omitted = candidates.length - lines.length
  const notice = `- ... ${omitted} lower-priority roots/patterns omitted`
  // The notice needs room itself and is dropped without it. The push leaves the candidates alone,
  // because with something omitted the lines are a slice of their own.
  if (omitted > 0 && fits([...lines, notice])) lines.push(notice)
  return render(sections, lines.length > 0 ? lines : ['- no automatic or approval-based write roots are available'])
}

/**
 * The writable areas stand second, before the longer fixed rules; a blank line parts the sections.
 */
function render({ permissions, durableContent, boundaries, rejection }: FixedSections, writable: readonly string[]) {
  const sections = [permissions, ['Writable areas:', ...writable], durableContent, boundaries, rejection]
  const text = sections.map(lines => lines.join('\n')).join('\n\n')
  return `<permissions_context>\n${text}\n</permissions_context>`
}

/**
 * The order of these lines is fixed, except that the one on handing in a plan appears in Explore
 * mode alone.
 */
function currentPermissions(capabilities: EffectiveCapabilities): string[] {
  const { mode, filePermissionMode, filesystem } = capabilities
  return [
    'Current permissions:',
    `- work mode: ${mode} — ${modeSentence(capabilities)}`,
    ...(mode === 'explore'
      ? ['- to propose changes, write a plan into the plans folder and hand it in with SubmitPlan']
      : []),
    `- file access: ${filePermissionMode} — ${fileSentence(capabilities)}`,
    sandboxLine(capabilities),
    `- writes outside declared roots: ${OUTSIDE_SENTENCES[filesystem.outsideScope]}`,
  ]
}

/**
 * The Record type demands a sentence for each outsideScope, so a new value fails to compile until
 * it has one here.
 */
const OUTSIDE_SENTENCES: Readonly<Record<EffectiveCapabilities['filesystem']['outsideScope'], string>> = {
  approval: 'approval may be required; approval does not bypass hard fences',
  'automatic-host-access': 'allowed on the host without OS-level sandboxing; hard fences remain',
  blocked: 'blocked in Explore mode',
}

/**
 * After explore and ask, only automatic execution is left. Host access is tested before the
 * sandbox, whose status doesn't matter once commands run outside it.
 */
function modeSentence({ mode, filesystem, sandbox }: EffectiveCapabilities): string {
  if (mode === 'explore') {
    return 'read-only exploration except the explicitly listed session roots and allowlisted patterns'
  }
  if (mode === 'ask') return 'mutating actions may require per-step approval'
  if (filesystem.outsideScope === 'automatic-host-access') {
    return 'automatic host execution with the current OS user permissions; hard Host guards remain'
  }
  return sandbox.status === 'enforced'
    ? 'automatic execution inside the effective sandbox/write scope'
    : 'automatic execution is limited because OS-level isolation is not enforced'
}

/**
 * Full access alone doesn't open the host: in ask mode outsideScope is still 'approval', so the
 * sentence then depends on the sandbox.
 */
function fileSentence({ filePermissionMode, filesystem, sandbox }: EffectiveCapabilities): string {
  if (filePermissionMode === 'default') return 'ordinary writes outside default roots require approval'
  if (filesystem.outsideScope === 'automatic-host-access') {
    return 'native local filesystem access; hard Host guards remain'
  }
  return sandbox.status === 'enforced'
    ? 'file-scope prompts are reduced, but OS sandbox write roots are not expanded'
    : 'broader ordinary filesystem scope; hard fences still apply'
}

/**
 * The bypass comes first, so a sandbox reported as enforced is not announced for commands that run
 * outside it. A backend of 'none' is left out: a degraded sandbox on linux gives "- sandbox:
 * degraded on linux" and the warning.
 */
function sandboxLine({ filesystem, sandbox }: EffectiveCapabilities): string {
  if (filesystem.outsideScope === 'automatic-host-access') {
    return '- sandbox: bypassed by Execute + Full Access — commands run with the current OS user permissions'
  }
  const backend = sandbox.backend === 'none' ? '' : `, backend=${safeDynamic(sandbox.backend)}`
  const line = `- sandbox: ${sandbox.status}${backend} on ${safeDynamic(sandbox.platform)}`
  // There is no default case: under strict null checks, a new status without its own return is a
  // type error.
  switch (sandbox.status) {
    case 'unavailable':
      return `${line} — commands run WITHOUT OS-level isolation; destructive actions require extra care`
    case 'degraded':
      return `${line} — writes and non-read-only Bash may still require approval`
    case 'enforced':
      return line
  }
}

/**
 * The order is the priority, as buildPermissionsContext cuts from the end: automatic roots survive
 * longest, and the line on attachments goes first. That line also keeps the list from being empty.
 */
const writableLines = ({ filesystem }: EffectiveCapabilities): string[] => [
  ...filesystem.automaticWriteRoots.map(root => `- automatic write root: ${safeDynamic(root)}`),
  ...filesystem.approvalWriteRoots.map(root => `- write root requiring approval: ${safeDynamic(root)}`),
  ...filesystem.allowedWritePatterns.map(pattern => `- Explore allowlisted write pattern: ${safeDynamic(pattern)}`),
  '- uploaded attachments have no model-visible host path; use the current turn <file-resources>',
]

/**
 * A runtime home that is hidden, missing or blank is replaced by the general wording, so the
 * boundary itself is stated in any case. The line on credentials depends on the file mode alone,
 * not on the work mode.
 */
function hardBoundaries({ filePermissionMode, runtimeHome }: EffectiveCapabilities, hideRuntimePaths: boolean) {
  const runtimeTree =
    !hideRuntimePaths && runtimeHome?.trim()
      ? `root: ${safeDynamic(runtimeHome)}`
      : 'KORVANE_RUNTIME_HOME and related homes'
  return [
    'Hard boundaries (not escalatable in ANY mode):',
    `- application internal runtime tree (${runtimeTree}); only explicitly listed session roots are writable`,
    filePermissionMode === 'full-access'
      ? '- application-owned credentials are never injected into user commands; user-owned credential files follow current OS permissions'
      : '- user credential-like paths are restricted: .env / .env.*, tokens, secrets, credentials, .ssh, key material',
    '- fence-blocked paths must NOT be retried with another tool; Execute and Full Access do not bypass hard fences',
  ]
}

/**
 * safeDynamic replaces all of these in one pass, so the ampersand of a new entity is not escaped
 * again: "<a&b>" becomes "&lt;a&amp;b&gt;".
 */
const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
}

/** A value on one line that can't be taken for a tag. */
const safeDynamic = (value: string): string =>
  value
    .replace(/[\r\n\t]+/g, ' ')
    .trim()
    .slice(0, MAX_DYNAMIC_VALUE_LENGTH)
    .replace(/[&<>"']/g, character => ENTITIES[character] ?? character)
