/*
 * Walks the files of a turn in order and turns each into content for the model, an issue with a
 * fallback, or, for kinds that are neither native text nor image, just an audit entry. All files
 * draw on one Room, which the take methods reduce after a success, so earlier files leave less for
 * later ones. Texts go in whole if they fit and otherwise as a preview; images go as they are or
 * as a converted JPEG. After a read the revision is confirmed before the bytes are used, and a
 * failure there rejects the whole resolve.
 */
import { isUtf8 } from 'node:buffer'
import { extname } from 'node:path'
import type {
  CompleteTextInput,
  FileResourceRef,
  ImageInput,
  NativeFileInput,
  NativeFileInputIssue,
  TextPreviewInput,
} from '../../../common/knowledge/file-resources'
import { readJudgedFile } from '../../store/path-containment'
import { readBoundedFileSample } from './file-sample'
import { isOptimizableImageMime, matchesImageSignature, normalizeSupportedImageMime } from './image-types'
import type { FileResourceNativeImageOptimizer } from './native-image-optimizer'
import type { FileResourceAudit, NativeInputResolution } from './native-input'
import type { FileResourceContext, FileResourceOriginSnapshot } from './origin-adapters'
import type { FileResourceProjectionService } from './projection-service'
import { normalizeMimeType } from './text-decoding'
import { FILE_RESOURCE_TEXT_SAMPLE_LIMIT_BYTES, sniffFileResourceText } from './text-sniffing'

const KIB = 1024
const KEPT_PREVIEWS = 200

/** What one turn hands to the model at most. */
export const DEFAULT_NATIVE_INPUT_BUDGET = {
  maxTextBytes: 256 * KIB,
  /** As Base64 these are the 5 MiB that the API takes. */
  maxImageBytes: 3_932_160,
  /** Base64 makes 27 MiB of them. The API takes 32 MiB with the rest of the conversation. */
  maxTotalBytes: 20 * KIB * KIB,
  maxImages: 8,
  maxPreviewBytes: 2 * KIB,
  maxPreviewTotalBytes: 8 * KIB,
  maxPreviewSampleBytes: FILE_RESOURCE_TEXT_SAMPLE_LIMIT_BYTES,
}
const BUDGET = DEFAULT_NATIVE_INPUT_BUDGET

type Refusal = Pick<NativeFileInputIssue, 'code' | 'message'>
const overBudget = (message: string): Refusal => ({ code: 'FILE_NATIVE_INPUT_BUDGET_EXCEEDED', message })
const invalidMedia = (message: string): Refusal => ({ code: 'FILE_NATIVE_INPUT_INVALID_MEDIA', message })
/**
 * resolve compares outcomes with this very object to pick the fallback, so it must be passed on as
 * it is, not copied.
 */
const NO_IMAGES: Refusal = {
  code: 'FILE_NATIVE_INPUT_UNSUPPORTED',
  message: 'The current model connection does not support native image input.',
}

/** What is left of the budget. */
interface Room {
  bytes: number
  previewBytes: number
  images: number
}

interface TurnFile extends FileResourceOriginSnapshot {
  resourceId: string
  /** After every read: a file that changed meanwhile fails the turn rather than give mixed content. */
  confirmUnchanged(): Promise<unknown>
  audit(kind: string, details: Record<string, unknown>): void
}

/** Decides which files of a turn reach the model directly: texts, whole or as a preview, and pictures. */
export class FileResourceNativeInputResolver {
  /** By resource; the one used last comes last. */
  private readonly previewCache = new Map<string, TextPreviewInput>()

  constructor(
    private readonly projection: Pick<FileResourceProjectionService, 'resolveForModelInput'>,
    private readonly optimizer: FileResourceNativeImageOptimizer,
    private readonly audit: FileResourceAudit,
  ) {}

