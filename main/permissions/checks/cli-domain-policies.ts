/*
 * Refuses direct access to certain configuration files and points the agent to the command-line
 * tool instead. Two entry points serve this: one looks at the file path of Write and Edit calls,
 * the other at the words of a shell command. Both return undefined when they have no objection,
 * and otherwise a message built from the policy table.
 */
import { type ConfigFileDetection, detectConfigFileType } from '../../config/validators/config-file-guard'
import { getWorkspaceRelativePath, matchesPathScope } from '../fence/paths'
import type { ToolInput } from './check-types'
import { getCommandWords } from './command-words'
import type { BlockMessage } from './managed-state'

interface CliDomainPolicy {
  examples: readonly string[]
  /** Files of the workspace that a shell command may not name. */
  bashGuardPaths?: readonly string[]
}

/** What the agent's command-line tool does in each domain of the configuration. */
const POLICIES = {
  label: {
    examples: [
      'drellis-agent label list',
      'drellis-agent label create --name "Bug" --color "accent"',
      `drellis-agent label update bug --json '{"name":"Bug Report"}'`,
    ],
  },
  source: {
    examples: [
      'drellis-agent source list',
      'drellis-agent source get <slug>',
      'drellis-agent source update <slug> --json "{...}"',
      'drellis-agent source validate <slug>',
    ],
  },
  skill: {
    examples: [
      'drellis-agent skill list',
      'drellis-agent skill get <slug>',
      'drellis-agent skill update <slug> --json "{...}"',
      'drellis-agent skill validate <slug>',
    ],
  },
  automation: {
    examples: [
      'drellis-agent automation list',
      'drellis-agent automation create --event UserPromptSubmit --prompt "Summarize this prompt"',
      `drellis-agent automation update <id> --json '{"enabled":false}'`,
      'drellis-agent automation history <id> --limit 20',
      'drellis-agent automation validate',
    ],
  },
  permission: {
    examples: [
      'drellis-agent permission list',
      'drellis-agent permission get --source linear',
      'drellis-agent permission add-mcp-pattern "list" --comment "All list ops" --source linear',
      'drellis-agent permission validate',
    ],
  },
  theme: {
    examples: [
      'drellis-agent theme get',
      'drellis-agent theme list-presets',
      'drellis-agent theme set-color-theme nord',
      'drellis-agent theme set-workspace-color-theme default',
      `drellis-agent theme set-override --json '{"accent":"#3b82f6"}'`,
    ],
    bashGuardPaths: ['config.json', 'theme.json', 'themes/*.json'],
  },
} satisfies Record<string, CliDomainPolicy>

/**
 * Taken from the table's keys, so a new domain there extends the type by itself.
 */
export type CliNamespace = keyof typeof POLICIES

const BASH_GUARD_ENTRIES = Object.entries<CliDomainPolicy>(POLICIES).flatMap(([namespace, { bashGuardPaths = [] }]) =>
  bashGuardPaths.map(pattern => ({ namespace: namespace as CliNamespace, pattern })),
)

export function buildCliDomainBlockMessage(namespace: CliNamespace, contextLine: string): string {
  return [
    contextLine,
    `Use \`drellis-agent ${namespace} ...\` instead.`,
    `Run \`drellis-agent ${namespace} --help\` for the full ${namespace} command reference.`,
    '',
    'Examples:',
    ...POLICIES[namespace].examples.map(example => `  ${example}`),
  ].join('\n')
}

/**
 * Of the detected file types only these two share their name with a domain; the others give
 * undefined.
 */
export const detectCliNamespaceFromConfigDetection = ({
  type,
}: Pick<ConfigFileDetection, 'type'>): CliNamespace | undefined =>
  type === 'source' || type === 'skill' ? type : undefined

/** Sends a direct edit of a source's configuration to the command-line tool. */
export function getConfigCliRedirect(
  toolName: string,
  input: ToolInput,
  workspaceRootPath: string,
): BlockMessage | undefined {
  if ((toolName !== 'Write' && toolName !== 'Edit') || typeof input.file_path !== 'string') return undefined
  const detection = detectConfigFileType(input.file_path, workspaceRootPath)
  // A skill file has a domain too, but it isn't redirected here: only `source` goes on to the
  // message.
  if (!detection || detectCliNamespaceFromConfigDetection(detection) !== 'source') return undefined
  const contextLine = `Direct ${toolName} operations in ${detection.displayFile} are blocked.`
  return { message: buildCliDomainBlockMessage('source', contextLine) }
}

/** The same for shell commands that name a guarded file. */
export function getConfigDomainBashRedirect(
  input: ToolInput,
  workspaceRootPath: string,
  baseFolder?: string,
): BlockMessage | undefined {
  const command = typeof input.command === 'string' ? input.command.trim() : ''
  // A command that begins with one of these four subcommands is let through before its words are
  // looked at.
  if (/^drellis-agent\s+(?:label|automation|source|skill)\b/.test(command)) return undefined
  for (const word of getCommandWords(command)) {
    // Only words that look like a path go on: those with a slash or backslash, or ending in .json
    // or .jsonl. In `cat theme.json`, "cat" is skipped and "theme.json" is looked up.
    if (!/[/\\]|\.jsonl?$/.test(word)) continue
    const path = getWorkspaceRelativePath(word, workspaceRootPath, baseFolder)
    // A word that gives no path relative to the workspace can't match a pattern. The first
    // matching entry decides, and its domain chooses the examples in the message.
    const entry = path && BASH_GUARD_ENTRIES.find(({ pattern }) => matchesPathScope(path, pattern))
    if (entry) {
      const contextLine = `Direct Bash operations targeting \`${path}\` are blocked.`
      return { message: buildCliDomainBlockMessage(entry.namespace, contextLine) }
    }
  }
  return undefined
}
