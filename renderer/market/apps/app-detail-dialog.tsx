import { appToast } from '../../shell/feedback/toast'
import { Dialog, DialogLoadingSkeleton, ErrorNote } from '../../ui'
import { lazyView } from '../lazy-view'
import { DetailLayout, DetailSection, Tags } from '../lists/detail-layout'
import { readResult } from '../lists/read-result'
import { useAnswer } from '../lists/use-answer'
import { formatScheduledTime } from '../schedules/cron-form'
import { type Acquisitions, STORE_FAILURE } from './acquire-app'
import { getStoreAppInfo } from './app-store-client'
import { AcquireButton, StoreAppIcon } from './store-app-card'

/**
 * Behind a dynamic import, and drawn only for an app that has an introduction.
 */
const UsageGuide = lazyView(async () => (await import('./usage-guide')).UsageGuide, <DialogLoadingSkeleton />)

/** The store's own wording stays; only a time stamp for machines is put into local time. */
const describeTime = (time = '') => (/^\d{4}-\d\d-\d\dT/.test(time) ? formatScheduledTime(time) : time || '—')

interface AppDetailModalProps {
  appCode: string
  acquisitions: Acquisitions
  /**
   * The dialog is open for as long as it is mounted, so closing works only if the parent stops
   * rendering it here.
   */
  onClose: () => void
}

/** One dialog shows one app: an answer for the app before ends with that one's dialog. */
export function AppDetailModal({ appCode, acquisitions, onClose }: AppDetailModalProps) {
  // The loader captures appCode, and nothing tells useAnswer when that changes. Callers therefore
  // mount the dialog with the code as its key, so that another app gets a new dialog and a new
  // request.
  const {
    value: app,
    error,
    loading,
    retry,
  } = useAnswer(async () => readResult(await getStoreAppInfo(appCode), STORE_FAILURE), STORE_FAILURE, appToast.error)
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={false}
      width={880}
      height="min(80vh, 680px)"
      title="应用详情"
      description={<span className="sr-only">查看应用说明并将应用添加到工作区</span>}
    >
      {loading && <DialogLoadingSkeleton label="正在加载应用详情" />}
      {error && <ErrorNote onRetry={retry}>{error}</ErrorNote>}
      {app && (
        <DetailLayout
          picture={<StoreAppIcon appCode={appCode} name={app.name} icon={app.icon} size={56} />}
          name={app.name}
          summary={app.description}
          action={<AcquireButton variant="primary" appCode={appCode} acquisitions={acquisitions} />}
          facts={{
            开发者: app.creater || '官方',
            版本: app.appVersion || '-',
            标签: <Tags tags={app.tags ?? []} />,
            最近更新: describeTime(app.updateTime),
          }}
        >
          <DetailSection title="使用说明">
            {app.introduction ? <UsageGuide text={app.introduction} /> : '暂无'}
          </DetailSection>
        </DetailLayout>
      )}
    </Dialog>
  )
}
