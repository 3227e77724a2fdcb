/** The blocks in which the program speaks to a model. */
const OWN_BLOCKS = [
  'agent_base_prompt',
  'assistant-message',
  'branch_context',
  'branch_context_summary',
  'branch_seed_context',
  'business_context',
  'cli_connectors',
  'conversation_recovery',
  'conversation_transcript',
  'digital_human_role_prompt',
  'digital_human_runtime_assets',
  'digital_human_system_policy',
  'edit_request',
  'execution-environments',
  'file-resource-native-input-issues',
  'file-resource-native-texts',
  'file-resource-text',
  'file-resources',
  'native_app_route',
  'permissions_context',
  'project_context_files',
  'runtime-skill-selection',
  'runtime_context',
  'session_state',
  'session_transfer_summary',
  'sources',
  'system-reminder',
  'system_delivery_check',
  'user-message',
  'web-page',
  'working_directory',
  'working_directory_context',
  'workspace-context',
  'workspace_app_run_result',
  'workspace_capabilities',
  'workspace_context_file',
  'workspace_task_snapshot',
  'workspace_workflow_result',
]

/** Blanks, slashes and unseen characters before the name don't keep a model from reading a tag. */
const OWN_TAG = new RegExp(`<(?=[^\\p{L}\\p{N}<>]*(?:${OWN_BLOCKS.join('|')})(?![\\p{L}\\p{N}_-]))`, 'giu')

/**
 * Whatever others wrote goes through here on its way into a prompt: files, web pages, results of tools, memories. It
 * can then neither end the block that it stands in nor begin one of the program's. All other text stays as it is, and
 * in JSON the changed letter means the same.
 */
export const strangersText = (text: string): string => text.replace(OWN_TAG, '\\u003c')
