/*
 * Keeps flow files in one folder and their records in the repository. A download passes from the
 * transfer client into a file named after the app and then into the record; reading goes from the
 * record to the path and on to the deciphered text. Expected problems come back as failed
 * outcomes, while errors of network, disk or database are thrown, except that a batch download
 * turns them into the result of the app concerned. A record can outlive its file, so lookups check
 * the disk as well.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { AppSchemaRecord, AppSchemaSource } from '../../../common/apps/app-schema'
import { errorText } from '../../../common/error-text'
import type { Failure, Outcome } from '../../../common/ipc/contract'
import { isRecord } from '../../../common/is-record'
import { pythonTask } from '../../cloud/payload-cipher'
import { writeFileAtomic } from '../../store/atomic-write'
import { runtimeResourcesRoot } from '../../store/resources'
import { textOrNull } from '../../store/stored-values'
import type { AppSchemaRepository } from './app-schema-repository'
import type { SchemaTransferClient } from './schema-transfer-client'

type Apps = { apps?: AppSchemaSource[] } | undefined

const failure = (error: string): Failure => ({ success: false, error })
const NO_APP_CODE = failure('缺少 appCode')
const NO_APPS = failure('缺少 apps 参数')
const NO_FILE = failure('本地文件不存在')
const INCOMPLETE = failure('缺少必要参数')

/** The local copies of the apps' flows, enciphered as the cloud has them. An app runs only from such a copy. */
export class SchemaService {
  constructor(
    private readonly repository: AppSchemaRepository,
    private readonly transfer: Pick<SchemaTransferClient, 'downloadSchema' | 'uploadSchema'>,
    private readonly folder: string,
  ) {}

  async downloadSchema(app: Partial<AppSchemaSource> | undefined): Promise<Outcome<{ localPath?: string }>> {
    const appCode = textOrNull(app?.appCode)
    const { schemaUrl, manifest } = contentOf(app)
    // The code becomes a file name, so slashes, backslashes and the names "." and ".." are
    // refused: "../A2" would end up outside the folder. An address or a manifest is enough, both
    // are not needed.
    if (!appCode || /[\\/]|^\.\.?$/.test(appCode) || !(schemaUrl || manifest)) return INCOMPLETE
    // The file comes before the record. If the download fails, the error leaves here and the
    // record still describes the older copy. Without an address the path is undefined, and the
    // repository keeps the stored one.
    const localPath = schemaUrl ? await this.fetchFile(appCode, schemaUrl) : undefined
    const appVersion = app?.version ?? ''
    this.repository.saveAppSchema({ appCode, appVersion, schemaUrl, localSchemaPath: localPath, manifest })
    return { success: true, localPath }
  }

  async batchDownloadSchemas(
    batch: Apps,
  ): Promise<Outcome<{ results: { appCode: string; success: boolean; error?: string }[] }>> {
    if (!Array.isArray(batch?.apps)) return NO_APPS
    // The apps are taken one after another, and results keep the order of the batch. A failed app
    // does not stop those after it.
    const results = []
    for (const app of batch.apps) {
      // An app with neither address nor usable manifest gets a more exact text than the download
      // would give.
      const outcome = Object.values(contentOf(app)).some(Boolean)
        ? await this.downloadSchema(app).catch(error => failure(errorText(error)))
        : failure('缺少 schemaUrl 或 manifest')
      results.push({ appCode: app.appCode, ...(outcome.success ? { success: true } : outcome) })
    }
    return { success: true, results }
  }

  getSchemaInfo(appCode?: string): Outcome<{ data: AppSchemaRecord }> & { data?: AppSchemaRecord } {
    if (!appCode) return NO_APP_CODE
    const data = this.repository.getAppSchema(appCode)
    if (!data) return failure('未找到该应用')
    // A lost file still returns the record beside the error, so the caller can show what is known.
    // An app saved with a manifest alone has no file and ends here, too.
    return hasFile(data) ? { success: true, data } : { ...NO_FILE, data }
  }

  getSchemaPath(appCode?: string): Outcome<{ path: string }> {
    if (!appCode) return NO_APP_CODE
    const path = this.repository.getAppSchema(appCode)?.localSchemaPath
    // An app without a stored path gets another text than one whose file has gone from the disk.
    if (!path) return failure('未找到该应用的本地schema')
    return existsSync(path) ? { success: true, path } : NO_FILE
  }

