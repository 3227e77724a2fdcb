/*
 * Checks which paths are collected from the shapes a tool's result can take, including their
 * order, duplicates, blanks and the depth limit.
 */
import { expect, it } from 'vitest'
import { collectImageGenerationResult } from './image-result'

const fence = (value: unknown) => `Here:\n\`\`\`image-preview\n${JSON.stringify(value)}\n\`\`\``
/**
 * A level costs two steps, a record and its list: `nested(2)` has its image at depth 4,
 * `nested(3)` at depth 6, beyond the limit of 5.
 */
const nested = (levels: number): unknown => (levels === 0 ? { src: '/deep' } : { content: [nested(levels - 1)] })

it.each([
  [JSON.stringify({ images: [{ path: ' /a.png ' }, { path: ' ' }] }), ['/a.png']],
  [`Result: ${JSON.stringify({ src: '/a.png' })} done`, ['/a.png']],
  [fence({ items: [{ src: 'a' }, { src: 'b' }, {}] }), ['a', 'b']],
  [{ content: [{ type: 'text', text: fence({ src: 'a' }) }], previewMarkdown: fence({ src: 'b' }) }, ['b', 'a']],
  [[{ src: 'a' }, { src: 'a' }, null, 7], ['a']],
  [nested(2), ['/deep']],
  [nested(3), []],
  [{ message: 'Done', presented: true, files: [{ artifactId: 'x', displayName: 'x.png' }] }, []],
])('finds the images in %j', (value, imagePaths) => {
  const target = { imagePaths: [] }
  collectImageGenerationResult(value, target)
  expect(target.imagePaths).toEqual(imagePaths)
})
