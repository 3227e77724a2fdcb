import type { KnowledgeDocumentSummary, KnowledgeSourceSummary } from '../../common/knowledge/records'

const SOURCE_PREFIX = 'authored:'

export const authoredKnowledgeSourceId = (docId: string): string => SOURCE_PREFIX + docId

export const authoredKnowledgeWikiPath = (docId: string): string => `knowledge/wiki/authored/${docId}.md`

/** No file lies there; a source needs such a path. */
export const authoredKnowledgeRawPath = (docId: string): string => `knowledge/authored/docs/${docId}.json`

export const isAuthoredSource = ({ id, sourceId = id }: KnowledgeSourceSummary): boolean =>
  sourceId.startsWith(SOURCE_PREFIX)

export const hasPublishedAuthoredKnowledgeDocument = (document: KnowledgeDocumentSummary): boolean =>
  Boolean(document.publishedSourceId || document.publishedPageId || document.publishedWikiPath)
