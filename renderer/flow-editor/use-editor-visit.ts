import { useEffect, useState } from 'react'
import { failureText } from '../shell/feedback/error-text'
import { appToast } from '../shell/feedback/toast'
import { appManage } from '../shell/stores/app-manage'
import { taskStore } from './model/task-store'
import { UnsavedChanges } from './model/unsaved-changes'
import { wsStore } from './picker/picker-link'

/** Neither while the app is being loaded. */
interface Visit {
  changes?: UnsavedChanges
  failure?: string
}

/** Fills the stores with the app, or with a new one, and empties them when the page is left. */
export function useEditorVisit(appCode: string | null, newAppId: string | null) {
  const [visit, setVisit] = useState<Visit>({})
  const [attempt, setAttempt] = useState(0)

  useEffect(() => {
    wsStore.connect()
    return () => wsStore.disconnect()
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads anew.
  useEffect(() => {
    let gone = false
    let changes: UnsavedChanges | undefined
    const begin = () => {
      changes = new UnsavedChanges(newAppId)
      void changes.start()
      setVisit({ changes })
    }
    taskStore.reset()
    if (appCode) {
      setVisit({})
      taskStore.fetchTask({ appCode }).then(
        () => {
          if (gone) return
          appToast.success('任务加载成功')
          begin()
        },
        error => {
          if (gone) return
          appToast.error('任务加载失败')
          setVisit({ failure: failureText(error, '未知错误') })
        },
      )
    } else {
      taskStore.startTask(appManage.state.appInfo)
      begin()
    }
    return () => {
      gone = true
      changes?.stop()
      taskStore.reset()
    }
  }, [appCode, attempt])

  return { ...visit, retry: () => setAttempt(attempt + 1) }
}
