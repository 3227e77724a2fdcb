import type { z } from 'zod'
import type { RegistryToolName, SessionToolFlags } from '../../../common/session-tool-flags'
import type { ToolDefinition } from '../../../platform/agent-sdk'
import { handleSendAgentMessage } from '../session-tools/agent-message'
import { handleAskUser } from '../session-tools/ask-user'
import { handleConfigValidate } from '../session-tools/config-validate'
import { handleCredentialPrompt } from '../session-tools/credential-prompt'
import { handleSendDeveloperFeedback } from '../session-tools/developer-feedback'
import {
  handleFileResourceInspect,
  handleFileResourceList,
  handleFileResourceQuery,
} from '../session-tools/file-resources'
import { handleMermaidValidate } from '../session-tools/mermaid-validate'
import {
  handleRunnableAgentCreate,
  handleRunnableAgentList,
  handleRunnableAgentRead,
  handleRunnableAgentUpdate,
} from '../session-tools/runnable-agents'
import {
  handleGetSessionInfo,
  handleListSessions,
  handleSetSessionLabels,
  handleSetSessionStatus,
} from '../session-tools/session-info'
import { handleSkillValidate } from '../session-tools/skill-validate'
import {
  handleGoogleOAuthTrigger,
  handleMicrosoftOAuthTrigger,
  handleSlackOAuthTrigger,
  handleSourceOAuthTrigger,
} from '../session-tools/source-auth'
import { handleSubmitPlan } from '../session-tools/submit-plan'
import { handleTransformData } from '../session-tools/transform-data'
import { handleUpdatePreferences } from '../session-tools/update-preferences'
import { handleSourceTest } from '../source-test/source-test'
import { handleRenderTemplate } from '../templates/render-template'
import { convertResult } from '../tool-result'
import * as agentSchemas from './runnable-agent-schemas'
import type { SessionToolContext, SessionToolHandler } from './session-tool-context'
import { type DescribedTurn, describeSessionTool } from './session-tool-descriptions'
import * as schemas from './session-tool-schemas'

/** Makes the tool for the turns of one session that offer the same. */
type SessionToolDef = (
  tool: Pick<SessionToolFlags, 'readOnly'> & { name: RegistryToolName },
  context: SessionToolContext,
  turn: DescribedTurn,
) => ToolDefinition

const handledBy =
  <Schema extends z.ZodObject>(schema: Schema, handler: SessionToolHandler<z.output<Schema>>): SessionToolDef =>
  ({ name, readOnly }, context, turn) => ({
    name,
    description: describeSessionTool(name, turn),
    schema,
    ...(readOnly && { annotations: { readOnlyHint: true } }),
    // The tool server hands over what the schema gave, and nothing else.
    handler: async (input, { signal }) => convertResult(await handler(context, input as z.output<Schema>, signal)),
  })

/** The arguments and the handler of each tool that runs in the session's tool server. */
export const SESSION_TOOL_DEFS: Readonly<Record<RegistryToolName, SessionToolDef>> = {
  SubmitPlan: handledBy(schemas.SubmitPlanSchema, handleSubmitPlan),
  ask_user: handledBy(schemas.AskUserSchema, handleAskUser),
  config_validate: handledBy(schemas.ConfigValidateSchema, handleConfigValidate),
  skill_validate: handledBy(schemas.SkillValidateSchema, handleSkillValidate),
  file_resource_list: handledBy(schemas.FileResourceListSchema, handleFileResourceList),
  file_resource_inspect: handledBy(schemas.FileResourceInspectSchema, handleFileResourceInspect),
  file_resource_query: handledBy(schemas.FileResourceQuerySchema, handleFileResourceQuery),
  mermaid_validate: handledBy(schemas.MermaidValidateSchema, handleMermaidValidate),
  source_test: handledBy(schemas.SourceTestSchema, handleSourceTest),
  source_oauth_trigger: handledBy(schemas.SourceOAuthTriggerSchema, handleSourceOAuthTrigger),
  source_google_oauth_trigger: handledBy(schemas.SourceOAuthTriggerSchema, handleGoogleOAuthTrigger),
  source_slack_oauth_trigger: handledBy(schemas.SourceOAuthTriggerSchema, handleSlackOAuthTrigger),
  source_microsoft_oauth_trigger: handledBy(schemas.SourceOAuthTriggerSchema, handleMicrosoftOAuthTrigger),
  source_credential_prompt: handledBy(schemas.CredentialPromptSchema, handleCredentialPrompt),
  update_user_preferences: handledBy(schemas.UpdatePreferencesSchema, handleUpdatePreferences),
  transform_data: handledBy(schemas.TransformDataSchema, handleTransformData),
  render_template: handledBy(schemas.RenderTemplateSchema, handleRenderTemplate),
  send_developer_feedback: handledBy(schemas.SendDeveloperFeedbackSchema, handleSendDeveloperFeedback),
  set_session_labels: handledBy(schemas.SetSessionLabelsSchema, handleSetSessionLabels),
  set_session_status: handledBy(schemas.SetSessionStatusSchema, handleSetSessionStatus),
  get_session_info: handledBy(schemas.GetSessionInfoSchema, handleGetSessionInfo),
  list_sessions: handledBy(schemas.ListSessionsSchema, handleListSessions),
  runnable_agent_list: handledBy(agentSchemas.RunnableAgentListSchema, handleRunnableAgentList),
  runnable_agent_read: handledBy(agentSchemas.RunnableAgentReadSchema, handleRunnableAgentRead),
  runnable_agent_create: handledBy(agentSchemas.RunnableAgentCreateSchema, handleRunnableAgentCreate),
  runnable_agent_update: handledBy(agentSchemas.RunnableAgentUpdateSchema, handleRunnableAgentUpdate),
  send_agent_message: handledBy(schemas.SendAgentMessageSchema, handleSendAgentMessage),
}
