/*
 * Describes the configuration of a source and checks a value of unknown shape against it. A source
 * names its type, and the block under the key of that same name has to be there; blocks of the
 * other types may be present too and are then checked as well. validateSourceConfig runs the whole
 * schema without throwing and turns what Zod reports into issues with dotted paths.
 */
import { z } from 'zod'
import { EntityColorSchema } from '../entity-color'
import { schemaErrorToIssues, type ValidationResult } from './validation-result'

const TextMapSchema = z.record(z.string(), z.string())
/**
 * Whole numbers from 0 up; a negative number or a fraction is refused.
 */
const MillisecondsSchema = z.int().min(0)

/**
 * Each value is also the key of a block in FolderSourceConfigSchema, whose closing rule looks the
 * block up by it. A new type therefore needs a block of the same name there.
 */
export const SourceTypeSchema = z.enum(['mcp', 'api', 'local'])

/**
 * Which keys are needed depends on transport, so all are optional and the closing rule decides.
 * With 'stdio' a non-empty command is enough; with 'http', 'sse' or no transport, both url and
 * authType are needed. An authType of 'none' still has to be written out, and an empty command
 * counts as absent because the rule tests for truthiness.
 */
export const McpSourceConfigSchema = z
  .object({
    transport: z.enum(['http', 'sse', 'stdio']).optional(),
    url: z.url().optional(),
    authType: z.enum(['oauth', 'bearer', 'none']).optional(),
    clientId: z.string().optional(),
    command: z.string().optional(),
    args: z.array(z.string()).optional(),
    env: TextMapSchema.optional(),
    headers: TextMapSchema.optional(),
    headerNames: z.array(z.string()).optional(),
  })
  .refine(({ transport, url, authType, command }) => (transport === 'stdio' ? command : url && authType), {
    error: 'MCP config requires either (url + authType) for HTTP/SSE or (command) for stdio transport',
  })

export const ApiOAuthConfigSchema = z.object({
  authorizationUrl: z.url(),
  tokenUrl: z.url(),
  clientId: z.string().min(1),
  clientSecret: z.string().optional(),
  scopes: z.array(z.string()).optional(),
  audience: z.string().optional(),
  extraParams: TextMapSchema.optional(),
})

/**
 * No rule ties the other keys to authType, so a reader of headerName must expect undefined even
 * when authType is 'header'.
 */
export const ApiSourceConfigSchema = z.object({
  baseUrl: z.url(),
  authType: z.enum(['bearer', 'header', 'query', 'basic', 'oauth', 'none']),
  headerName: z.string().optional(),
  headerNames: z.array(z.string()).optional(),
  queryParam: z.string().optional(),
  authScheme: z.string().optional(),
  defaultHeaders: TextMapSchema.optional(),
  testEndpoint: z
    .object({
      method: z.enum(['GET', 'POST']),
      path: z.string(),
      body: z.record(z.string(), z.unknown()).optional(),
      headers: TextMapSchema.optional(),
    })
    .optional(),
  googleService: z.enum(['gmail', 'calendar', 'drive', 'docs', 'sheets', 'youtube', 'searchconsole']).optional(),
  googleScopes: z.array(z.string()).optional(),
  googleOAuthClientId: z.string().optional(),
  googleOAuthClientSecret: z.string().optional(),
  slackService: z.enum(['messaging', 'channels', 'users', 'files', 'full']).optional(),
  slackUserScopes: z.array(z.string()).optional(),
  microsoftService: z.enum(['outlook', 'microsoft-calendar', 'onedrive', 'teams', 'sharepoint']).optional(),
  microsoftScopes: z.array(z.string()).optional(),
  oauth: ApiOAuthConfigSchema.optional(),
})

export const LocalSourceConfigSchema = z.object({
  path: z.string().min(1),
  format: z.string().optional(),
})

export const SourceBrandSchema = z.object({ color: EntityColorSchema.optional() })

/**
 * With type 'api' the rule reads config.api, so an mcp block alone doesn't satisfy it. The issue
 * then has an empty path, since the rule looks at the whole object.
 */
export const FolderSourceConfigSchema = z
  .object({
    id: z.string().min(1),
    name: z.string().min(1),
    slug: z.string().regex(/^[a-z0-9-]+$/, 'Slug must be lowercase alphanumeric with hyphens'),
    enabled: z.boolean(),
    provider: z.string().min(1),
    type: SourceTypeSchema,
    mcp: McpSourceConfigSchema.optional(),
    api: ApiSourceConfigSchema.optional(),
    local: LocalSourceConfigSchema.optional(),
    brand: SourceBrandSchema.optional(),
    isAuthenticated: z.boolean().optional(),
    lastTestedAt: MillisecondsSchema.optional(),
    createdAt: MillisecondsSchema.optional(),
    updatedAt: MillisecondsSchema.optional(),
  })
  .refine(config => config[config.type], {
    error: 'Config must include type-specific configuration (mcp, api, or local)',
  })

/** Only checks: the parsed value lacks keys of a source that no rule speaks of, so callers store what they were given. */
export function validateSourceConfig(config: unknown): ValidationResult {
  const parsed = FolderSourceConfigSchema.safeParse(config)
  // The label is fixed: issues name config.json wherever the value came from.
  const errors = parsed.success ? [] : schemaErrorToIssues(parsed.error, 'config.json')
  return { valid: parsed.success, errors, warnings: [] }
}
