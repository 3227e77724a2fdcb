import { APP_STATUS, DONE_WITH_GAPS } from '../../../common/apps/run-log'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import { runLog } from '../../../common/ipc/channels/apps'
import { pushes } from '../../../common/ipc/channels/pushes'
import { getAiApi } from '../../shell/bridge/bridge'
import { call, onPush } from '../../shell/bridge/call'
import { appToast } from '../../shell/feedback/toast'
import { isActiveStatus, readWarnings } from '../../shell/stores/run-messages'

/** Says how a run has ended that the user started here, whatever page is open by then. One that he stopped ends in silence. */
export function tellOfRunEnd({ id, appName, runParams }: RunQueueItem) {
  const stop = onPush(pushes.socketEvent, notice => {
    if (notice.event !== 'app_status' || notice.data.task_id !== id || isActiveStatus(notice.data.status)) return
    stop()
    const { status } = notice.data
    const [gap] = readWarnings(notice.data)
    const files = { label: '查看文件', onClick: () => showFiles(id, runParams) }
    if (status === APP_STATUS.SUCCESS && gap)
      appToast.lastingWarning(`「${appName}」${DONE_WITH_GAPS}：${gap}。全部见“运行日志”`, files)
    else if (status === APP_STATUS.SUCCESS) appToast.finished(`「${appName}」运行完成`, files)
    if (status === APP_STATUS.FAILED) appToast.error(`「${appName}」运行失败，原因见“运行日志”`)
  })
}

/** A run's files lie beside its log, unless an older app names a folder of its own. */
async function showFiles(taskId: string, runParams: string) {
  try {
    const { savePath } = JSON.parse(runParams || '{}').runConfig ?? {}
    const { data } = await call(runLog.list, { type: 'list', data: { search: taskId } })
    await getAiApi().revealInFinder(savePath || (data[0]?.path ?? ''))
  } catch (error) {
    console.error('打开运行文件夹失败:', error)
    appToast.error('打开本地日志路径失败')
  }
}
