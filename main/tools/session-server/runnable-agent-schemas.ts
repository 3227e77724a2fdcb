import { z } from 'zod'

/** Loose on purpose: the store checks an agent strictly when it saves it, and answers with its own codes. */
const RunnableAgentLooseJsonSchema = z.looseObject({
  type: z
    .enum(['string', 'number', 'integer', 'boolean', 'object', 'array'])
    .describe('JSON Schema type. The top-level inputSchema must be "object".'),
  title: z.string().optional(),
  description: z.string().optional(),
  default: z.unknown().optional(),
  enum: z.array(z.unknown()).optional(),
  required: z.array(z.string()).optional(),
  properties: z
    .record(z.string(), z.unknown())
    .optional()
    .describe('Object properties. Every required[] field must exist here.'),
  items: z.unknown().optional(),
  additionalProperties: z.unknown().optional(),
})

export const RunnableAgentManifestSchema = z.looseObject({
  schemaVersion: z.literal(1).describe('Runnable agent manifest schema version; must be 1'),
  slug: z
    .string()
    .regex(/^[a-z0-9][a-z0-9-]{1,62}[a-z0-9]$/)
    .describe('Lowercase kebab-case slug, unique in the current workspace'),
  name: z.string().min(1).describe('Human-readable runnable agent name'),
  description: z.string().min(1).describe('What the runnable agent does and when to use it'),
  runtime: z
    .object({
      type: z.literal('llm').describe('Only llm runtime is supported'),
      entrypoint: z.literal('SKILL.md').describe('Must be exactly SKILL.md'),
    })
    .describe('Must be exactly { "type": "llm", "entrypoint": "SKILL.md" }'),
  inputSchema: RunnableAgentLooseJsonSchema.describe(
    'JSON Schema of the agent\'s inputs. Must have type "object", and every required key must exist in properties.',
  ),
  outputSchema: RunnableAgentLooseJsonSchema.optional().describe('Optional JSON Schema for output'),
  requiredSources: z.array(z.string()).optional().describe('Optional source slugs required by this agent'),
  tags: z.array(z.string()).optional().describe('Optional tag strings'),
})

export const RunnableAgentListSchema = z.object({})

export const RunnableAgentReadSchema = z.object({
  slug: z.string().describe('Runnable agent slug in the current workspace'),
})

export const RunnableAgentCreateSchema = z.object({
  manifest: RunnableAgentManifestSchema.describe(
    'Complete agent.manifest.json content. Do not include workspace paths.',
  ),
  skill: z.string().min(1).describe('Complete SKILL.md content with YAML frontmatter name and description'),
  releaseNote: z.string().optional().describe('Optional release note for version history'),
})

export const RunnableAgentUpdateSchema = z.object({
  slug: z.string().describe('Existing runnable agent slug in the current workspace'),
  manifest: RunnableAgentManifestSchema.describe(
    'Complete replacement agent.manifest.json content. Keep manifest.slug equal to slug.',
  ),
  skill: z.string().min(1).describe('Complete replacement SKILL.md content'),
  releaseNote: z.string().min(1).describe('Concise release note for this update'),
})
