/*
 * Holds one row for each app with the version, address, local path and manifest of its flow.
 * Saving checks the input, writes the app and its schema in one transaction and reads the row back
 * as the answer. Times are milliseconds in the table and become ISO texts only when a row leaves
 * as a record.
 */
import type { AppSchemaRecord } from '../../../common/apps/app-schema'
import { errorText } from '../../../common/error-text'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { textOrNull } from '../../store/stored-values'

type Row = Omit<AppSchemaRecord, 'userId' | 'createTime' | 'updateTime'> & { createdAt: number; updatedAt: number }

/**
 * The aliases must match the fields of Row, since rows are used as they come, without a check.
 */
const SELECT = `SELECT app_id AS appCode, version AS appVersion, schema_url AS schemaUrl,
                       local_schema_path AS localSchemaPath, manifest_json AS manifest,
                       created_at AS createdAt, updated_at AS updatedAt
                FROM app_schemas`

/** Which version of each app's flow lies on this machine, and where. */
export class AppSchemaRepository {
  constructor(private readonly database: DatabaseRuntime) {}

  /** What is left out keeps its stored value. */
  saveAppSchema(schema: Pick<Row, 'appCode' | 'appVersion'> & Partial<Row>): AppSchemaRecord {
    // All checks run before the transaction, so bad input writes nothing. Null stands for a value
    // that was left out.
    const values = {
      appCode: required('appCode', schema.appCode),
      version: required('appVersion', schema.appVersion),
      url: schema.schemaUrl ?? null,
      path: schema.localSchemaPath ?? null,
      manifest: checkedManifest(schema.manifest),
      now: Date.now(),
    }
    this.database.transaction(connection => {
      // A new app takes its code as its name until a better one is known. One that exists keeps
      // its name and source and gets only the version and the time.
      connection
        .prepare(
          `INSERT INTO apps (id, name, version, source, created_at, updated_at)
           VALUES (@appCode, @appCode, @version, 'local', @now, @now)
           ON CONFLICT (id) DO UPDATE SET version = @version, updated_at = @now`,
        )
        .run(values)
      // The version is always replaced, the rest only by values that are not null. After a save
      // with an address and a path, a save with just version "1" and manifest "{}" sets the
      // manifest and keeps the other two. It follows that this method cannot clear a field.
      connection
        .prepare(
          `INSERT INTO app_schemas (app_id, version, schema_url, local_schema_path, manifest_json, created_at, updated_at)
           VALUES (@appCode, @version, @url, @path, @manifest, @now, @now)
           ON CONFLICT (app_id) DO UPDATE SET
             version = @version, updated_at = @now, schema_url = coalesce(@url, schema_url),
             local_schema_path = coalesce(@path, local_schema_path), manifest_json = coalesce(@manifest, manifest_json)`,
        )
        .run(values)
    })
    const record = this.getAppSchema(values.appCode)
    if (!record) throw new Error(`Failed to persist APP schema: ${values.appCode}`)
    return record
  }

  getAppSchema(appCode: string): AppSchemaRecord | undefined {
    const row = this.database.read(connection =>
      connection.prepare<[string], Row>(`${SELECT} WHERE app_id = ?`).get(appCode.trim()),
    )
    return row && toRecord(row)
  }

  getAppSchemaList(): AppSchemaRecord[] {
    // The code decides between equal times, so the order stays the same from call to call.
    return this.database
      .read(connection => connection.prepare<[], Row>(`${SELECT} ORDER BY updated_at DESC, app_id`).all())
      .map(toRecord)
  }

  deleteAppSchema(appCode: string): void {
    // The row in apps stays, and so does the file on disk, which is the caller's to remove. An
    // unknown code is no error.
    this.database.transaction(connection =>
      connection.prepare('DELETE FROM app_schemas WHERE app_id = ?').run(appCode.trim()),
    )
  }
}

const toRecord = ({ createdAt, updatedAt, ...row }: Row): AppSchemaRecord => ({
  ...row,
  userId: 'local',
  createTime: new Date(createdAt).toISOString(),
  updateTime: new Date(updatedAt).toISOString(),
})

function required(field: string, value: string): string {
  const text = textOrNull(value)
  if (!text) throw new Error(`${field} must be a non-empty string`)
  return text
}

/**
 * Parsing serves only as a check: the text is stored as given. A missing manifest gives null,
 * which keeps the stored one.
 */
function checkedManifest(manifest: string | null | undefined): string | null {
  const text = textOrNull(manifest)
  try {
    if (text) JSON.parse(text)
    return text
  } catch (error) {
    throw new Error(`manifest must be valid JSON: ${errorText(error)}`)
  }
}
