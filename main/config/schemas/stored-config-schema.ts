/*
 * Describes what the program stores: workspaces, connections to language models, settings and the
 * user's preferences. Connections and settings are open objects, so keys without a rule come
 * through parsing, while the plain objects drop them. Parsing changes two values: the level
 * 'think' becomes 'medium' in StoredConfigSchema, and a connection without createdAt gets 0 in
 * AppSettingsSchema. The settings are also tied to the AppSettings type, so a key added there
 * doesn't compile until it has a rule here.
 */
import { z } from 'zod'
import type { AppSettings } from '../../../common/config/stored-config'

/**
 * createdAt must be a whole number above 0, so the 0 that a connection may get by default would be
 * refused here.
 */
export const WorkspaceSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  slug: z.string().optional(),
  rootPath: z.string().min(1),
  createdAt: z.int().positive(),
  sessionId: z.string().optional(),
  iconUrl: z.string().optional(),
})

/**
 * A connection with a provider outside this list makes the whole configuration fail to parse, as
 * the array of connections has no fallback. Similar names such as 'openai_compatible' and
 * 'openai_compat' are separate values, and parsing turns neither into the other.
 */
export const LlmProviderTypeSchema = z.enum([
  'anthropic',
  'anthropic_compatible',
  'openai_compatible',
  'local_openai_compatible',
  'openai',
  'openai_compat',
  'pi',
  'pi_compat',
  'copilot',
  // Older configurations hold these until the migrations at start-up have seen them.
  'anthropic_compat',
  'bedrock',
  'vertex',
])

export const LlmAuthTypeSchema = z.enum([
  'api_key',
  'api_key_with_endpoint',
  'oauth',
  'iam_credentials',
  'bearer_token',
  'service_account_file',
  'environment',
  'none',
])

export const CustomEndpointSchema = z.object({
  api: z.enum(['openai-completions', 'anthropic-messages']),
  supportsImages: z.boolean().optional(),
})

/** Open: a provider may need keys of its own, such as a region. */
export const LlmConnectionSchema = z.looseObject({
  slug: z.string().min(1),
  name: z.string().min(1),
  providerType: LlmProviderTypeSchema,
  authType: LlmAuthTypeSchema,
  baseUrl: z.string().optional(),
  models: z.array(z.union([z.string(), z.looseObject({ id: z.string(), name: z.string().optional() })])).optional(),
  defaultModel: z.string().optional(),
  modelSelectionMode: z.enum(['automaticallySyncedFromProvider', 'userDefined3Tier']).optional(),
  customEndpoint: CustomEndpointSchema.optional(),
  managed: z.boolean().optional(),
  source: z.enum(['user', 'server', 'legacy']).optional(),
  editable: z.boolean().optional(),
  createdAt: z.number(),
})

/** The settings of the whole program, and further keys as they are. */
export const AppSettingsSchema = z.looseObject({
  llmConnections: z.array(LlmConnectionSchema.extend({ createdAt: z.number().default(0) })).optional(),
  defaultLlmConnection: z.string().optional(),
  notificationsEnabled: z.boolean().optional(),
  colorTheme: z.string().optional(),
  autoCapitalisation: z.boolean().optional(),
  sendMessageKey: z.string().optional(),
  spellCheck: z.boolean().optional(),
  keepAwakeWhileRunning: z.boolean().optional(),
  richToolDescriptions: z.boolean().optional(),
  extendedPromptCache: z.boolean().nullish(),
  browserToolEnabled: z.boolean().optional(),
  enable1MContext: z.boolean().optional(),
  gitBashPath: z.string().optional(),
  dismissedUpdateVersion: z.string().optional(),
  setupDeferred: z.literal(true).optional(),
  networkProxy: z
    .object({
      enabled: z.boolean(),
      httpProxy: z.string().optional(),
      httpsProxy: z.string().optional(),
      noProxy: z.string().optional(),
    })
    .optional(),
} satisfies Record<
  keyof AppSettings | 'llmConnections' | 'defaultLlmConnection',
  z.ZodType
>) satisfies z.ZodType<AppSettings>

/**
 * Both active ids must be present, with null for none. Connections need their createdAt here,
 * since the default of 0 belongs to AppSettingsSchema alone. The transform takes 'think' out of
 * the parsed type, so code behind it handles five levels and not six: 'think' gives 'medium',
 * 'high' stays 'high'.
 */
export const StoredConfigSchema = z.object({
  workspaces: z.array(WorkspaceSchema),
  activeWorkspaceId: z.string().nullable(),
  activeSessionId: z.string().nullable(),
  llmConnections: z.array(LlmConnectionSchema).optional(),
  defaultLlmConnection: z.string().optional(),
  defaultThinkingLevel: z
    .enum(['off', 'think', 'low', 'medium', 'high', 'max'])
    .transform(level => (level === 'think' ? 'medium' : level))
    .optional(),
})

export const LocationSchema = z.object({
  city: z.string().optional(),
  region: z.string().optional(),
  country: z.string().optional(),
})

/**
 * An empty object is valid, but null isn't accepted in place of an absent key.
 */
export const UserPreferencesSchema = z.object({
  name: z.string().optional(),
  timezone: z.string().optional(),
  language: z.string().optional(),
  notes: z.string().optional(),
  location: LocationSchema.optional(),
  updatedAt: z.int().min(0).optional(),
})
