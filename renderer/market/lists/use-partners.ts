import { usePageState } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { useAnswer } from './use-answer'

/** The user's partners, read anew when they are old. After a failure the earlier ones stay. */
export function usePartners(onFailure: (text: string) => void = console.error) {
  const { loading, error, retry } = useAnswer(() => workSpaceStore.ensureFresh(), '获取数字伙伴列表失败', onFailure)
  const partners = usePageState(workSpaceStore, state => state.workspaceItems)
  const known = usePageState(workSpaceStore, state => state.initialized)
  return { partners, known, loading, error, refresh: retry }
}
