import type { KnowledgeDocument } from '../../../../common/knowledge/records'
import { uniqueValues } from '../../../shell/forms/selection'

/** The text in the editor's own form and as Markdown, which is what the partner reads. */
export type EditorSnapshot = Pick<KnowledgeDocument, 'contentJson' | 'contentMarkdown'>
export type KnowledgeDocumentDetails = Pick<KnowledgeDocument, 'title' | 'folderId' | 'labels'>
export type KnowledgeDocumentDraft = KnowledgeDocumentDetails & EditorSnapshot

export const tidyName = (typed: string): string => typed.replace(/\s+/g, ' ').trim()

/** The editable part of a document, as it is stored. */
export const normalizeKnowledgeDocumentDraft = (draft: KnowledgeDocumentDraft): KnowledgeDocumentDraft => ({
  title: tidyName(draft.title) || '未命名文档',
  folderId: draft.folderId,
  labels: uniqueValues(draft.labels),
  contentJson: draft.contentJson,
  contentMarkdown: draft.contentMarkdown,
})

/** Drafts with the same signature need no save. */
export const knowledgeDocumentDraftSignature = (draft: KnowledgeDocumentDraft): string =>
  JSON.stringify(normalizeKnowledgeDocumentDraft(draft))
