/*
 * Turns a JSON file of default settings into a typed object. The app-wide defaults and the MCP
 * switch must have exactly the right type, while thinking level and permission settings take
 * whatever is there and normalise it. The exported type is inferred from the schema, so the two
 * can't drift apart.
 */
import { join } from 'node:path'
import { z } from 'zod'
import {
  normalizeFilePermissionMode,
  parseCyclablePermissionModes,
  parsePermissionMode,
} from '../../common/config/permission-modes'
import { DEFAULT_THINKING_LEVEL, normalizeThinkingLevel } from '../../common/config/thinking-levels'
import shippedDefaults from '../../resources/config-defaults.json'
import { runtimeResourcesRoot } from '../store/resources'
import { readJsonFileSync } from './json-text'

/**
 * A missing permission mode reaches its parser as the text "undefined"; where the parser answers
 * null or undefined, 'allow-all' takes its place.
 */
const configDefaultsSchema = z.object({
  defaults: z.object({
    notificationsEnabled: z.boolean(),
    colorTheme: z.string(),
    autoCapitalisation: z.boolean(),
    sendMessageKey: z.string(),
    spellCheck: z.boolean(),
    keepAwakeWhileRunning: z.boolean(),
    richToolDescriptions: z.boolean(),
    extendedPromptCache: z.boolean(),
    browserToolEnabled: z.boolean(),
  }),
  workspaceDefaults: z.object({
    thinkingLevel: z
      .unknown()
      .optional()
      .transform(value => normalizeThinkingLevel(value) ?? DEFAULT_THINKING_LEVEL),
    permissionMode: z
      .unknown()
      .optional()
      .transform(value => parsePermissionMode(String(value)) ?? 'allow-all'),
    filePermissionMode: z.unknown().optional().transform(normalizeFilePermissionMode),
    cyclablePermissionModes: z.unknown().optional().transform(parseCyclablePermissionModes),
    localMcpServers: z.object({ enabled: z.boolean() }),
  }),
})

export type ConfigDefaults = z.infer<typeof configDefaultsSchema>

/** The defaults file of this installation; the values that the program was built with when it cannot be used. */
export function loadConfigDefaults(): ConfigDefaults {
  // Reading and checking share one catch, so a single wrong boolean discards the whole file and
  // not just that entry.
  try {
    return configDefaultsSchema.parse(readJsonFileSync(join(runtimeResourcesRoot(), 'config-defaults.json')))
  } catch {
    // These values go through the same normalising. Should they fail as well, the error reaches
    // the caller.
    return configDefaultsSchema.parse(shippedDefaults)
  }
}
