/*
 * Shows the template found at a local path, runs its import and displays the progress. What
 * appears depends on the state of `templateImport`: nothing without a path, the error without a
 * summary, the preview while each step is still pending, and the install panel after that.
 * Submitting runs the import and passes the resulting code on; leaving closes the import, and work
 * that is cut off is reported through a notice outside the dialog.
 */
import { useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import type { DigitalHumanTemplateSummary } from '../../../common/digital-humans/role-template'
import { DigitalHumanInstallPanel, getDigitalHumanLoadingProgressPercent } from '../../market/index'
import { tellOfUnfinishedWork } from '../../shell/feedback/cut-off-work'
import { groupInstallSteps } from '../../shell/partner-creation/install-steps'
import {
  getTemplateKnowledgeFileCount,
  getTemplateRequiredAppCodes,
} from '../../shell/partner-creation/template-payloads'
import { resolveWorkspaceIconUrl } from '../../shell/preset-icons'
import { usePageState } from '../../shell/stores/page-store'
import { Badge, DialogLoadingBoundary, EllipsisText, ErrorNote } from '../../ui'
import { FormDialog } from '../form-dialog'
import { TEMPLATE_IMPORT_DISPLAY_STEPS, TEMPLATE_IMPORT_ESTIMATED_SECONDS } from './import-steps'
import { type TemplateImport, templateName } from './template-import'

/**
 * The preview and the install panel both count here, so they cannot disagree. An empty list gives
 * 0, which the preview still draws as a badge.
 */
const statsOf = (summary: DigitalHumanTemplateSummary) => ({
  appCount: getTemplateRequiredAppCodes(summary).length,
  agentCount: summary.agentSlugs.length,
  scheduleCount: summary.schedules.length,
  knowledgeCount: getTemplateKnowledgeFileCount(summary),
})

export interface WorkspaceImportDialogProps {
  /**
   * Handed in from outside, so an import can still end after this component is gone.
   */
  templateImport: TemplateImport
  /** Not called when the page was left meanwhile. */
  onImported: (wkpCode: string) => void
}

export function WorkspaceImportDialog({ templateImport, onImported }: WorkspaceImportDialogProps) {
  const { path, summary, error, inspecting, importing, statuses } = usePageState(templateImport)
  const secondsLeft = useSecondsLeft(importing)
  const navigate = useNavigate()
  // A ref, because `run` looks at it after an await; a state value would be the one from the
  // render in which the button was pressed.
  const isPageOpen = useRef(false)
  useEffect(() => {
    // Set in the effect, not just once as the initial value: React's Strict Mode runs the cleanup
    // and then the effect again, and the ref would stay false.
    isPageOpen.current = true
    return () => {
      isPageOpen.current = false
    }
  }, [])
  // Has to stay below the hooks, which React needs in the same order at each render, with or
  // without a path.
  if (!path) return null

  // Chooses the body as well: one step that is no longer pending, even a failed one, replaces the
  // preview with the panel.
  const steps = groupInstallSteps(TEMPLATE_IMPORT_DISPLAY_STEPS, statuses)
  // Reads `unfinished` when called, not when rendered, since `run` gets here long after its
  // render.
  const tellIfUnfinished = () => tellOfUnfinishedWork(templateImport.unfinished, navigate)
  const run = async () => {
    const wkpCode = await templateImport.run()
    // With the page open and no code returned, nothing is called: the dialog is still there to
    // show how the steps ended.
    if (!isPageOpen.current) tellIfUnfinished()
    else if (wkpCode) onImported(wkpCode)
  }
  // The notice comes first, so that it speaks of the import as it stood before `close`.
  const leave = () => {
    tellIfUnfinished()
    templateImport.close()
  }
  return (
    <FormDialog
      title="导入数字伙伴"
      width={560}
      submitLabel="新建并导入"
      submitDisabled={!summary}
      busy={importing}
      onSubmit={run}
      onClose={leave}
    >
      <DialogLoadingBoundary loading={inspecting} label="正在解析数字伙伴模板">
        <EllipsisText className="shrink-0 text-muted-foreground text-xs">{`本地路径：${path}`}</EllipsisText>
        {!summary ? (
          <ErrorNote>{error}</ErrorNote>
        ) : steps.every(({ status }) => status === 'pending') ? (
          <TemplatePreview summary={summary} />
        ) : (
          <DigitalHumanInstallPanel
            steps={steps}
            percent={getDigitalHumanLoadingProgressPercent(steps)}
            running={importing}
            hasError={steps.some(({ status }) => status === 'error')}
            templateName={templateName(summary)}
            templateDescription={summary.manifest.description}
            templateIcon={summary.manifest.icon ? resolveWorkspaceIconUrl(summary.manifest.icon) : undefined}
            templateStats={statsOf(summary)}
            estimatedSecondsLeft={secondsLeft}
          />
        )}
      </DialogLoadingBoundary>
    </FormDialog>
  )
}

function TemplatePreview({ summary }: { summary: DigitalHumanTemplateSummary }) {
  const { manifest, roleProfile } = summary
  const { appCount, agentCount, scheduleCount, knowledgeCount } = statsOf(summary)
  return (
    <div className="fade-in-0 wrap-anywhere flex animate-in flex-col gap-2">
      <p className="text-base">
        <strong className="font-semibold">{templateName(summary)}</strong>（{manifest.version}）
      </p>
      <p className="text-muted-foreground">{manifest.description || '该模板未提供简介'}</p>
      <div className="flex flex-wrap gap-1.5">
        <Badge tone="brand">{roleProfile?.title || '未命名角色'}</Badge>
        <Badge>{`${appCount} 个 APP 依赖`}</Badge>
        <Badge>{`${agentCount} 个智能体`}</Badge>
        <Badge>{`${scheduleCount} 个定时任务`}</Badge>
        <Badge>{`${knowledgeCount} 个知识文件`}</Badge>
      </div>
      <p className="mt-2 text-muted-foreground text-xs">
        导入会先新建数字伙伴，再绑定模板依赖 APP，并写入职业身份、知识、智能体和定时任务。
      </p>
    </div>
  )
}

/**
 * Gives the estimate minus the seconds counted so far: three ticks take off 3, and an import that
 * outlasts the estimate stays at 0. Undefined means that nothing runs.
 */
function useSecondsLeft(running: boolean): number | undefined {
  const [elapsed, setElapsed] = useState(0)
  useEffect(() => {
    if (!running) return
    // The updater form keeps `elapsed` out of the dependencies. As one, it would restart the
    // effect at each tick, and the cleanup would set the count back to 0.
    const timer = setInterval(() => setElapsed(seconds => seconds + 1), 1000)
    return () => {
      clearInterval(timer)
      setElapsed(0)
    }
  }, [running])
  return running ? Math.max(0, TEMPLATE_IMPORT_ESTIMATED_SECONDS - elapsed) : undefined
}
