/*
 * Checks which paths a fence yields: a filled items array wins over src, an empty or unusable one
 * falls back to it, and one entry without a path refuses the whole fence.
 */
import { expect, it } from 'vitest'
import { parseFilePreview } from './file-fence'

it.each([
  ['{"src":"/a.pdf","title":"A"}', ['/a.pdf']],
  ['{"src":"/a.pdf","items":[]}', ['/a.pdf']],
  ['{"src":"/a.pdf","items":"none"}', ['/a.pdf']],
  ['{"src":"/a.pdf","items":[{"src":"/b.pdf"},{"src":"/c.pdf"}]}', ['/b.pdf', '/c.pdf']],
  ['{"items":[{"src":"/b.pdf"},{"label":"c"}]}', undefined],
  ['{"src":""}', undefined],
  ['{"src":"/a', undefined],
  ['null', undefined],
])('%s names %j', (code, files) => expect(parseFilePreview(code)?.items.map(({ src }) => src)).toEqual(files))
