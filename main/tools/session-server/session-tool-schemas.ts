/*
 * Builds the zod objects that check the arguments of tool calls and carry the text the model reads
 * about them. An optional field that is left out arrives as undefined: where a description names a
 * default, such as q1 for a question id, nothing here fills it in. Keys that a schema doesn't list
 * are dropped by z.object and raise no error. The constants without export are nested in the
 * exported schemas, some of them in two, so a change to one reaches each tool that uses it.
 * Handlers can take their argument types from here through z.output, as handleSendAgentMessage
 * does.
 */
import { z } from 'zod'

/** The arguments of the session tools, with the descriptions that the model reads. */

export const SubmitPlanSchema = z.object({
  planPath: z.string().describe('Absolute path to the plan markdown file you wrote'),
})

/**
 * Only the label is required, so { label: 'Red' } is a complete option. The id is what an answer
 * refers to; when it is missing, the description promises one numbered from 1, which makes the
 * second option option_2.
 */
const UserInputOptionSchema = z.object({
  id: z
    .string()
    .optional()
    .describe('Stable option id returned in selectedOptionIds. Defaults to option_1, option_2, etc.'),
  label: z.string().describe('Short option label shown to the user'),
  value: z
    .string()
    .optional()
    .describe('Optional machine-readable value returned in selectedOptionValues, such as a path or id'),
  description: z.string().optional().describe('Optional one-sentence tradeoff or detail'),
  recommended: z.boolean().optional().describe('Whether this option is recommended'),
  metadata: z
    .record(z.string(), z.unknown())
    .optional()
    .describe('Optional structured metadata for UI display or downstream interpretation'),
})

/**
 * Only the question text is required. The type and the options aren't checked against each other:
 * a single_choice question without options parses, as does a text question with some. The 2-30
 * range for options is advice to the model and not a limit of the array.
 */
const UserInputQuestionSchema = z.object({
  id: z.string().optional().describe('Stable answer key. Defaults to q1, q2, etc. when omitted.'),
  question: z.string().describe('Concise user-facing question'),
  header: z.string().optional().describe('Short label for this question'),
  type: z
    .enum(['single_choice', 'multi_choice', 'text', 'confirm'])
    .optional()
    .describe('Question type. Defaults to single_choice when options exist, otherwise text.'),
  options: z.array(UserInputOptionSchema).optional().describe('Options for choice questions. Use 2-30 clear choices.'),
  optionLayout: z
    .enum(['buttons', 'list'])
    .optional()
    .describe('Use list for longer selectable item sets such as files, records, or generated candidates.'),
  required: z.boolean().optional().describe('Whether an answer is required. Defaults to true.'),
  placeholder: z.string().optional().describe('Placeholder for text answers'),
})

/**
 * The array bounds are enforced, unlike the advice in the descriptions: no question or five
 * questions fail while the arguments are parsed, so the user is asked nothing.
 */
export const AskUserSchema = z.object({
  title: z.string().optional().describe('Short title for the clarification request'),
  reason: z
    .string()
    .optional()
    .describe('Brief internal reason why user input is needed. Do not expose runtime details.'),
  questions: z.array(UserInputQuestionSchema).min(1).max(4).describe('One to four concise questions for the user'),
})

/**
 * The target is required even when sourceSlug is given, and the schema doesn't tie the two
 * together: a slug beside the target 'statuses' still parses.
 */
export const ConfigValidateSchema = z.object({
  target: z
    .enum(['config', 'sources', 'statuses', 'preferences', 'permissions', 'automations', 'all'])
    .describe('Which config file(s) to validate'),
  sourceSlug: z.string().optional().describe('Validate a specific source by slug'),
})

/**
 * The slug is any string, an empty one included; whether such a skill exists can't be told from
 * the schema.
 */
export const SkillValidateSchema = z.object({
  skillSlug: z.string().describe('The slug of the skill to validate'),
})

/**
 * The tool takes no arguments, yet the schema has to be an object, since the input schema of an
 * MCP tool has the type object.
 */
export const FileResourceListSchema = z.object({})

/**
 * Shared by the inspect and query schemas, so both refuse an empty id and show the model the same
 * text.
 */
