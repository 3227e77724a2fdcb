/*
 * Pins how a page's selection is reduced to known slugs and how a tool name is traced to its
 * server, the part between the first two double underscores.
 */
import { expect, it } from 'vitest'
import { isOfficialMcpToolName, normalizeOfficialToolSlugs } from './official-tools'

it('keeps the tools that exist of a selection, each once', () => {
  // After trimming, the padded and the plain slug are equal and collapse into one; 7 becomes an
  // empty text and matches nothing.
  const selection = ['', ' image_generation ', 'image_generation', 'unknown', 7]
  expect(normalizeOfficialToolSlugs(selection)).toEqual(['image_generation'])
  expect(normalizeOfficialToolSlugs()).toEqual([])
})

it.each([
  ['mcp__official-web-search__any__tool', true],
  ['mcp__official-image-generation__official_image_generate', true],
  ['mcp__session__submit_plan', false],
  ['official-web-search__search', false],
  ['Read', false],
])('tells official tools by their server: %s', (toolName, isOfficial) => {
  expect(isOfficialMcpToolName(toolName)).toBe(isOfficial)
})
