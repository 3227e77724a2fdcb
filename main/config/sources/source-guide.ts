import type { SourceGuide } from '../../../common/sources/source-types'

// A section ends where the next heading of its level begins, whatever its name.
const SECTION = /^## (Scope|Guidelines|Context|API Notes|Cache)\n(.*?)(?=^## |(?![\s\S]))/gims
const JSON_BLOCK = /^```json\b[^\n]*\n(.*?)^```/ims

/** Reads the sections that the system knows by name; the others stay in `raw`. */
export function parseGuideMarkdown(raw: string): SourceGuide {
  const guide: SourceGuide = { raw }
  for (const [, name = '', content = ''] of raw.matchAll(SECTION)) {
    const text = content.trim()
    switch (name.toLowerCase()) {
      case 'scope':
        guide.scope = text
        break
      case 'guidelines':
        guide.guidelines = text
        break
      case 'context':
        guide.context = text
        break
      case 'api notes':
        guide.apiNotes = text
        break
      case 'cache':
        guide.cache = parseCache(text)
    }
  }
  return guide
}

function parseCache(section: string): unknown {
  try {
    return JSON.parse(JSON_BLOCK.exec(section)?.[1] ?? '')
  } catch {
    return undefined
  }
}