const resourceId = z.string().min(1).describe('Opaque File Resource ID from runtime context')

export const FileResourceInspectSchema = z.object({ resourceId })

/**
 * The id and the revision are both required, so a query names the state of the resource that the
 * caller has seen. The literal leaves text_head as the one accepted query. The budget is a whole
 * number from 256 to 65536, both included: 255 and 65537 fail, and leaving it out gives undefined.
 */
export const FileResourceQuerySchema = z.object({
  resourceId,
  expectedRevision: z.string().min(1).describe('Revision from the current File Resource reference'),
  query: z.literal('text_head').describe('Return a bounded plain-text preview'),
  maxResultBytes: z
    .int()
    .min(256)
    .max(64 * 1024)
    .optional()
    .describe('Optional bounded inline-result budget; no file is created'),
})

/**
 * The code is checked here only for being a string; judging the diagram is left to the handler. A
 * missing render arrives as undefined, which is distinct from false.
 */
export const MermaidValidateSchema = z.object({
  code: z.string().describe('The mermaid diagram code to validate'),
  render: z.boolean().optional().describe('Also attempt to render (catches layout errors)'),
})

export const SourceTestSchema = z.object({
  sourceSlug: z.string().describe('The slug of the source to test'),
})

export const SourceOAuthTriggerSchema = z.object({
  sourceSlug: z.string().describe('The slug of the source to authenticate'),
})

/**
 * The mode decides which of the other fields matter, but the schema doesn't link them: {
 * sourceSlug: 'x', mode: 'multi-header' } parses without headerNames. Code that reads the result
 * has to expect such combinations.
 */
export const CredentialPromptSchema = z.object({
  sourceSlug: z.string().describe('The slug of the source to authenticate'),
  mode: z.enum(['bearer', 'basic', 'header', 'query', 'multi-header']).describe('Type of credential input'),
  labels: z
    .object({
      credential: z.string().optional(),
      username: z.string().optional(),
      password: z.string().optional(),
    })
    .optional()
    .describe('Custom field labels'),
  description: z.string().optional().describe('Description shown to user'),
  hint: z.string().optional().describe('Hint about where to find credentials'),
  headerNames: z
    .array(z.string())
    .optional()
    .describe('Header names for multi-header auth (e.g., ["DD-API-KEY", "DD-APPLICATION-KEY"])'),
  passwordRequired: z.boolean().optional().describe('For basic auth: whether password is required'),
})

/**
 * With every field optional, an empty object parses. A field that is left out is undefined, which
 * can be told apart from an empty string sent on purpose.
 */
export const UpdatePreferencesSchema = z.object({
  name: z.string().optional().describe("The user's preferred name or how they'd like to be addressed"),
  timezone: z
    .string()
    .optional()
    .describe("The user's timezone in IANA format (e.g., 'America/New_York', 'Europe/London')"),
  city: z.string().optional().describe("The user's city"),
  region: z.string().optional().describe("The user's state/region/province"),
  country: z.string().optional().describe("The user's country"),
  language: z.string().optional().describe("The user's preferred language for responses"),
  notes: z
    .string()
    .optional()
    .describe(
      'Additional notes about the user that would be helpful to remember (preferences, context, etc.). Replaces any existing notes.',
    ),
  includeCoAuthoredBy: z
    .boolean()
    .optional()
    .describe("Whether to include 'Co-Authored-By: Drellis Agent' trailer on git commits. Defaults to true."),
})

/**
 * By these descriptions the script gets the inputs first and the output last: inputFiles ['a',
 * 'b'] with outputFile 'c' means three arguments, the third being the place to write. Changing
 * that order in the handler would break scripts the model writes from this text.
 */
export const TransformDataSchema = z.object({
  language: z.enum(['python3', 'node', 'bun']).describe('Script runtime to use'),
  script: z
    .string()
    .describe(
      'Transform script source code. Receives input file paths as command-line arguments; the last argument is the output file path.',
    ),
  inputFiles: z
    .array(z.string())
    .describe('Input file paths relative to the session folder (e.g., "long_responses/stripe_txns.txt")'),
  outputFile: z.string().describe('Output file name relative to the session data folder (e.g., "transactions.json")'),
})

