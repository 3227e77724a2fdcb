import { isRecord } from '../../../common/is-record'
import { extractBase64Binary, mayBeBase64Binary } from './base64-binary'
import { type SavedAsset, saveExtractedAsset, saveJsonArtifact } from './saved-results'

export interface ExtractedJsonAssets {
  originalJsonPath: string
  /** The same document, with a reference to a file in the place of each piece of media. */
  linkedJsonPath: string
  assets: SavedAsset[]
}

/** A value of the document, reached through its object or list. */
interface Place {
  holder: Record<string, unknown>
  key: string
  path: string
}

/** Saves the files that a JSON document carries as base64. Nothing when it carries none. */
export function extractAssetsFromStructuredJson(
  text: string,
  sessionPath: string,
  toolName: string,
): ExtractedJsonAssets | undefined {
  const document = parseDocument(text)
  if (!document) return undefined
  const assets: SavedAsset[] = []
  for (const { holder, key, path } of textPlaces(document)) {
    const found = extractBase64Binary(String(holder[key]))
    const mimeType = found?.mimeType ?? inferMimeFromContext(holder)
    const asset = found && saveExtractedAsset(sessionPath, toolName, { ...found, mimeType, jsonPath: path })
    if (!asset) continue
    holder[key] = { assetRef: asset }
    assets.push(asset)
  }
  if (assets.length === 0) return undefined

  const originalJsonPath = saveJsonArtifact(sessionPath, toolName, 'original', text)
  const linkedJsonPath = originalJsonPath && saveJsonArtifact(sessionPath, toolName, 'linked', document)
  return linkedJsonPath ? { originalJsonPath, linkedJsonPath, assets } : undefined
}

export function formatStructuredMediaExtractionMessage(result: ExtractedJsonAssets): string {
  const { originalJsonPath, linkedJsonPath, assets } = result
  return [
    '[Structured media assets extracted and saved]',
    '',
    `Original JSON: ${originalJsonPath}`,
    `Linked JSON: ${linkedJsonPath}`,
    `Assets extracted: ${assets.length}`,
    '',
    ...assets.map(({ path, sizeHuman, mimeType, ext, jsonPath }, index) => {
      const type = mimeType ?? ext.slice(1).toUpperCase()
      return `${index + 1}. ${path} (${sizeHuman}, ${type}, from ${jsonPath})`
    }),
    '',
    'Use the linked JSON for analysis and click asset file paths to preview/open the extracted media.',
  ].join('\n')
}

function parseDocument(text: string): object | undefined {
  const trimmed = text.trim()
  if (!/^[{[]/.test(trimmed)) return undefined
  try {
    return JSON.parse(trimmed)
  } catch {
    return undefined
  }
}

/** The longer texts of the document in their order. Without recursion, since a tool may nest as deeply as it likes. */
function* textPlaces(document: object): Generator<Place> {
  const open = placesIn(document, '$').reverse()
  for (let place = open.pop(); place; place = open.pop()) {
    const value = place.holder[place.key]
    if (typeof value === 'string') yield place
    else if (typeof value === 'object' && value !== null) {
      for (const inner of placesIn(value, place.path).reverse()) open.push(inner)
    }
  }
}

function placesIn(value: object, path: string): Place[] {
  // A list is read and written by its indexes, like an object by its keys.
  const holder = value as Record<string, unknown>
  const places: Place[] = []
  for (const key of Object.keys(holder)) {
    const inner = holder[key]
    const isWorthALook = typeof inner === 'string' ? mayBeBase64Binary(inner) : typeof inner === 'object'
    if (isWorthALook) places.push({ holder, key, path: Array.isArray(value) ? `${path}[${key}]` : `${path}.${key}` })
  }
  return places
}

function inferMimeFromContext(container: unknown): string | undefined {
  if (!isRecord(container)) return undefined
  return ['mimeType', 'media_type', 'mime', 'contentType', 'content_type']
    .map(key => container[key])
    .map(value => (typeof value === 'string' ? value.trim() : ''))
    .find(Boolean)
}
