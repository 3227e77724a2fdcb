import { partnerKnowledge } from '../../../common/ipc/channels/partners'
import { desktopShell } from '../../../platform/desktop-shell/main'
import { forward, handleFamily } from '../../desktop/handle-family'
import type { KnowledgeLibrary } from '../../partners/knowledge/knowledge-library'

const ALL_FILES = [{ name: '所有文件', extensions: ['*'] }]

export function registerKnowledgeIpc(library: KnowledgeLibrary): void {
  const { importKnowledgeFiles, ...plain } = partnerKnowledge
  handleFamily(partnerKnowledge, {
    ...forward(plain, library),

    // Only the user names files: a page that could would get at any text on the disk.
    async importKnowledgeFiles({ page }, wkpCode, options) {
      const { title = '导入本地知识文件', filters = ALL_FILES, ...importOptions } = options ?? {}
      const { dialogs, windows } = desktopShell()
      const paths = await dialogs.open(windows.of(page), { title, filters, pick: 'files', several: true })
      return paths?.length ? library.importKnowledgeFiles(wkpCode, paths, importOptions) : { imported: [], failed: [] }
    },
  })
}
