import type { InstallationSettings } from '../../../common/installation-settings'
import type {
  AiApi,
  DesktopSettingsApi,
  DigitalHumanRuntimeApi,
  PageGlobals,
  RunnableAgentApi,
  WorkspaceSessionApi,
} from '../../../common/ipc/window'

/** What the program put into this page. It is looked up at each use: a plain browser has none of it, a test its own. */
export const pageGlobals = (): Partial<PageGlobals> => globalThis.window ?? {}

function present<T>(object: T | undefined, missing: string): T {
  if (!object) throw new Error(missing)
  return object
}

export const getAiApi = (): AiApi => present(pageGlobals().aiApi, '当前会话服务未就绪，请稍后重试')
export const getWorkspaceSessionApi = (): WorkspaceSessionApi =>
  present(pageGlobals().workspaceSessionApi, '当前工作区服务未就绪，请稍后重试')
export const getRunnableAgentApi = (): RunnableAgentApi =>
  present(pageGlobals().runnableAgentApi, '当前智能体服务未就绪，请稍后重试')
export const getDigitalHumanRuntimeApi = (): DigitalHumanRuntimeApi =>
  present(pageGlobals().digitalHumanRuntimeApi, '当前数字人运行时服务未就绪，请稍后重试')
export const getDesktopSettingsApi = (): DesktopSettingsApi =>
  present(pageGlobals().desktopSettingsApi, '当前设置服务未就绪，请稍后重试')

const NO_SETTINGS: InstallationSettings = {
  cloudApiUrl: '',
  accountKey: '',
  accountIv: '',
  partnerIconUrls: [],
  appIconUrls: [],
  chromeDownloadUrl: '',
  storeDownloadSign: '',
  framelessWindow: false,
}

export const installationSettings = (): InstallationSettings => pageGlobals().installationSettings ?? NO_SETTINGS
