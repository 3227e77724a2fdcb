import { expect, it } from 'vitest'
import { buildRegenerateTitlePrompt, buildTitlePrompt, selectSpreadMessages, validateTitle } from './titles'

it.each([
  { answer: 'Title: Dark Mode', title: 'Dark Mode' },
  { answer: "Sure! Here's a title: Dark Mode", title: 'Dark Mode' },
  { answer: 'Topic: Title: "Dark Mode"', title: 'Dark Mode' },
  { answer: 'Note: Dark Mode', title: 'Note: Dark Mode' },
  { answer: 'Titles: Dark Mode', title: 'Titles: Dark Mode' },
  { answer: ' **Dark Mode** ', title: 'Dark Mode' },
  { answer: '- Dark Mode', title: 'Dark Mode' },
  { answer: '-Dark Mode', title: '-Dark Mode' },
  { answer: '深色模式', title: '深色模式' },
  { answer: 'x'.repeat(99), title: 'x'.repeat(99) },
  { answer: 'x'.repeat(100), title: null },
  { answer: 'a b c d e f g h i j k', title: null },
  { answer: '""', title: null },
  { answer: null, title: null },
])('the answer $answer gives the title $title', ({ answer, title }) => {
  expect(validateTitle(answer)).toBe(title)
})

it.each([
  { messages: ['Build a parser for logs', 'ok', 'thanks'], selected: ['Build a parser for logs'] },
  { messages: ['ok', 'thanks'], selected: ['ok', 'thanks'] },
  { messages: ['first message', 'why?'], selected: ['first message', 'why?'] },
  { messages: [0, 1, 2, 3].map(number => `long message ${number}`), selected: [0, 2, 3] },
  { messages: [0, 1, 2, 3, 4, 5, 6].map(number => `long message ${number}`), selected: [0, 4, 6] },
  { messages: [], selected: [] },
])('$selected stand for the conversation $messages', ({ messages, selected }) => {
  const expected = selected.map(item => (typeof item === 'number' ? `long message ${item}` : item))
  expect(selectSpreadMessages(messages)).toEqual(expected)
})

it('cuts long messages at a word and names the language', () => {
  const long = `${'a'.repeat(480)} ${'b'.repeat(119)}`
  const prompt = buildTitlePrompt(long, { language: ' 简体中文 ' })
  expect(prompt).toContain(`\nReply in 简体中文.\n`)
  expect(prompt).toContain(`\nUser: ${'a'.repeat(480)}\n\nTopic:`)
  const withoutLanguage = buildRegenerateTitlePrompt(['one', 'two'], 'x'.repeat(600), { language: 'English 2' })
  expect(withoutLanguage).toContain("Reply in the same language as the user's messages.")
  expect(withoutLanguage).toContain('\n\nUser messages (first, last):\none\n\ntwo\n\nLatest assistant response:\n')
  expect(withoutLanguage).toContain(`\n${'x'.repeat(500)}\n\nTopic:`)
})