  /** The flow as JSON text. */
  async getSchemaContent(appCode?: string): Promise<Outcome<{ content: string }>> {
    const file = this.getSchemaPath(appCode)
    // A failure to find the file is handed on unchanged.
    return file.success ? { success: true, content: pythonTask.decrypt(await readFile(file.path, 'utf8'), true) } : file
  }

  listSchemas(): Outcome<{ data: AppSchemaRecord[] }> {
    return { success: true, data: this.repository.getAppSchemaList() }
  }

  checkUpdates(batch: Apps): Outcome<{ data: AppSchemaSource[] }> {
    if (!Array.isArray(batch?.apps)) return NO_APPS
    return { success: true, data: batch.apps.filter(app => this.isOutOfDate(app)) }
  }

  needsUpdate(appCode?: string, version?: string): Outcome<{ needsUpdate: boolean }> {
    return appCode && version ? { success: true, needsUpdate: this.isOutOfDate({ appCode, version }) } : INCOMPLETE
  }

  async deleteSchema(appCode?: string): Promise<Outcome> {
    if (!appCode) return NO_APP_CODE
    // The record is the only place that knows the path, so the file goes first. If removing it
    // throws, the record remains and the call can be repeated; a file that is already gone is no
    // error.
    const path = this.repository.getAppSchema(appCode)?.localSchemaPath
    if (path) await rm(path, { force: true })
    this.repository.deleteAppSchema(appCode)
    return { success: true }
  }

  /** Uploads a flow of the editor. Both the flow and the answer are JSON texts. */
  async saveEditorSchema(rawSchema: string): Promise<string> {
    // Text that is no JSON throws before anything is uploaded. A document named "采集" is sent as
    // "采集.t", one without a name as "schema.t". No local copy or record is made here.
    const document: unknown = JSON.parse(rawSchema)
    const fileName = `${(isRecord(document) && document.name) || 'schema'}.t`
    const { downloadUrl } = await this.transfer.uploadSchema(fileName, pythonTask.encrypt(document, true))
    return JSON.stringify({ success: true, downloadUrl })
  }

  /** The document that a new flow begins with. */
  async getEditorSchema(): Promise<unknown> {
    return JSON.parse(await readFile(join(runtimeResourcesRoot(), 'tasks', 'origin_schema.json'), 'utf8'))
  }

  private async fetchFile(appCode: string, schemaUrl: string): Promise<string> {
    const bytes = await this.transfer.downloadSchema(schemaUrl)
    const path = join(this.folder, `${appCode}.t`)
    await mkdir(this.folder, { recursive: true })
    // The bytes are written as they came, still enciphered, and the mode lets only the owner of
    // the file read and write it.
    await writeFileAtomic(path, bytes, { mode: 0o600 })
    return path
  }

  private isOutOfDate(app: AppSchemaSource): boolean {
    const record = this.repository.getAppSchema(app.appCode)
    // An unknown app or another version settles it without a look at the disk.
    if (!record || record.appVersion !== app.version) return true
    // With equal versions, an app without an address counts as current. With one, a lost file or
    // another address makes it out of date: for a stored "采集.t", "采集.t?signature=2" is the same
    // and "edited.t" is not.
    const schemaUrl = textOrNull(app.schemaUrl)
    // An edit that keeps its version shows only in the address, whose query is a signature that keeps changing.
    return schemaUrl !== null && (!hasFile(record) || schemaUrl.split('?')[0] !== record.schemaUrl?.split('?')[0])
  }
}

const hasFile = ({ localSchemaPath }: AppSchemaRecord): boolean => existsSync(localSchemaPath ?? '')

/** A manifest that is no JSON counts as missing. */
function contentOf(app: Partial<AppSchemaSource> | undefined) {
  // Only the manifest is dropped when it cannot be parsed, so an address beside it still counts.
  const schemaUrl = textOrNull(app?.schemaUrl)
  const manifest = textOrNull(app?.manifest)
  try {
    JSON.parse(manifest ?? '')
    return { schemaUrl, manifest }
  } catch {
    return { schemaUrl, manifest: null }
  }
}
