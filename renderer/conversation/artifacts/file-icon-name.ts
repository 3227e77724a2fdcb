import { fileKindOf } from '../../../common/file-kinds'
import { CUSTOM_ICONS_PREFIX } from '../../shell/icons'

/** What is known of a file; the name's ending says most. */
export interface FileTraits {
  fileName?: string
  mimeType?: string
  /** The type that a message's attachment was stored with. */
  attachmentType?: string
  artifactKind?: string
}

/** The first that matches holds: a CSV file is a table before it is a text. */
const MIME_TYPES: readonly (readonly [RegExp, string])[] = [
  [/^application\/pdf$/, 'pdf2'],
  [/^text\/markdown$/, 'markdown'],
  [/^application\/json$/, 'json'],
  [/^text\/html$/, 'html'],
  [/^text\/css$/, 'css'],
  [/javascript/, 'js'],
  [/typescript/, 'typescript'],
  [/python/, 'python'],
  [/^image\/svg/, 'svg'],
  [/^image\//, 'image'],
  [/^video\//, 'video'],
  [/spreadsheet|excel|^text\/csv$/, 'excel'],
  [/wordprocessing|^application\/msword$/, 'word'],
  [/presentation|powerpoint/, 'powerpoint'],
  [/zip|compressed|tar/, 'zip'],
  [/^(?:application|text)\/xml$/, 'xml'],
  [/yaml/, 'yaml'],
  [/^text\//, 'text'],
]

const iconByAttachmentType = new Map([
  ['image', 'image'],
  ['video', 'video'],
  ['pdf', 'pdf2'],
  ['office', 'word'],
  ['text', 'text'],
])

const iconByKind = new Map([
  ...['markdown', 'html', 'python', 'json', 'image', 'video', 'text'].map(kind => [kind, kind] as const),
  ['code', 'js'],
  ['pdf', 'pdf2'],
  ['spreadsheet', 'excel'],
])

const iconByMime = (mimeType: string) => MIME_TYPES.find(([type]) => type.test(mimeType.toLowerCase()))?.[1]

/** The picture for a file, as `Icon` takes it. */
export function resolveFileIconName({
  fileName = '',
  mimeType = '',
  attachmentType = '',
  artifactKind = '',
}: FileTraits): string {
  const type =
    fileKindOf(fileName)?.icon ??
    iconByMime(mimeType) ??
    iconByAttachmentType.get(attachmentType.toLowerCase()) ??
    iconByKind.get(artifactKind.toLowerCase())
  return `${CUSTOM_ICONS_PREFIX}:${type ? `file-type-${type}` : 'default-file'}`
}
