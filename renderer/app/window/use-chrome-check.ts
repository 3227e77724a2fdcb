import { useState } from 'react'
import { appToast } from '../../shell/feedback/toast'
import { chromeEnvironmentStore } from '../../shell/stores/chrome-environment-store'

/** Looks for Chrome again and says what came of it. `recheck` answers whether Chrome was found. */
export function useChromeCheck(foundText: string) {
  const [checking, setChecking] = useState(false)
  const recheck = async () => {
    setChecking(true)
    const before = chromeEnvironmentStore.state.info
    const info = await chromeEnvironmentStore.checkEnvironment()
    setChecking(false)
    // A check that got no answer leaves the old record in place, which says nothing about now.
    if (info === before) appToast.error('检测失败，请重试')
    else if (info.installed) appToast.success(foundText)
    else appToast.warning('未检测到 Chrome 浏览器，请安装完成后重试')
    return info !== before && info.installed
  }
  return { checking, recheck }
}
