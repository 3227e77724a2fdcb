/*
 * Searches the web by handing the query to a model whose endpoint runs the search itself, then
 * returns the model's summary with a list of sources. The blocks of the reply are read twice: once
 * for search results, which prove that a search took place, and once for the text.
 */
import { z } from 'zod'
import { errorText } from '../../../common/error-text'
import { defineTool } from './define-tool'

const MOST_SEARCHES = 5

/** What the endpoint's own search adds to its answer. Other blocks are text, or of no use here. */
const searchResultSchema = z.object({
  type: z.literal('web_search_tool_result'),
  content: z.union([
    z.array(z.object({ url: z.string(), title: z.string().nullish(), page_age: z.string().nullish() })),
    z.object({ error_code: z.string() }),
  ]),
})

export const webSearchTool = defineTool({
  name: 'WebSearch',
  description: `Searches the web and returns a summary with its sources.

- Use it for recent events and for facts that may have changed. Name the year when it matters.
- Read a source in full with WebFetch. Name the sources in your answer to the user.`,
  input: z.object({ query: z.string().min(2).describe('What to search for') }),
  isReadOnly: false,
  runsInTurn: false,
  async run({ query }, { ask }) {
    const blocks = await ask({
      system: 'Search the web for what you are given. Sum up what the results say, with figures and dates.',
      messages: [{ role: 'user', content: query }],
      tools: [{ type: 'web_search_20250305', name: 'web_search', max_uses: MOST_SEARCHES }],
    }).catch(error => {
      const reason = errorText(error)
      throw new Error(`The web could not be searched through this model's endpoint: ${reason}`)
    })
    // A block that does not fit the schema has no data and drops out.
    const results = blocks.flatMap(block => searchResultSchema.safeParse(block).data ?? [])
    // Without results the model has answered from memory, which is no search.
    if (results.length === 0) throw new Error('The endpoint of this model has no web search of its own.')
    const pages = results.flatMap(({ content }) => (Array.isArray(content) ? content : []))
    const [failure] = results.flatMap(({ content }) => (Array.isArray(content) ? [] : [content.error_code]))
    if (pages.length === 0) {
      // An error code counts only if no search brought a page. When one search fails and another
      // finds something, the findings are returned.
      if (failure) throw new Error(`The search failed: ${failure}`)
      return { content: `Nothing was found for: ${query}` }
    }
    const summary = blocks.map(block => (block.type === 'text' ? block.text : '')).join('')
    // Keyed by address, so a page found by several searches is listed once, with the details of
    // its last appearance. Without a title the address stands in, and a missing age is left out.
    const sources = new Map(pages.map(({ url, title, page_age }) => [url, [title ?? url, page_age].filter(Boolean)]))
    const list = [...sources].map(([url, about]) => `- ${about.join(', ')}: ${url}`)
    return { content: `${summary.trim()}\n\nSources:\n${list.join('\n')}`.trim() }
  },
})
