/*
 * Checks the request, reads a bounded sample of the resource and has queryNativeText make a text
 * head or a schema sample of it. The resource is resolved before and after the read, the second
 * time with the revision of the first snapshot, so that the answer and its revision belong
 * together. The failures raised here are FileResourceErrors that carry the resource id.
 */
import { FileResourceError, type FileResourceErrorCode } from './file-resource'
import { readBoundedFileSample } from './file-sample'
import type { FileResourceAudit, NativeTextQueryRequest, NativeTextQueryResult } from './native-input'
import type { FileResourceContext } from './origin-adapters'
import type { FileResourceProjectionService } from './projection-service'
import { FILE_RESOURCE_TEXT_SAMPLE_LIMIT_BYTES, queryNativeText, type TextQueryFailure } from './text-sniffing'

/** Answers one bounded question about the head of a text, without a copy and without a program. */
export class FileResourceNativeQueryService {
  constructor(
    private readonly projection: Pick<FileResourceProjectionService, 'resolveForModelInput'>,
    private readonly audit: FileResourceAudit,
  ) {}

  async query(request: NativeTextQueryRequest, context: FileResourceContext): Promise<NativeTextQueryResult> {
    const { resourceId, expectedRevision, query, maxResultBytes } = request
    const failure = (code: FileResourceErrorCode, message: string) => new FileResourceError(code, message, resourceId)
    // The types promise known queries already, but the values are tested at run time too. A blank
    // id, a blank revision or an unknown query is refused before anything is resolved.
    if (!resourceId.trim() || !expectedRevision.trim() || !['schema_sample', 'text_head'].includes(query)) {
      throw failure('FILE_OPERATION_UNSUPPORTED', 'Native text query arguments are invalid')
    }
    if (!Number.isSafeInteger(maxResultBytes) || maxResultBytes < 1) {
      throw failure('FILE_OPERATION_BUDGET_EXCEEDED', 'Native text query result budget is invalid')
    }
    const { snapshot } = await this.projection.resolveForModelInput(resourceId, context, expectedRevision)
    const { absolutePath, sizeBytes: sourceSizeBytes, mimeType, displayName, revision } = snapshot
    const limit = Math.min(FILE_RESOURCE_TEXT_SAMPLE_LIMIT_BYTES, sourceSizeBytes)
    const bytes = await readBoundedFileSample(absolutePath, limit).catch(() => {
      // The system's own message would name the path.
      throw failure('FILE_RESOURCE_BIND_FAILED', 'File Resource sample could not be read')
    })
    // The file may have changed while it was read.
    await this.projection.resolveForModelInput(resourceId, context, revision)
    const answer = queryNativeText({ bytes, sourceSizeBytes, mimeType, displayName, query, maxResultBytes })
    if (!answer.ok) throw failure(...nativeQueryError(answer.reason))
    const { data, encoding, truncated } = answer
    // Reached only by a successful query; the event holds sizes and the encoding, not the text
    // itself.
    this.audit('file_resource.native_query.completed', {
      resourceId,
      revision,
      encoding,
      sampledBytes: bytes.length,
      resultBytes: Buffer.byteLength(JSON.stringify(data)),
      cacheHit: false,
    })
    return { kind: 'inline', data, revision, truncated }
  }
}

/**
 * Gives the error's code and message in the order that failure takes them. A reason without a case
 * of its own is reported as invalid media, with its name in the message.
 */
function nativeQueryError(reason: TextQueryFailure): [FileResourceErrorCode, string] {
  switch (reason) {
    case 'result_budget_exceeded':
      return ['FILE_OPERATION_BUDGET_EXCEEDED', 'Native text query result exceeds its budget']
    case 'schema_sample_unavailable':
    case 'text_head_unavailable':
    case 'invalid_input':
      return ['FILE_OPERATION_UNSUPPORTED', 'The requested native text query is unavailable for this File Resource']
    default:
      return ['FILE_NATIVE_INPUT_INVALID_MEDIA', `File Resource text could not be queried safely (${reason})`]
  }
}
