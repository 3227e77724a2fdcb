/*
 * Puts sample documents into a temporary knowledge base, asks the known questions and counts how
 * many answers appear in a snippet, and how many in the first. The limits are on the totals, so a
 * few single questions may fail.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { ingestKnowledgeSource } from './ingest'
import { queryKnowledgeBase } from './query'
import { flushSearchIndexes } from './search-index'
import { DOCUMENTS, QUESTIONS } from './testing/documents-with-questions'

it('shows a model the answer to what people ask', async () => {
  const root = mkdtempSync(join(tmpdir(), 'korvane-questions-'))
  try {
    for (const [name, text] of Object.entries(DOCUMENTS)) {
      writeFileSync(join(root, name), text)
      ingestKnowledgeSource(root, { sourcePath: name })
    }
    // This query doesn't rebuild an index, so ingesting has to leave a current one. A place of -1
    // means that no snippet had the answer.
    const places = QUESTIONS.map(([question, answer]) =>
      queryKnowledgeBase(root, { question }).matches.findIndex(({ snippet }) => answer.test(snippet)),
    )
    const missed = QUESTIONS.filter((_, number) => places[number] === -1).map(([question]) => question)
    const first = places.filter(place => place === 0).length
    console.log(`Of ${places.length} answers, ${places.length - missed.length} are shown and ${first} come first.`)
    expect(missed.length, `Not shown: ${missed.join(' | ')}`).toBeLessThanOrEqual(3)
    expect(first).toBeGreaterThanOrEqual(55)
  } finally {
    // Pending writes must end before their folder is removed.
    await flushSearchIndexes()
    rmSync(root, { recursive: true })
  }
})
