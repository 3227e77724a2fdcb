/*
 * Takes a name and a description for a new partner, then follows the hire in the same dialog. The
 * form shows until the hire holds values, which its first run sets; from then on the install panel
 * stands in its place, after a failure too. The progress lives in the hire that the caller passes
 * in, so closing the dialog does not lose it, while the typed texts are local. Success leads to
 * the partner's management page, and work left unfinished is told of on leaving.
 */
import { useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { MAX_PARTNER_NAME } from '../../../common/limits'
import type { DigitalHumanStoreTemplate } from '../../shell/cloud/role-templates'
import { tellOfUnfinishedWork } from '../../shell/feedback/cut-off-work'
import { groupInstallSteps } from '../../shell/partner-creation/install-steps'
import { buildWorkspaceManagePath } from '../../shell/paths'
import { usePageState } from '../../shell/stores/page-store'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { Avatar, Button, Dialog, FormRow, Input, Textarea } from '../../ui'
import type { Hire } from './hire'
import { HIRE_DISPLAY_STEPS, HIRE_ESTIMATED_SECONDS } from './hire-steps'
import { DigitalHumanInstallPanel } from './install-panel'
import { getDigitalHumanLoadingProgressPercent } from './install-progress'
import { createUniqueDigitalHumanName, getPartnerNameError } from './partner-name'
import { getTemplateStats, getTemplateSummary } from './template-view'

interface HireDialogProps {
  template: DigitalHumanStoreTemplate
  hire: Hire
  onClose: () => void
}

/** Asks for a name, then shows how the hire goes. One that has broken off shows again where it stopped. */
export function HireDialog({ template, hire, onClose }: HireDialogProps) {
  const navigate = useNavigate()
  const { running, statuses, elapsedSeconds, values } = usePageState(hire)
  // Worked out once, on opening, so that later changes to the workspaces do not overwrite what the
  // user types. If "Ada" is taken, the field starts with "Ada的副本".
  const [name, setName] = useState(() =>
    createUniqueDigitalHumanName(template.name, workSpaceStore.state.workspaceItems),
  )
  const [description, setDescription] = useState(template.description || template.rolePreview?.summary || '')
  const [wasSent, setWasSent] = useState(false)
  // A ref and not state, because submit reads it after a long wait, when its closure would still
  // hold the state of an old render.
  const isShown = useRef(false)
  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])

  const steps = groupInstallSteps(HIRE_DISPLAY_STEPS, statuses)
  const failed = steps.some(({ status }) => status === 'error')
  // Worked out on every render, but the form shows it only once a submit was tried.
  const nameError = getPartnerNameError(name)
  const tellIfUnfinished = () => tellOfUnfinishedWork(hire.made.unfinished, navigate)
  const leave = () => {
    tellIfUnfinished()
    onClose()
  }
  const submit = async () => {
    setWasSent(true)
    // A further try has no form, and so nothing to refuse.
    if (!values && nameError) return
    // On a further try the hire ignores these texts and uses those of the first. A failure comes
    // back as undefined and not as a rejection, so there is nothing to catch here.
    const wkpCode = await hire.run(template, { name: name.trim(), description })
    // If the dialog is gone by now, the user is not pulled to another page and only hears of
    // unfinished work. If it is still open after a failure, nothing happens here: the panel shows
    // the error, and leaving tells the rest.
    if (!isShown.current) tellIfUnfinished()
    else if (wkpCode) void navigate(buildWorkspaceManagePath(wkpCode))
  }
  return (
    <Dialog
      open
      onOpenChange={leave}
      busy={running}
      closeButton={!running}
      width={520}
      title={
        <span className="flex items-center gap-2">
          <Avatar name={template.name} src={template.icon} size={24} />
          召唤数字伙伴
        </span>
      }
      description="确认名称和简介后，将职业模板安装到新的工作空间。"
      onSubmit={submit}
      footer={
        <>
          <Button disabled={running} onClick={leave}>
            取消
          </Button>
          <Button type="submit" variant="primary" loading={running}>
            {failed ? '重新召唤' : '开始召唤'}
          </Button>
        </>
      }
    >
      {values ? (
        <DigitalHumanInstallPanel
          className="fade-in-0 animate-in"
          steps={steps}
          percent={getDigitalHumanLoadingProgressPercent(steps)}
          running={running}
          hasError={failed}
          templateName={template.name}
          templateDescription={getTemplateSummary(template)}
          templateIcon={template.icon ?? undefined}
          templateStats={getTemplateStats(template)}
          estimatedSecondsLeft={running ? Math.max(0, HIRE_ESTIMATED_SECONDS - elapsedSeconds) : undefined}
        />
      ) : (
        <div className="flex flex-col gap-4">
          <FormRow label="数字伙伴名称" required error={wasSent && nameError}>
            <Input
              placeholder="请输入数字伙伴名称"
              maxLength={MAX_PARTNER_NAME}
              value={name}
              onChange={({ target }) => setName(target.value)}
            />
          </FormRow>
          <FormRow label="数字伙伴简介">
            <Textarea
              rows={2}
              placeholder="请输入数字伙伴简介"
              value={description}
              onChange={({ target }) => setDescription(target.value)}
              className="max-h-40"
            />
          </FormRow>
        </div>
      )}
    </Dialog>
  )
}
