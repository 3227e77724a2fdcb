import type { ManifestParameter } from '../apps/workspace-apps'
import type { BindingMode } from './workflow-run'

/** Stands in the manifest of the app that receives: where one of its inputs can come from. */
export interface ParamMapping {
  /** A path into the other app's result, such as "outputs.items[].url". */
  from: string
  downstream_param: string
  mode?: BindingMode
  /** Code or name. Without it, any app. */
  from_app?: string
}

/** What an app tells agents of itself, as its author writes it. */
export interface AppManifestV2 {
  manifestVersion: '2'
  appCode?: string
  appName: string
  summary: string
  whenToUse: string[]
  whenNotToUse: string[]
  triggerHints: {
    examples: string[]
    aliases?: string[]
    keywords?: string[]
    intents?: string[]
    domains?: string[]
    /** Regular expressions. */
    urlPatterns?: string[]
  }
  inputContract: { required: ManifestParameter[]; optional: ManifestParameter[]; example?: unknown }
  /** For an app that takes a whole list in one run. */
  batch?: { supported: boolean; itemsParam?: string; maxItems?: number; itemSchema?: object }
  orchestration: { param_mapping: ParamMapping[] }
  resultContract: { outputs: { name: string; type: string }[] }
}

export interface ManifestValidation {
  /** Warnings don't count. */
  valid: boolean
  errors: string[]
  warnings: string[]
}

/** What a check found in an app's manifest. */
export interface ManifestV2CheckResult {
  /** What was checked. */
  file: string
  appCode: string | null
  appName: string | null
  valid: boolean
  runtimeCallable: boolean
  capability: 'app_tool_batch' | 'app_tool' | 'invalid'
  errors: string[]
  warnings: string[]
  inputs: { required: string[]; optional: string[] }
  outputs: string[]
  batch: { supported: boolean; itemsParam: string | null; maxItems: number | null }
  /** Where inputs can take their values from other apps. */
  mappings: { fromApp: string | null; from: string | null; downstreamParam: string | null; mode: string | null }[]
}