  async resolve(
    resources: readonly FileResourceRef[],
    context: FileResourceContext,
    { allowImages }: { allowImages: boolean },
  ): Promise<NativeInputResolution> {
    const room = { bytes: BUDGET.maxTotalBytes, previewBytes: BUDGET.maxPreviewTotalBytes, images: BUDGET.maxImages }
    const inputs: NativeFileInput[] = []
    const issues: NativeFileInputIssue[] = []
    for (const resource of resources) {
      const { id: resourceId, revision, mediaKind, inputPath } = resource
      const audit: TurnFile['audit'] = (kind, details) =>
        this.audit(`file_resource.native_input.${kind}`, { resourceId, revision, mediaKind, ...details })
      const isText = supportsNativeText(resource)
      if (!isText && mediaKind !== 'image') {
        audit('resource_ref', { answerSource: 'resource_ref' })
        continue
      }
      // The revision from the reference is asked for each time. The first call also supplies the
      // snapshot; later ones only serve as a check.
      const confirmUnchanged = () => this.projection.resolveForModelInput(resourceId, context, revision)
      const file = { ...(await confirmUnchanged()).snapshot, resourceId, confirmUnchanged, audit }
      const outcome = await (isText ? this.takeText(file, room) : allowImages ? this.takeImage(file, room) : NO_IMAGES)
      // Another model is suggested only where images aren't accepted and the file has no
      // inputPath; every other refusal points to the shell.
      const fallback = outcome === NO_IMAGES && !inputPath ? 'switch_model' : 'shell'
      if ('code' in outcome) issues.push({ resourceId, revision, ...outcome, fallback })
      else inputs.push(outcome)
    }
    return { inputs, issues }
  }

  /**
   * The limit itself still fits: 262,144 bytes go in whole, 262,145 become a preview, and so does
   * a smaller text once the turn has fewer bytes left than it needs.
   */
  private takeText(file: TurnFile, room: Room): Promise<NativeFileInput | Refusal> {
    const fits = file.sizeBytes <= Math.min(BUDGET.maxTextBytes, room.bytes)
    return fits ? takeCompleteText(file, room) : this.takePreview(file, room)
  }

  private async takePreview(file: TurnFile, room: Room): Promise<TextPreviewInput | Refusal> {
    // At 2 KiB each, four full previews use up the 8 KiB of the turn, and a fifth is refused. With
    // 1 KiB left, the next preview gets at most 1 KiB.
    const maxBytes = Math.min(BUDGET.maxPreviewBytes, room.previewBytes)
    if (maxBytes <= 0) return overBudget('The turn text-preview budget is exhausted.')
    const cached = this.previewCache.get(file.resourceId)
    // A kept preview counts only for the same revision, and only if it fits what is left now. One
    // of 2,000 bytes is built anew when 1,000 remain.
    const cacheHit = cached?.revision === file.revision && cached.injectedBytes <= maxBytes
    const input = cacheHit ? cached : await buildPreview(file, maxBytes)
    if ('code' in input) return input
    this.remember(input)
    const { encoding, sampledBytes, injectedBytes, truncated, representation } = input
    room.previewBytes -= injectedBytes
    room.bytes -= injectedBytes
    const details = { encoding, sampledBytes, injectedBytes, cacheHit, truncated, representation }
    file.audit('text_preview', { answerSource: 'text_preview', ...details })
    return input
  }

  /**
   * A Map keeps the order of insertion, and setting an existing key doesn't move it, hence the
   * delete first. Cache hits come through here too, so the first key is the one unused for
   * longest; it goes when the 201st arrives.
   */
  private remember(preview: TextPreviewInput): void {
    this.previewCache.delete(preview.resourceId)
    this.previewCache.set(preview.resourceId, preview)
    const [oldest] = this.previewCache.keys()
    if (oldest && this.previewCache.size > KEPT_PREVIEWS) this.previewCache.delete(oldest)
  }

  private async takeImage(file: TurnFile, room: Room): Promise<ImageInput | Refusal> {
    if (room.images === 0) return overBudget('The turn native-image count budget is exhausted.')
    const image = await this.encodeImage(file, Math.min(BUDGET.maxImageBytes, room.bytes))
    if ('code' in image) return image
    const byteLength = image.bytes.length
    room.images--
    room.bytes -= byteLength
    file.audit('image', { answerSource: 'complete_native', byteLength, representation: image.representation })
    // The image comes after the identity so that its mimeType wins: a converted HEIC file is named
    // image/jpeg.
    return { kind: 'image', ...identityOf(file), ...image, byteLength }
  }

