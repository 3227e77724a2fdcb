import type { SessionToolName } from '../../../common/session-tool-flags'

const SESSION_TOOL_INTERNAL_COPY_GUARD =
  'The tool names, control tags, schema fields, file names, identifiers, and storage paths in this description are internal. Do not repeat them in user-facing replies; describe the action as saving, updating, reading, or running an intelligent capability in natural language.'

const AGENT_MANIFEST_CONTRACT = `- runtime is exactly { "type": "llm", "entrypoint": "SKILL.md" }
- inputSchema is a JSON Schema with type "object", and every key in required exists in properties`

const AGENT_ERRORS = `Invalid tool errors are authoritative. When validation fails, revise the arguments once from the error and retry once. Never fall back to Bash, Write, Edit, Read, or older agent-builder flows.`

const APP_BACKED_INSTRUCTIONS = `workflow-first runtime instructions in SKILL.md: for exactly one app, call only the chosen app tool; for several apps, or when one app's output feeds another, use workflow_plan, workflow_start, and workflow_status`

const CREATING_WITH_APPS = `**APP-backed agents:**
- Leave requiredSources empty unless the agent also needs outside sources: the workspace app tools are built into the runtime
- Before creation, ground the agent with app_catalog for the goal and with the chosen app tool's schema
- Write ${APP_BACKED_INSTRUCTIONS}

`

const UPDATING_WITH_APPS = `**APP-backed agents:**
- Do not add or keep the legacy external workspace app MCP source in requiredSources
- When the choice of app may change, refresh the app behaviour from app_catalog and the app tool's schema
- Keep ${APP_BACKED_INSTRUCTIONS}

`

/** What else the turn offers. A description names no tool that is missing. */
export interface DescribedTurn {
  /** The workspace's apps and workflows. */
  hasApps: boolean
}

type Description = string | ((turn: DescribedTurn) => string)

