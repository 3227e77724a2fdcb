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
