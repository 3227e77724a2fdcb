/*
 * Checks that only a bare and complete JSON description of pictures is put into an `image-preview`
 * fence.
 */
import { describe, expect, it } from 'vitest'
import { normalizeImagePreviewMarkdown } from './image-answer'

describe('an answer that is the description of a picture', () => {
  const fence = (json: string) => `\`\`\`image-preview\n${json}\n\`\`\``
  // Rows without a third value expect the text back unchanged, through the default `expected =
  // text`.
  it.each([
    ['becomes the picture', '\n{"src":"/a.png"}\n', fence('{\n  "src": "/a.png"\n}')],
    ['may hold several', '{"items":[{"src":""}]}', fence('{\n  "items": [\n    {\n      "src": ""\n    }\n  ]\n}')],
    ['needs an address', '{"src":" "}'],
    ['has no words around it', '图片：{"src":"/a.png"}'],
    ['is whole', '{"src":"/a.png"'],
    ['is not fenced twice', fence('{"src":"/a.png"}')],
  ])('%s', (_, text, expected = text) => expect(normalizeImagePreviewMarkdown(text)).toBe(expected))
})
