/*
 * Gives pages the knowledge library, with the workspace code leading each call. Every request but
 * the import goes to the library with its arguments unchanged. The import first asks the user
 * through a native dialog, so the paths come from the dialog, and the page supplies only its
 * wording, filters and import options.
 */
import { partnerKnowledge } from '../../../common/ipc/channels/partners'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { handleFamily } from '../../desktop/handle-family'
import type { KnowledgeLibrary } from '../../partners/knowledge/knowledge-library'

const ALL_FILES = [{ name: '所有文件', extensions: ['*'] }]

export function registerKnowledgeIpc(library: KnowledgeLibrary): void {
  handleFamily(partnerKnowledge, {
    listKnowledgeFiles: (_, wkpCode) => library.listKnowledgeFiles(wkpCode),
    listKnowledgeLibrary: (_, wkpCode) => library.listKnowledgeLibrary(wkpCode),
    listKnowledgeOverview: (_, wkpCode) => library.listKnowledgeOverview(wkpCode),
    createKnowledgeFolder: (_, wkpCode, input) => library.createKnowledgeFolder(wkpCode, input),
    updateKnowledgeFolder: (_, wkpCode, folderId, patch) => library.updateKnowledgeFolder(wkpCode, folderId, patch),
    deleteKnowledgeFolder: (_, wkpCode, folderId) => library.deleteKnowledgeFolder(wkpCode, folderId),
    createKnowledgeDocument: (_, wkpCode, input) => library.createKnowledgeDocument(wkpCode, input),
    getKnowledgeDocument: (_, wkpCode, docId) => library.getKnowledgeDocument(wkpCode, docId),
    saveKnowledgeDocument: (_, wkpCode, docId, patch) => library.saveKnowledgeDocument(wkpCode, docId, patch),
    syncKnowledgeDocument: (_, wkpCode, docId, patch) => library.syncKnowledgeDocument(wkpCode, docId, patch),
    deleteKnowledgeDocument: (_, wkpCode, docId) => library.deleteKnowledgeDocument(wkpCode, docId),
    deleteKnowledgeSource: (_, wkpCode, source) => library.deleteKnowledgeSource(wkpCode, source),
    updateKnowledgeSourceMetadata: (_, wkpCode, source, patch) =>
      library.updateKnowledgeSourceMetadata(wkpCode, source, patch),

    // Only the user names files: a page that could would get at any text on the disk.
    async importKnowledgeFiles({ page }, wkpCode, options) {
      // Title and filters are split off for the dialog, and the rest goes to the library. Defaults
      // replace only undefined, so an empty title stays empty, while absent options give both
      // defaults.
      const { title = '导入本地知识文件', filters = ALL_FILES, ...importOptions } = options ?? {}
      const { dialogs, windows } = desktopShell()
      const paths = await dialogs.open(windows.of(page), { title, filters, pick: 'files', several: true })
      // No answer and an empty list count alike: the library is not called, and the page gets a
      // result of the usual shape with nothing imported and nothing failed.
      return paths?.length ? library.importKnowledgeFiles(wkpCode, paths, importOptions) : { imported: [], failed: [] }
    },
  })
}
