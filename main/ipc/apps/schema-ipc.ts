/*
 * Connects the channels for schemas, the editor's schema document and an app's run parameters to
 * two services. Schema operations share one wrapper for failures, saving the document turns a
 * rejection into JSON text, and run parameters are answered as their service gives them.
 */
import { runParams, schemaDocuments, schemas } from '../../../common/ipc/channels/apps'
import type { AppRunParamsService } from '../../apps/schemas/app-run-params'
import type { SchemaService } from '../../apps/schemas/schema-service'
import { handleFamily, handleOperations } from '../../desktop/handle-family'
import { logFailure, outcomeOf } from '../outcome'

/**
 * Handed to both sets of operations as the reply to an operation that neither names.
 */
const UNKNOWN_OPERATION = { success: false, error: '未知操作类型' }

export function registerSchemaIpc(service: SchemaService): void {
  // Failures are reported under `schemas.get` with one common text, whichever of the operations
  // ran.
  const answer = <T>(work: () => T | Promise<T>) => outcomeOf(schemas.get, work, 'Schema 处理失败')
  handleOperations(
    schemas,
    {
      download: (_context, { data }) => answer(() => service.downloadSchema(data)),
      'batch-download': (_context, { data }) => answer(() => service.batchDownloadSchemas(data)),
      // `data?.` lets a request without data reach the service with an undefined code, instead of
      // throwing here.
      get: (_context, { data }) => answer(() => service.getSchemaInfo(data?.appCode)),
      'get-content': (_context, { data }) => answer(() => service.getSchemaContent(data?.appCode)),
      list: () => answer(() => service.listSchemas()),
      'get-path': (_context, { data }) => answer(() => service.getSchemaPath(data?.appCode)),
      'check-updates': (_context, { data }) => answer(() => service.checkUpdates(data)),
      delete: (_context, { data }) => answer(() => service.deleteSchema(data?.appCode)),
      'needs-update': (_context, { data }) => answer(() => service.needsUpdate(data?.appCode, data?.version)),
    },
    UNKNOWN_OPERATION,
  )
  // A rejected save resolves to JSON text with `success: false` and the error, so its caller has
  // to parse the reply to see the failure.
  handleFamily(schemaDocuments, {
    save: (_context, document) =>
      service
        .saveEditorSchema(document)
        .catch(error => JSON.stringify({ success: false, error: logFailure(schemaDocuments.save, error, '上传失败') })),
    getBlank: () => service.getEditorSchema(),
  })
}

export function registerAppRunParamsIpc(service: AppRunParamsService): void {
  handleOperations(
    runParams,
    {
      get: (_context, { data }) => service.getParams(data),
      set: (_context, { data }) => service.setParams(data),
    },
    UNKNOWN_OPERATION,
  )
}
