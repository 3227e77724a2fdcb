/** The data was last used by a newer version of the program, of which this one knows only a part. */
export class NewerSchemaError extends Error {
  override readonly name = 'NewerSchemaError'

  constructor(version: number, latest: number) {
    super(`SQLite schema version ${version} is newer than supported ${latest}`)
  }
}
