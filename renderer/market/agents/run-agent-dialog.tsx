/*
 * Asks for a partner and the agent's parameters, then starts the run. The input schema becomes
 * fields, which supply the form's default values, its validation and, on submitting, the input
 * under the original parameter keys. The run then goes to `onSubmitRun` or, without it, to a new
 * conversation made here. The dialog closes only when that answers true.
 */
import { zodResolver } from '@hookform/resolvers/zod'
import { useMemo, useState } from 'react'
import { useForm } from 'react-hook-form'
import type { AgentRun, RunnableAgent } from '../../../common/partners/runnable-agent'
import { aiBridge } from '../../shell/bridge/ai-bridge'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { Button, Dialog, DialogLoadingBoundary, FormRow, Select } from '../../ui'
import { usePartners } from '../lists/use-partners'
import { partnerOption } from './option-card'
import { type AgentInput, buildFormSchema, getSchemaFields, toAgentInput, toFormValues } from './schema-fields'
import { JsonSchemaParamsForm } from './schema-form'

export interface AgentRunRequest {
  agent: RunnableAgent
  wkpCode: string
  /**
   * Keyed by the agent's parameter names, no longer by the names used in the form.
   */
  input: AgentInput
}

export interface RunnableAgentRunModalProps {
  agent: RunnableAgent
  /** The partner to begin with; otherwise the first. */
  wkpCode?: string
  disableWorkspaceSelect?: boolean
  onWkpCodeChange?: (wkpCode: string) => void
  /** Laid over the agent's defaults. */
  initialInput?: AgentInput
  onClose: () => void
  /** Takes the run over; false leaves the dialog open. Without it the dialog runs the agent in a new conversation. */
  onSubmitRun?: (request: AgentRunRequest) => Promise<boolean>
  /**
   * Called only when the dialog runs the agent itself, not when `onSubmitRun` takes over.
   */
  onRunCreated?: (run: AgentRun) => void
}

export function RunnableAgentRunModal(props: RunnableAgentRunModalProps) {
  // runDirectly can be the default although it stands further down, because function declarations
  // are hoisted.
  const { agent, initialInput, disableWorkspaceSelect, onClose, onSubmitRun = runDirectly } = props
  const { partners, loading } = usePartners(appToast.error)
  // The prop only sets the beginning; a later change of it doesn't move the selection.
  const [chosen, setChosen] = useState(props.wkpCode)
  // Falls back to the first partner when nothing is chosen or the chosen code isn't in the list.
  // It is undefined while there are no partners, which `run` checks.
  const wkpCode = (partners.find(partner => partner.wkpCode === chosen) ?? partners[0])?.wkpCode
  // Form names are positions in the schema (`field0`, `field1`), so the fields and the form's
  // values fit together only for the same agent.
  const fields = useMemo(() => getSchemaFields(agent.manifest.inputSchema), [agent])
  const form = useForm<AgentInput>({
    resolver: zodResolver(buildFormSchema(fields)),
    defaultValues: toFormValues(fields, initialInput),
  })
  // Stays true until the promise of `run` settles, so the dialog is busy for the whole start.
  const running = form.formState.isSubmitting

  async function runDirectly({ wkpCode, input }: AgentRunRequest) {
    const prompt = `运行智能体：${agent.manifest.name}`
    // The conversation has to exist first, since the run needs its session id. An error in either
    // call reaches the catch in `run`.
    const task = await aiBridge.startTask({
      prompt,
      sessionName: prompt,
      wkpCode,
      agentId: wkpCode,
      suppressInitialMessage: true,
    })
    const run = await aiBridge.runRunnableAgentInSession(task.sessionId, agent.slug, input)
    appToast.success('智能体已在所选数字伙伴中运行')
    props.onRunCreated?.(run)
    return true
  }

  const run = async (values: AgentInput) => {
    if (!wkpCode) return appToast.warning('请先选择数字伙伴')
    try {
      // Entered values are laid over `initialInput`, whose keys without a field pass through. Null
      // values are left out: with count 5 and an unanswered topic, the agent gets just the count.
      // On false or an error the dialog stays open with its entries.
      if (await onSubmitRun({ agent, wkpCode, input: toAgentInput(fields, values, initialInput) })) onClose()
    } catch (error) {
      appToast.error(failureText(error, '运行智能体失败'))
    }
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      busy={running}
      width={560}
      title={<span className="wrap-anywhere">运行 {agent.manifest.name}</span>}
      description="选择数字伙伴并填写智能体运行参数。"
      onSubmit={form.handleSubmit(run)}
      bodyClassName="flex flex-col gap-4"
      footer={
        !loading && (
          <>
            <Button disabled={running} onClick={onClose}>
              取消
            </Button>
            <Button type="submit" variant="primary" loading={running}>
              运行
            </Button>
          </>
        )
      }
    >
      <DialogLoadingBoundary loading={loading} label="正在加载数字伙伴">
        <FormRow
          label="数字伙伴"
          required
          help={
            disableWorkspaceSelect
              ? '当前从数字伙伴发起运行，目标已锁定为当前数字伙伴。'
              : '默认选择第一个数字伙伴；运行会创建一条该数字伙伴下的智能体会话。'
          }
        >
          <Select
            placeholder="请选择数字伙伴"
            disabled={disableWorkspaceSelect}
            options={partners.map(partnerOption)}
            value={wkpCode}
            onValueChange={code => {
              // The own state moves the select, while the callback lets the parent remember the
              // partner for the next dialog.
              setChosen(code)
              props.onWkpCodeChange?.(code)
            }}
          />
        </FormRow>
        <JsonSchemaParamsForm fields={fields} control={form.control} />
      </DialogLoadingBoundary>
    </Dialog>
  )
}
