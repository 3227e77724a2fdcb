/*
 * Checks the two JSON records of a Python environment, the manifest and the health report, when
 * they are read back from disk. The types are derived from the schemas, so a changed field changes
 * both the check and the type.
 */
import { z } from 'zod'

// What stands beside a Python environment. Files with the older kinds are still read.

const statusSchema = z.enum(['ready', 'base-fallback', 'unavailable'])

/**
 * The times are plain strings of any form. A version other than 1 fails the check.
 */
const manifestSchema = z.object({
  kind: z.enum(['runtime.python-env', 'digital-human.python-env']),
  id: z.string(),
  version: z.literal(1),
  ref: z.string(),
  venvPath: z.string(),
  /** The interpreter to use. When the status is "unavailable" it does not exist. */
  pythonPath: z.string(),
  basePythonPath: z.string().optional(),
  status: statusSchema,
  createdAt: z.string(),
  updatedAt: z.string(),
})

const healthSchema = z.object({
  kind: z.enum(['runtime.python-env.health', 'digital-human.python-env.health']),
  id: z.string(),
  status: statusSchema,
  checkedAt: z.string(),
  venvReady: z.boolean(),
  basePythonReady: z.boolean(),
  createAttempted: z.boolean(),
  created: z.boolean(),
  dependenciesReady: z.boolean(),
  installAttempted: z.boolean(),
  requiredModules: z.array(z.string()),
  requirementsFingerprint: z.string().optional(),
  error: z.string().optional(),
})

export type RuntimePythonEnvStatus = z.infer<typeof statusSchema>
export type RuntimePythonEnvironmentManifest = z.infer<typeof manifestSchema>
export type RuntimePythonEnvironmentHealth = z.infer<typeof healthSchema>

/**
 * Only answers yes or no: unknown extra fields do not fail the check, and they stay on the value,
 * because the parsed copy is dropped.
 */
export const isRuntimePythonEnvironmentManifest = (value: unknown): value is RuntimePythonEnvironmentManifest =>
  manifestSchema.safeParse(value).success
export const isRuntimePythonEnvironmentHealth = (value: unknown): value is RuntimePythonEnvironmentHealth =>
  healthSchema.safeParse(value).success
