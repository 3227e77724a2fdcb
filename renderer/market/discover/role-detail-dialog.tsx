/*
 * Loads one template with its versions and shows it in one of two ways: as a detail dialog from
 * which a hire can be started, or as the hire dialog alone. The mode is the caller's choice and
 * decides what a failure and a closing do. The hire comes from outside and is only passed on, so
 * its progress does not depend on this dialog staying open.
 */
import { useEffect, useState } from 'react'
import {
  type DigitalHumanStoreTemplate,
  getDigitalHumanStoreInfo,
  getDigitalHumanStoreVersions,
} from '../../shell/cloud/role-templates'
import { appToast } from '../../shell/feedback/toast'
import { Avatar, Badge, Button, Dialog, DialogLoadingSkeleton, ErrorNote } from '../../ui'
import { DetailLayout, DetailSection, Tags } from '../lists/detail-layout'
import { readResult } from '../lists/read-result'
import { useAnswer } from '../lists/use-answer'
import type { Hire } from './hire'
import { HireDialog } from './hire-dialog'
import {
  getTemplateApps,
  getTemplateCreatorName,
  getTemplateStats,
  getTemplateSummary,
  getTemplateVersion,
} from './template-view'

const FAILURE = '获取数字人职业详情失败'
/**
 * The versions are cut in the order in which they arrive: of seven, the first five are shown.
 */
const SHOWN_VERSIONS = 5

/**
 * Both requests go out together, but only the template is essential. If the versions fail, by
 * rejection or by another code than success, the list is empty and the details still show.
 */
async function readDetail(id: string) {
  const [info, versions] = await Promise.all([
    getDigitalHumanStoreInfo(id),
    getDigitalHumanStoreVersions(id).catch(() => undefined),
  ])
  return { template: readResult(info, FAILURE), versions: (versions?.code === 'success' && versions.result) || [] }
}

interface RoleDetailModalProps {
  templateId: string
  hire: Hire
  /** Leaves out the details: the hire dialog opens as soon as the template is there. */
  summonOnOpen: boolean
  /**
   * Called once the template is there; the partner market then ends the loading state of the
   * card's button.
   */
  onLoaded: () => void
  onClose: () => void
}

export function RoleDetailModal({ templateId, hire, summonOnOpen, onLoaded, onClose }: RoleDetailModalProps) {
  // The prop only sets the starting value. The partner market keys this component by template id,
  // so another template begins with fresh state.
  const [hiring, setHiring] = useState(summonOnOpen)
  // When summoned directly there is no dialog yet that could show an error, so the toast is all
  // the user sees and the selection is closed. The detail dialog stays open and offers a retry.
  const { value, error, loading, retry } = useAnswer(
    () => readDetail(templateId),
    FAILURE,
    text => {
      appToast.error(text)
      if (summonOnOpen) onClose()
    },
  )
  // Runs in an effect because the callback sets state in the parent, which must not happen during
  // render.
  useEffect(() => {
    if (value) onLoaded()
  }, [value, onLoaded])

  // Closing the hire leads back to the details if it was started from there, and closes everything
  // if it was summoned directly.
  const hireDialog = value && hiring && (
    <HireDialog template={value.template} hire={hire} onClose={summonOnOpen ? onClose : () => setHiring(false)} />
  )
  // Draws nothing until the template has arrived.
  if (summonOnOpen) return hireDialog
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={false}
      width={1100}
      height="min(80vh, 780px)"
      className="md:max-w-[70vw]"
      title="数字伙伴职业详情"
      description={<span className="sr-only">查看职业模板能力、依赖应用和版本信息</span>}
    >
      {loading && <DialogLoadingSkeleton label="正在加载职业详情" />}
      {error && <ErrorNote onRetry={retry}>{error}</ErrorNote>}
      {value && <RoleDetail {...value} onSummon={() => setHiring(true)} />}
      {hireDialog}
    </Dialog>
  )
}

interface RoleDetailProps {
  template: DigitalHumanStoreTemplate
  versions: { version: string }[]
  onSummon: () => void
}

function RoleDetail({ template, versions, onSummon }: RoleDetailProps) {
  const { appCount, scheduleCount } = getTemplateStats(template)
  // An empty list can mean two things, which the section below keeps apart: a summary that counts
  // 0 apps reads as none, while any other summary, or none at all, tells the user that the bundle
  // decides at hiring.
  const apps = getTemplateApps(template)
  return (
    <DetailLayout
      picture={<Avatar name={template.name} src={template.icon} size={56} />}
      name={template.name}
      summary={getTemplateSummary(template) || '暂无职业介绍'}
      action={
        <Button variant="primary" onClick={onSummon}>
          召唤
        </Button>
      }
      facts={{
        开发者: getTemplateCreatorName(template),
        版本: getTemplateVersion(template),
        分类: template.category || '—',
        标签: <Tags tags={template.tags} />,
        版本记录:
          versions
            .slice(0, SHOWN_VERSIONS)
            .map(({ version }) => version)
            .join('\n') || '—',
      }}
    >
      <DetailSection title="职业说明">
        <p className="wrap-anywhere whitespace-pre-line text-base">
          {template.description || template.rolePreview?.summary || '暂无'}
        </p>
      </DetailSection>
      <DetailSection title="能力清单">
        <div className="grid max-w-96 grid-cols-2 gap-3">
          <Figure label="依赖应用" value={appCount} />
          <Figure label="站岗任务" value={scheduleCount} />
        </div>
      </DetailSection>
      <DetailSection title="依赖应用">
        <div className="flex flex-wrap gap-1.5 text-muted-foreground">
          {apps.length === 0 &&
            (template.capabilitySummary?.appCount === 0
              ? '暂无'
              : '详情接口暂未返回 APP 依赖清单，召唤时会以模板 ZIP 内 apps.json 为准。')}
          {apps.map(({ appCode, name, minVersion }) => (
            <Badge key={appCode}>
              {name || appCode}
              {minVersion && ` ≥ ${minVersion}`}
            </Badge>
          ))}
        </div>
      </DetailSection>
    </DetailLayout>
  )
}

const Figure = ({ label, value }: { label: string; value: number }) => (
  <div className="rounded-lg bg-foreground-3 px-4 py-3">
    <p className="font-semibold text-xl tabular-nums">{value}</p>
    <p className="text-muted-foreground text-xs">{label}</p>
  </div>
)
