/*
 * Checks that a streamed answer becomes the same content blocks wherever the stream is cut. read()
 * replays a text as stream events through a StreamNormalizer, whose output goes straight into a
 * ResponseAssembly, and the assembled content is compared with the expected blocks. A case is thus
 * a pair of raw text and blocks, run at several piece sizes.
 */
import { expect, it } from 'vitest'
import { ResponseAssembly } from './response-assembly'
import { StreamNormalizer } from './stream-normalizer'

/** What becomes of a text that comes in pieces of this size. */
function read(text: string, size: number) {
  const assembly = new ResponseAssembly()
  const normalizer = new StreamNormalizer(event => assembly.take(event))
  normalizer.take({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } })
  for (let start = 0; start < text.length; start += size) {
    const delta = { type: 'text_delta', text: text.slice(start, start + size) }
    normalizer.take({ type: 'content_block_delta', index: 0, delta })
  }
  normalizer.take({ type: 'message_stop' })
  return assembly.response().content
}

/**
 * The harmless <b> tag and the line break check that other markup within the reasoning stays as it
 * is.
 */
const REASONING = 'The user greets me.\nI <b>greet</b> back.'
const thinking = (text: string) => ({ type: 'thinking', thinking: text, signature: '' })
const text = (text: string) => ({ type: 'text', text })

it.each<[string, string, object[]]>([
  ['reasoning', `<think>${REASONING}</think>\n\nHello!`, [thinking(REASONING), text('Hello!')]],
  ['reasoning without its first tag', `${REASONING}\n</think>\n\nHello!`, [thinking(REASONING), text('Hello!')]],
  ['empty reasoning', '<think></think>\n\nHello!', [text('Hello!')]],
  ['nothing but reasoning', '\n<think>Hm', [thinking('Hm')]],
  ['nothing but blanks', '\n\n ', []],
  ['a comparison', ' <thin ice', [text(' <thin ice')]],
  ...['Write\n```\n<think>\nHm\n</think>\n```', 'It ends with `</think>`.'].map(
    (answer): [string, string, object[]] => ['an answer about such tags', answer, [text(answer)]],
  ),
])('reads %s, however the stream is cut', (_, answer, content) => {
  // With 1 a tag comes character by character; with 7 the eight characters of </think> are spread
  // over at least two pieces; with 1000 the whole answer comes at once.
  for (const size of [1, 7, 1_000]) expect(read(answer, size)).toEqual(content)
})