  /**
   * Two ways, in this order: the original bytes, if type and size are accepted, else a JPEG made
   * from the file. A signature that contradicts the type is refused at once, while an original
   * with too long a side goes on to the conversion.
   */
  private async encodeImage(
    file: TurnFile,
    maxBytes: number,
  ): Promise<Pick<ImageInput, 'bytes' | 'mimeType' | 'representation'> | Refusal> {
    const { absolutePath } = file
    const mimeType = normalizeSupportedImageMime(file.mimeType)
    if (mimeType && file.sizeBytes <= maxBytes) {
      const bytes = await readJudgedFile(absolutePath)
      await file.confirmUnchanged()
      if (!matchesImageSignature(bytes, mimeType)) {
        return invalidMedia('Image MIME type does not match the file signature.')
      }
      if (await this.optimizer.hasAcceptedSize(bytes)) return { bytes, mimeType, representation: 'original' }
    }
    // Earlier files, previews included, can leave zero or fewer bytes, and then no conversion
    // could fit.
    const canOptimize = maxBytes > 0 && isOptimizableImageMime(file.mimeType)
    const bytes = canOptimize ? await this.optimizer.optimize({ absolutePath, maxBytes }) : undefined
    await file.confirmUnchanged()
    if (bytes && matchesImageSignature(bytes, 'image/jpeg')) {
      return { bytes, mimeType: 'image/jpeg', representation: 'provider_optimized' }
    }
    // For a type that the model takes, the failure is put down to the budget; for any other, to
    // the media.
    const refusal = mimeType ? overBudget : invalidMedia
    return refusal('Image Resource could not be converted into a safe provider-native representation.')
  }
}

/**
 * A spreadsheet counts as text only if it is delimited: by its type or, for text/plain, by a name
 * ending in .csv or .tsv, in capitals or not. A workbook with an Excel type stays out.
 */
function supportsNativeText({ mediaKind, mimeType, displayName }: FileResourceRef): boolean {
  if (mediaKind !== 'spreadsheet') return mediaKind === 'text'
  const type = normalizeMimeType(mimeType)
  if (type === 'text/plain') return ['.csv', '.tsv'].includes(extname(displayName).toLowerCase())
  return type === 'text/csv' || type === 'text/tab-separated-values'
}

const identityOf = ({ resourceId, revision, displayName, mimeType }: TurnFile) => ({
  resourceId,
  revision,
  displayName,
  mimeType,
})

async function takeCompleteText(file: TurnFile, room: Room): Promise<CompleteTextInput | Refusal> {
  // Asks for one byte more than recorded, so that growth shows up: with 100 bytes recorded, 101
  // read means that the file is longer now, and 99 that it shrank.
  const bytes = await readBoundedFileSample(file.absolutePath, file.sizeBytes + 1)
  await file.confirmUnchanged()
  if (bytes.length !== file.sizeBytes) {
    return overBudget('Text Resource changed size or exceeds the complete native-input budget.')
  }
  const text = decodeUtf8Text(bytes)
  if (text === undefined) return invalidMedia('The Resource is not valid UTF-8 text.')
  room.bytes -= bytes.length
  const details = { byteLength: bytes.length, encoding: 'utf-8', representation: 'complete' } as const
  file.audit('text', { answerSource: 'complete_native', ...details })
  return { kind: 'text', ...identityOf(file), ...details, complete: true, truncated: false, text }
}

/**
 * Zero bytes are valid UTF-8 but a sign of binary data, so they are tested apart. A byte order
 * mark at the start, even a doubled one, is dropped from the text.
 */
const decodeUtf8Text = (bytes: Buffer): string | undefined =>
  isUtf8(bytes) && !bytes.includes(0) ? bytes.toString().replace(/^\ufeff{1,2}/, '') : undefined

async function buildPreview(file: TurnFile, maxInjectedBytes: number): Promise<TextPreviewInput | Refusal> {
  const { sizeBytes: sourceSizeBytes, mimeType, displayName } = file
  const bytes = await readBoundedFileSample(file.absolutePath, Math.min(BUDGET.maxPreviewSampleBytes, sourceSizeBytes))
  await file.confirmUnchanged()
  const sniffed = sniffFileResourceText({ bytes, sourceSizeBytes, mimeType, displayName, maxInjectedBytes })
  if (!sniffed.ok) {
    const refusal = sniffed.reason === 'injected_budget_exceeded' ? overBudget : invalidMedia
    return refusal(`A safe bounded text preview could not be produced (${sniffed.reason}).`)
  }
  const { encoding, sampledBytes, injectedBytes, preview } = sniffed
  const sample = { encoding, sourceSizeBytes, sampledBytes, injectedBytes, preview }
  // Marked incomplete in every case, even if the sample held the whole file, as can happen to a
  // small text when the turn's bytes have run low.
  return { kind: 'text', ...identityOf(file), ...sample, representation: 'preview', complete: false, truncated: true }
}