/**
 * The data must be an object with string keys, and its values pass unexamined, so a template's own
 * needs aren't checked at this point.
 */
export const RenderTemplateSchema = z.object({
  source: z.string().describe('Source slug (e.g., "linear", "gmail")'),
  template: z.string().describe('Template ID (e.g., "issue-detail", "issue-list")'),
  data: z.record(z.string(), z.unknown()).describe('JSON data to render into the template'),
})

export const SendDeveloperFeedbackSchema = z.object({
  message: z
    .string()
    .describe(
      'Freeform markdown feedback. Be detailed: use headings, lists and code blocks. Include what happened, what you expected, what would help, and any ideas or suggestions.',
    ),
})

/**
 * Used for both a new session's prompt and a message to another session; a field made required
 * here becomes required in both tools.
 */
const SessionAttachmentSchema = z.object({
  path: z.string().describe('Absolute file path on disk'),
  name: z.string().optional().describe('Display name (defaults to file basename)'),
})

/**
 * The prompt is optional because help mode does without it. An empty object therefore parses, and
 * the demand for a prompt outside help mode falls to the function that starts the session.
 */
export const SpawnSessionSchema = z.object({
  help: z
    .boolean()
    .optional()
    .describe('If true, returns available connections, models, and sources instead of creating a session'),
  prompt: z.string().optional().describe('Instructions for the new session (required when not in help mode)'),
  name: z.string().optional().describe('Session name'),
  llmConnection: z.string().optional().describe('LLM connection slug (e.g., "anthropic-api", "codex")'),
  model: z.string().optional().describe('Model ID override'),
  enabledSourceSlugs: z.array(z.string()).optional().describe('Source slugs to enable in the new session'),
  permissionMode: z.enum(['safe', 'ask', 'allow-all']).optional().describe('Permission mode for the new session'),
  labels: z.array(z.string()).optional().describe('Labels for the new session'),
  workingDirectory: z.string().optional().describe('Working directory for the new session'),
  attachments: z.array(SessionAttachmentSchema).optional().describe('Files to include with the prompt'),
})

/**
 * Shared by the label and status schemas. An omitted id arrives as undefined, which stands for the
 * current session.
 */
const sessionToUpdate = z.string().optional().describe('Session ID to update. Omit to update the current session.')

/**
 * The labels are the whole new set and not additions. An empty array parses too, and by the
 * description it leaves the session with no labels.
 */
export const SetSessionLabelsSchema = z.object({
  sessionId: sessionToUpdate,
  labels: z.array(z.string()).describe('Labels to set (replaces all existing labels)'),
})

export const SetSessionStatusSchema = z.object({
  sessionId: sessionToUpdate,
  status: z.string().describe('Status ID to set (e.g., "todo", "in_progress", "done")'),
})

export const GetSessionInfoSchema = z.object({
  sessionId: z.string().optional().describe('Session ID to query. Omit to get info about the current session.'),
})

/**
 * Only the lower bounds are checked: a limit of 0 or an offset of -1 fails, while the default of
 * 20 and the cap of 100 stand in the description alone. For the third page of 20, the offset is
 * 40.
 */
export const ListSessionsSchema = z.object({
  status: z.string().optional().describe('Filter by status'),
  label: z.string().optional().describe('Filter by label'),
  search: z.string().optional().describe('Substring match on session name'),
  sortBy: z.enum(['recent', 'name', 'status']).optional().describe('Sort order (default: recent)'),
  limit: z.number().min(1).optional().describe('Max sessions to return (default 20, max 100)'),
  offset: z.number().min(0).optional().describe('Skip first N results (for pagination)'),
})

/**
 * The target id is required here, unlike in the schemas that fall back to the current session.
 * Empty strings parse; handleSendAgentMessage turns them away itself.
 */
export const SendAgentMessageSchema = z.object({
  sessionId: z.string().describe('Target session ID to send the message to'),
  message: z.string().describe('The message to send to the target session'),
  attachments: z.array(SessionAttachmentSchema).optional().describe('Files to include with the message'),
})
