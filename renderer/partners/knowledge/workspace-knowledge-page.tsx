/*
 * Shows the knowledge of one partner: a bar of actions, the library, and the dialog or document
 * that is open. It keeps no state of its own. Buttons here and in the tree rows ask the store to
 * open something, and the state of the store then decides what is mounted.
 */
import { FilePlus, FolderPlus, Settings, Upload } from 'lucide-react'
import { usePageState } from '../../shell/stores/page-store'
import { Button, DialogLoadingBoundary, ErrorNote } from '../../ui'
import { SectionBar } from '../section-bar'
import { usePartnerStore } from '../use-partner-store'
import { KnowledgeCreateDialog } from './create-dialog'
import { type KnowledgeDialog, KnowledgeStore } from './knowledge-store'
import { KnowledgeMetadataDialog } from './label-dialog'
import { KnowledgeParsingSettingsDialog } from './parsing-settings-dialog'
import { KnowledgeLibraryTree } from './tree/knowledge-library-tree'

/** What a partner knows: documents written here, and files that it was handed. */
export function WorkspaceKnowledgePage({ wkpCode }: { wkpCode: string }) {
  const store = usePartnerStore(KnowledgeStore, wkpCode)
  // Takes the whole state, so a change such as saving redraws this page. The memoized tree gets
  // only store and library and can sit that out.
  const { loading, error, library, profile, importing, dialog, saving, openDocumentId } = usePageState(store)
  // Gives a button both its click and its lock. Nothing can be opened before the profile is there,
  // which the settings dialog needs for its stored values.
  const opens = (next: KnowledgeDialog) => ({ disabled: !profile, onClick: () => store.openDialog(next) })

  // A missing library after loading shows the error with a retry. The labels mode without a source
  // means an import, and the last dialog branch takes the modes that create or rename. The
  // document layer needs both a session and its component; its key is the document id, so
  // switching documents mounts it afresh instead of carrying over state.
  return (
    <section aria-label="知识库">
      <SectionBar title="知识库" description="管理当前数字人的本地知识资料">
        <Button icon={<FolderPlus />} {...opens({ mode: 'create-folder', parentId: null })}>
          新建文件夹
        </Button>
        <Button icon={<FilePlus />} {...opens({ mode: 'create-document', parentId: null })}>
          新建文件
        </Button>
        <Button icon={<Settings />} {...opens({ mode: 'settings' })}>
          解析设置
        </Button>
        <Button variant="primary" icon={<Upload />} loading={importing} {...opens({ mode: 'labels' })}>
          导入知识文件
        </Button>
      </SectionBar>
      <DialogLoadingBoundary loading={loading} label="正在加载知识库" className="h-64">
        {library ? (
          <KnowledgeLibraryTree store={store} library={library} />
        ) : (
          <ErrorNote onRetry={store.load}>{error}</ErrorNote>
        )}
      </DialogLoadingBoundary>

      {dialog?.mode === 'labels' ? (
        <KnowledgeMetadataDialog store={store} source={dialog.source} />
      ) : dialog?.mode === 'settings' ? (
        profile && (
          <KnowledgeParsingSettingsDialog
            store={store}
            stored={profile.knowledgeSettings.cloudParsing}
            saving={saving}
          />
        )
      ) : (
        dialog && <KnowledgeCreateDialog store={store} naming={dialog} saving={saving} />
      )}
      {store.session && store.DocumentLayer && (
        <store.DocumentLayer
          key={openDocumentId}
          session={store.session}
          library={library}
          onClose={store.closeDocument}
        />
      )}
    </section>
  )
}
