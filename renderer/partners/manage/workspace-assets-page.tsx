/*
 * Stacks the knowledge section above the material library, under a note that the whole workspace
 * shares both; the library is mounted only if `materialLibraryEnabled` is true.
 */
import { WorkspaceKnowledgePage } from '../knowledge/workspace-knowledge-page'
import { WorkspaceMaterialPage } from '../materials/workspace-material-page'

interface WorkspaceAssetsPageProps {
  wkpCode: string
  materialLibraryEnabled: boolean
}

export const WorkspaceAssetsPage = ({ wkpCode, materialLibraryEnabled }: WorkspaceAssetsPageProps) => (
  <>
    <p className="mt-2 mb-1 text-muted-foreground text-xs">
      以下为工作区资产，由该工作空间下的所有数字伙伴共享，非某个数字伙伴专属。
    </p>
    <WorkspaceKnowledgePage wkpCode={wkpCode} />
    {materialLibraryEnabled && <WorkspaceMaterialPage wkpCode={wkpCode} />}
  </>
)
