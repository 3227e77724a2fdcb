import type { KnowledgeDocumentSummary, KnowledgeSourceSummary } from '../../common/knowledge/records'

const SOURCE_PREFIX = 'authored:'

export const authoredKnowledgeSourceId = (docId: string): string => SOURCE_PREFIX + docId

export const authoredKnowledgeWikiPath = (docId: string): string => `knowledge/wiki/authored/${docId}.md`

/** No file lies there; a source needs such a path. */
export const authoredKnowledgeRawPath = (docId: string): string => `knowledge/authored/docs/${docId}.json`

/** Whether it stands for a document of this partner. One that only a template's manifest names has no such document. */
export const isAuthoredSource = ({ id }: Pick<KnowledgeSourceSummary, 'id'>): boolean => id.startsWith(SOURCE_PREFIX)

export const hasPublishedAuthoredKnowledgeDocument = (document: KnowledgeDocumentSummary): boolean =>
  Boolean(document.publishedSourceId || document.publishedPageId || document.publishedWikiPath)
