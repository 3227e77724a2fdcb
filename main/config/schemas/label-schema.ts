import { z } from 'zod'
import { EntityColorSchema } from '../entity-color'

/** The deepest level of a label tree; the labels at its top are level 1. */
export const MAX_LABEL_DEPTH = 5

/** Hyphens only inside. */
export const LABEL_ID_PATTERN = /^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/

export const AutoLabelRuleSchema = z.object({
  pattern: z.string().min(1, 'Auto-label rule pattern is required'),
  flags: z.string().optional(),
  valueTemplate: z.string().optional(),
  description: z.string().optional(),
})

/** One label without its children. */
export const BaseLabelConfigSchema = z.object({
  id: z
    .string()
    .regex(
      LABEL_ID_PATTERN,
      'Label ID must be a simple slug (lowercase alphanumeric + hyphens, e.g., "bug", "frontend")',
    ),
  name: z.string().min(1, 'Label name is required'),
  color: EntityColorSchema.optional(),
  icon: z.string().optional(),
  /** Absent for a label that carries no value. */
  valueType: z.enum(['string', 'number', 'date']).optional(),
  autoRules: z.array(AutoLabelRuleSchema).optional(),
})

/** One label with everything below it. */
export const LabelConfigSchema = BaseLabelConfigSchema.extend({
  get children(): z.ZodOptional<z.ZodArray<typeof LabelConfigSchema>> {
    return z.array(LabelConfigSchema).optional()
  },
})

export const WorkspaceLabelConfigSchema = z.object({
  version: z.int().min(1),
  labels: z.array(LabelConfigSchema),
})

export type LabelDefinition = z.infer<typeof LabelConfigSchema>
export type AutoLabelRule = z.infer<typeof AutoLabelRuleSchema>
