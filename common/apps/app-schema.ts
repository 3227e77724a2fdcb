/** The flow of an app as it is kept on this machine. Times are ISO-8601 texts. */
export interface AppSchemaRecord {
  appCode: string
  userId: string
  appVersion: string
  schemaUrl: string | null
  /** Null when only the manifest is here. */
  localSchemaPath: string | null
  /** JSON text */
  manifest: string | null
  createTime: string
  updateTime: string
}

/** An app as the cloud lists it, so that its flow can be fetched. */
export interface AppSchemaSource {
  appCode: string
  version: string
  schemaUrl?: string
  /** JSON text */
  manifest?: string
}
