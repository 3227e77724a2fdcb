import { getAiApi } from '../../shell/bridge/bridge'
import { toast } from '../services/notices'
import { reasonOf } from '../services/reason'

/** Opens the system's folder chooser. Nothing is used when the user cancels. */
export async function chooseDirectory(use: (path: string) => unknown): Promise<void> {
  try {
    const path = await getAiApi().selectDirectory()
    if (path) use(path)
  } catch (error) {
    toast.error('无法选择目录', { description: reasonOf(error) })
  }
}