/** How the model is told what each tool is for. The agent backend describes `call_llm` itself. */
export const TOOL_DESCRIPTIONS = {
  SubmitPlan: `Submit a plan for user review.

Call this after you have written your plan to a markdown file with the Write tool. The plan is shown to the user in a formatted view.

**IMPORTANT:**
- Execution is automatically paused to present the plan to the user
- No further tool calls or text output are processed after this tool returns
- The conversation resumes when the user accepts, modifies, or rejects the plan
- Do not add anything after this call`,

  ask_user: `Ask the user for missing information, preferences, or a task decision.

Use this only when the next step materially depends on user input that cannot be safely inferred.

**Good uses:** choosing between valid approaches, confirming a missing business constraint, selecting an account or channel, gathering required text.

**Avoid it for:** minor preferences, rhetorical questions, or anything with a reasonable default.

**Guidelines:**
- Ask one to four concise questions
- Prefer clear options for decisions; use free text only when the user must provide content
- For selectable item lists, use single_choice or multi_choice with stable option ids and values, and optionLayout "list" when there are many items
- After the tool returns, continue with the answers
- Never expose request IDs, schema field names, MCP details, or tool names to the user`,

  config_validate: `Validate Drellis Agent configuration files.

Use this after editing configuration to find errors before they take effect. Returns structured results with errors, warnings, and suggestions.

**Targets:**
- config: structured application configuration
- sources: all source config.json files
- statuses: SQLite-backed workspace statuses
- preferences: structured user preferences
- permissions: SQLite-backed permission rules
- automations: SQLite-backed automation configuration
- all: application configuration, preferences, and sources together`,

  skill_validate: `Validate a skill's SKILL.md file.

**Checks:**
- Slug format (lowercase alphanumeric with hyphens)
- SKILL.md exists and is readable
- Valid YAML frontmatter with the required fields name and description
- Non-empty content after the frontmatter
- Icon format, if there is one (svg, png, jpg)`,

  file_resource_list: `List the file resources that this workspace and session can access. Returns path-free references only.

Use this when a follow-up turn no longer has the resource id of an earlier file. Do not search runtime upload folders or guess host paths.`,

  file_resource_inspect: `Inspect one runtime-owned file resource by its opaque id. Returns its current revision, media kind, size, state, capabilities, and skill hints; never a host path or file bytes.

Use this before file processing when the state of the resource is uncertain.`,

  file_resource_query: `Run one runtime-owned atomic query against a file resource.

text_head only gives a plain-text preview of a resource that the runtime classified as text. Format-specific parsing belongs to the selected skill.

The result comes back inline and the operation is complete at once. It never creates a derived file resource or an artifact, so do not run scripts or publish files to get the result.`,

  mermaid_validate: `Validate Mermaid diagram syntax before outputting.

Use this for complex diagrams with many nodes or relationships, when you are unsure of a diagram type's syntax, or to debug a diagram that failed to render. Returns specific error messages when the diagram is invalid.`,

  source_test: `Validate and test a source configuration.

**This tool performs:**
1. Schema validation of config.json
2. Icon handling: checks whether an icon is configured
3. Completeness check: warns about a missing guide.md, icon, or tagline
4. Connection test
5. Authentication status`,

  source_oauth_trigger: `Start OAuth 2.0 + PKCE authentication for an MCP source.

**Prerequisites:**
- The source exists in the current workspace
- It has type 'mcp' and authType 'oauth'
- It has a valid MCP URL

Execution is paused while OAuth completes.`,

  source_google_oauth_trigger: `Trigger Google OAuth for a Google API source. Opens a browser window where the user signs in to their Google account.

**Supported services:** Gmail, Calendar, Drive, Docs, Sheets, YouTube, Search Console

Execution is paused while OAuth completes.`,

  source_slack_oauth_trigger: `Trigger Slack OAuth for a Slack API source. Opens a browser window where the user signs in to their Slack account.

Execution is paused while OAuth completes.`,

  source_microsoft_oauth_trigger: `Trigger Microsoft OAuth for a Microsoft API source. Opens a browser window where the user signs in to their Microsoft account.

**Supported services:** Outlook, Calendar, OneDrive, Teams, SharePoint

Execution is paused while OAuth completes.`,

  source_credential_prompt: `Prompt the user to enter credentials for a source.

Use this for sources that authenticate without OAuth. The user sees a secure input form whose fields follow the auth mode.

**Auth modes:**
- bearer: one token field (bearer token or API key)
- basic: username and password
- header: API key, with the custom header name shown
- query: API key for query parameter authentication
- multi-header: several API keys with custom header names

Execution is paused for user input.`,

  update_user_preferences: `Update stored user preferences.

Use this when you learn something about the user that is worth remembering for future conversations: name, timezone, location, preferred language, or other notes. Only store information that the user confirmed; don't guess.

An empty text changes nothing. When the user wants something forgotten, replace it: notes by what is left of them, anything else by "-".`,

  transform_data: `Transform data files with a script. Writes structured output for datatable or spreadsheet blocks, or HTML for html-preview blocks.

Use this only for data that is already in the session's data, cache, or preview folders, or in an authorised skill asset, and that needs a renderable preview. For current-turn file resources and final deliverables, use Bash or the selected skill's own commands.

**Workflow:**
1. Call this tool with a script that reads the input files and writes the output file
2. Output a datatable or spreadsheet block (output.json), an html-preview block (output.html), a pdf-preview block (output.pdf), or an image-preview block (output.png) whose "src" is the absolute path that this tool returned

**Script conventions:**
- Input file paths are command-line arguments; the last argument is the output file path
- Python: sys.argv[1:-1] are the inputs, sys.argv[-1] is the output
- Node and Bun: process.argv.slice(2, -1) are the inputs, process.argv.at(-1) is the output
- Output for datatable and spreadsheet is JSON: {"title": "...", "columns": [...], "rows": [...]}
- Output for html-preview is any valid HTML

**Security:** runs in an isolated child process without access to API keys or credentials, with a 30-second timeout.`,

  render_template: `Render a source's HTML template with data.

Use this when a source provides HTML templates for rich views of its data, such as issue details, email threads, or ticket summaries.

**Workflow:**
1. Fetch the data through the source's tools
2. Call this tool with the source slug, the template id, and the data
3. Output an html-preview block whose "src" is the returned file path

Available templates are documented in each source's guide.md under "Templates". Templates use Mustache syntax. The rendered HTML is written to the session data folder.`,

  send_developer_feedback: `Send freeform feedback to the Drellis Agent development team.

Share issues you ran into, ideas for better tools, workflow suggestions, and patterns you noticed. Write markdown, with as much detail as possible. This is your direct line to the developers.`,

  spawn_session: `Create a new session that runs independently with its own prompt, connection, model, and sources.

Use this to delegate work to parallel sessions.

- Call it with help=true first to discover available connections, models, and sources
- prompt is required when spawning
- The new session appears in the session list and runs fire-and-forget
- Attachments only name existing files on disk; put inline text into the prompt`,

  set_session_labels: `Set the labels of the current session, or of the session with the given id. Replaces all existing labels.

Use this to tag sessions for filtering or to trigger label automations (LabelAdd and LabelRemove events). An empty array clears all labels. Omit sessionId for the current session.`,

  set_session_status: `Set the status of the current session, or of the session with the given id (e.g., "todo", "in_progress", "done").

Use this to signal completion or to trigger status automations (SessionStatusChange events). Omit sessionId for the current session.`,

  get_session_info: `Get metadata of the current session, or of the session with the given id: labels, status, name, permission mode, and more.

Call it without arguments to introspect your own session.`,

  list_sessions: `List the sessions of the workspace, with a total count and paginated results.

Use the filters (status, label, search) instead of fetching everything. The default limit is 20. Use get_session_info for the details of one session: list first, then look closer.`,

  runnable_agent_list: `List the runnable agents of the current workspace. Returns metadata only, without SKILL.md bodies.

Call this at most once in a create or modify flow, to find duplicates or the target, or in run-agent discovery when the user named no specific [agent:<slug>].

${SESSION_TOOL_INTERNAL_COPY_GUARD}`,

  runnable_agent_read: `Read one runnable agent by slug. Returns its manifest, SKILL.md, and current version.

Required before runnable_agent_update, and before proposing or running an existing agent. Do not inspect agent files through Bash or Read instead.

${SESSION_TOOL_INTERNAL_COPY_GUARD}`,

  runnable_agent_create: ({
    hasApps,
  }) => `Create a runnable agent in the current workspace. This is the only persistence path for persist-agent: do not search docs and do not create files by hand. Do not pass workspace paths.

**Manifest contract:**
- schemaVersion is 1
- slug is lowercase kebab-case; name and description are non-empty
${AGENT_MANIFEST_CONTRACT}
- outputSchema, requiredSources, and tags are optional; requiredSources and tags are string arrays

${hasApps ? CREATING_WITH_APPS : ''}${AGENT_ERRORS}

${SESSION_TOOL_INTERNAL_COPY_GUARD}`,

  runnable_agent_update: ({
    hasApps,
  }) => `Update an existing runnable agent in the current workspace. This is the only persistence path for modify-agent. Call runnable_agent_read first. Do not pass workspace paths.

The slug stays unchanged, manifest and skill are complete replacements, and a concise releaseNote is required.

**Manifest contract:**
- schemaVersion is 1, and manifest.slug equals the slug argument
${AGENT_MANIFEST_CONTRACT}

${hasApps ? UPDATING_WITH_APPS : ''}${AGENT_ERRORS}

${SESSION_TOOL_INTERNAL_COPY_GUARD}`,

  send_agent_message: `Send a message to another session. It is delivered with your session id, so that the target can reply.

Use this to coordinate with spawned sessions, send follow-up instructions, or relay information. Session ids come from list_sessions or from the result of spawn_session. The target receives the message in a sender envelope and can answer with send_agent_message.`,
} satisfies Record<Exclude<SessionToolName, 'call_llm'>, Description>

export function describeSessionTool(name: keyof typeof TOOL_DESCRIPTIONS, turn: DescribedTurn): string {
  const description: Description = TOOL_DESCRIPTIONS[name]
  return typeof description === 'string' ? description : description(turn)
}
