/*
 * Checks which trait decides the icon when a file has several of them, and that an unknown file
 * gets the default one.
 */
import { expect, it } from 'vitest'
import { type FileTraits, resolveFileIconName } from './file-icon-name'

// In `v1.2/README` the dot belongs to the folder, so the MIME type decides. The ending of
// `report.final` is no known type, so the kind `spreadsheet` does.
it.each<[FileTraits, string]>([
  [{ fileName: 'C:\\out\\Q3 report.PDF', mimeType: 'text/plain' }, 'file-type-pdf2'],
  [{ fileName: 'data.tar.gz' }, 'file-type-zip'],
  [{ fileName: 'v1.2/README', mimeType: 'text/x-python' }, 'file-type-python'],
  [{ fileName: '/home/.env', mimeType: 'text/plain' }, 'file-type-text'],
  [{ fileName: 'report.final', artifactKind: 'spreadsheet' }, 'file-type-excel'],
  [{ mimeType: 'text/csv' }, 'file-type-excel'],
  [{ mimeType: 'image/SVG+xml' }, 'file-type-svg'],
  [
    { mimeType: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document', artifactKind: 'pdf' },
    'file-type-word',
  ],
  [{ attachmentType: 'office', artifactKind: 'file' }, 'file-type-word'],
  [{ attachmentType: 'other', artifactKind: 'code' }, 'file-type-js'],
  [{ artifactKind: 'file' }, 'default-file'],
  [{}, 'default-file'],
])('%o has the icon %s', (traits, icon) => expect(resolveFileIconName(traits)).toBe(`custom-icons:${icon}`))
