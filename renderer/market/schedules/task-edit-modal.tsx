/*
 * Edits a scheduled task, or makes a new one, in a dialog. Most fields live in the form, while the
 * frequency and the run parameters are separate state, because the schema does not cover them and
 * `save` must check them itself. Choosing a partner narrows the apps, and choosing an app resets
 * its parameters, so the values depend on each other in that order. On submit the schema runs
 * first, then `save` checks partner, cron expression and target, and passes one complete record to
 * `onOk`.
 */
import { zodResolver } from '@hookform/resolvers/zod'
import { CalendarClock } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { useForm } from 'react-hook-form'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { Button, Dialog, DialogLoadingBoundary, FormRow, Input, Select, Switch, Textarea } from '../../ui'
import { usePartners } from '../lists/use-partners'
import { parseRunParams } from '../run-params/run-template'
import { buildCron, DEFAULT_FREQUENCY, parseCronToForm } from './cron-form'
import { FrequencyField, isValidCron } from './frequency-field'
import { MissingAppNotice, RunParamsRow, TargetTypeField } from './target-field'
import {
  appTarget,
  MAX_TASK_NAME,
  NO_PARTNER,
  promptTarget,
  type ScheduledTaskFormValues,
  scheduledTaskFormSchema,
  toFormValues,
} from './task-form'
import type { ScheduledTaskEditorData } from './task-records'

export interface TaskEditModalProps {
  /** The task to edit, read when the dialog opens; nothing for a new one. */
  initialData?: ScheduledTaskEditorData | null
  /**
   * The partner that a new task starts with. A task being edited keeps its own.
   */
  presetWkpCode?: string
  disableWkpSelect?: boolean
  /** Sends the record, and closes the dialog when that has worked. */
  onOk: (record: ScheduledTaskEditorData) => Promise<unknown>
  onCancel: () => void
}

export function TaskEditModal({ initialData, presetWkpCode, disableWkpSelect, onOk, onCancel }: TaskEditModalProps) {
  // Folds null into undefined, so one test tells editing from creating in the rest of the
  // component.
  const task = initialData ?? undefined
  const { partners, loading, error } = usePartners(() => appToast.error('获取数字伙伴列表失败'))
  // The defaults are read on the first render, before the partners have arrived. A stored partner
  // or app code can therefore sit in the form without a matching option until loading ends.
  const form = useForm({
    resolver: zodResolver(scheduledTaskFormSchema),
    defaultValues: toFormValues(task, presetWkpCode),
  })
  const { errors, isSubmitting } = form.formState
  // Watching the whole form renders the dialog again on each change, which keeps the app list, the
  // character count and the visible fields in step with the values.
  const { wkpCode, targetType, appCode, prompt, enabled, queueEnabled } = form.watch()
  // The initialiser runs once, on mounting. A later change of `initialData` does not reach the
  // frequency or the run parameters, so another task needs a newly mounted dialog.
  const [frequency, setFrequency] = useState(() => (task ? parseCronToForm(task.cronExpr) : DEFAULT_FREQUENCY))
  // A prompt task keeps its text in the same JSON field. That text goes to the form through
  // `toFormValues`, and must not pass for the parameters of an app.
  const [runParams, setRunParams] = useState(() =>
    task?.targetType === 'app' ? parseRunParams(task.paramsJson) : undefined,
  )
  // Drives the notice above the parameters. It is state of its own because the app code is already
  // cleared when the notice shows.
  const [appIsGone, setAppIsGone] = useState(false)
  const apps = partners.find(partner => partner.wkpCode === wkpCode)?.appInstanceList
  const app = apps?.find(item => item.appCode === appCode)

  // The single way to change the app. Parameters belong to one app, so they go with the old code,
  // and the changed code is also the key of `RunParamsRow`, which mounts anew and drops an open
  // draft. Clearing the code skips validation, so that the user does not see a "please choose"
  // error before trying to save.
  const chooseApp = (code: string, { gone = false } = {}) => {
    form.setValue('appCode', code, { shouldValidate: code !== '' })
    setRunParams(undefined)
    setAppIsGone(gone)
  }
  // An effect event sees the current `chooseApp` without being a dependency, so the effect below
  // runs when the flag changes and not on every render.
  const forgetApp = useEffectEvent(() => chooseApp('', { gone: true }))
  // Only the stored choice is checked here; a later one is the user's, from the list as it is now.
  const storedAppIsGone =
    !loading && targetType === 'app' && wkpCode === task?.wkpCode && appCode === task.appCode && apps && !app
  // Clearing the stored code turns the flag false again, and the second run does nothing. The
  // notice stays until the user picks an app or another partner.
  useEffect(() => {
    if (storedAppIsGone) forgetApp()
  }, [storedAppIsGone])

  const save = async (values: ScheduledTaskFormValues) => {
    // A partner that was deleted since shows as none. An old list may lack one that is new.
    if (!error && !partners.some(partner => partner.wkpCode === wkpCode)) {
      // When the partners failed to load, this check is skipped, as an absent partner would then
      // prove nothing.
      return form.setError('wkpCode', { message: NO_PARTNER }, { shouldFocus: true })
    }
    // The stored expression goes through the same parse and build as the form before the two are
    // compared. If both come out as the same string, the user changed nothing of substance, and
    // the stored text is sent with only its outer blanks removed.
    const built = buildCron(frequency)
    // An expression that the user has left alone keeps its spelling.
    const cronExpr = task && built === buildCron(parseCronToForm(task.cronExpr)) ? task.cronExpr.trim() : built
    // Each refusal returns without throwing: the submit ends normally, the dialog stays open, and
    // the user can correct the value and try again.
    if (!(await isValidCron(cronExpr))) return appToast.error('Cron 表达式不正确，请检查后重试')
    const common = { id: task?.id, wkpCode, taskName: values.taskName, cronExpr, enabled }
    // The text comes from `values`, which the schema has trimmed, and not from the watched
    // `prompt`. Returning the promise of `onOk` keeps `isSubmitting` true, and the dialog busy,
    // until the record has been dealt with.
    if (targetType === 'prompt') return onOk({ ...common, ...promptTarget(values.prompt) })
    if (!runParams) return appToast.error('请配置运行参数')
    // `app` is looked up in the present list, so the record gets the current name of the app along
    // with its code.
    if (app) return onOk({ ...common, ...appTarget(app, runParams, queueEnabled) })
    // The chosen code is not among the partner's apps at this moment. Choice and parameters are
    // cleared together, so the next attempt cannot send parameters meant for the old app.
    chooseApp('', { gone: true })
    appToast.error('原应用已被移除，请重新选择应用并配置运行参数')
  }

  return (
    <Dialog
      open
      onOpenChange={onCancel}
      dismissible={false}
      busy={isSubmitting}
      width={760}
      title={
        <span className="flex items-center gap-2">
          <CalendarClock className="size-4.5 text-brand" />
          {task ? '编辑定时任务' : '创建定时任务'}
        </span>
      }
      description="配置定时触发时机、目标数字伙伴及自动执行内容"
      onSubmit={() =>
        form
          .handleSubmit(save)()
          .catch(error => appToast.error(failureText(error, '保存任务失败')))
      }
      footer={
        !loading && (
          <>
            <Button disabled={isSubmitting} onClick={onCancel}>
              取消
            </Button>
            <Button type="submit" variant="primary" loading={isSubmitting}>
              保存任务
            </Button>
          </>
        )
      }
    >
      <DialogLoadingBoundary loading={loading} label="正在加载数字伙伴列表...">
        <div className="flex flex-col gap-5">
          <Section title="基本信息">
            <div className="grid grid-cols-2 gap-3">
              <FormRow label="任务名称" required error={errors.taskName?.message}>
                <Input
                  {...form.register('taskName')}
                  autoFocus
                  maxLength={MAX_TASK_NAME}
                  placeholder="例如：每日早间资讯汇总"
                />
              </FormRow>
              <FormRow label="执行数字伙伴" required error={errors.wkpCode?.message}>
                <Select
                  placeholder="请选择数字伙伴"
                  disabled={disableWkpSelect}
                  options={partners.map(partner => ({ value: partner.wkpCode, label: partner.wkpName }))}
                  value={wkpCode}
                  onValueChange={code => {
                    // Apps are listed per partner, so a new partner empties the app and its
                    // parameters. This also takes away the notice about a removed app.
                    form.setValue('wkpCode', code, { shouldValidate: true })
                    chooseApp('')
                  }}
                />
              </FormRow>
            </div>
          </Section>
          <Section title="执行类型">
            <TargetTypeField
              value={targetType}
              onValueChange={type => {
                // Both targets keep what was entered, so switching there and back loses neither
                // the prompt nor the configured parameters. Errors are cleared because they speak
                // of a field that was required under the previous type.
                form.setValue('targetType', type)
                form.clearErrors(['appCode', 'prompt'])
              }}
            />
            {targetType === 'prompt' ? (
              <FormRow
                label="提示词内容"
                required
                error={errors.prompt?.message}
                action={<span className="text-muted-foreground text-xs tabular-nums">{prompt.length} 字</span>}
              >
                <Textarea
                  {...form.register('prompt')}
                  rows={4}
                  placeholder="请输入定时触发时自动发送给该数字伙伴的提示词指令..."
                  className="max-h-48"
                />
              </FormRow>
            ) : (
              <>
                <FormRow label="选择应用" required error={errors.appCode?.message}>
                  <Select
                    placeholder={wkpCode ? '请选择需要调度的应用' : '请先选择数字伙伴'}
                    disabled={!wkpCode}
                    options={(apps ?? []).map(({ appCode, appName, appVersion }) => ({
                      value: appCode,
                      label: appVersion ? `${appName} · ${appVersion}` : appName,
                    }))}
                    value={appCode}
                    onValueChange={code => chooseApp(code)}
                  />
                </FormRow>
                {appIsGone && <MissingAppNotice />}
                <RunParamsRow key={appCode} appCode={appCode} value={runParams} onChange={setRunParams} />
              </>
            )}
          </Section>
          <Section title="触发策略">
            <FrequencyField value={frequency} onChange={setFrequency} />
          </Section>
          <FormRow
            layout="beside"
            label="启用此定时任务"
            help="开启后定时器将自动装载并按计划运行；关闭后保持任务配置但暂停触发"
          >
            <Switch checked={enabled} onCheckedChange={on => form.setValue('enabled', on)} />
          </FormRow>
          {targetType === 'app' && (
            <FormRow
              layout="beside"
              label="数字伙伴繁忙时排队运行"
              help="若触发时数字伙伴正在执行其他任务，开启后进入排队等待，关闭则直接跳过本次"
            >
              <Switch checked={queueEnabled} onCheckedChange={on => form.setValue('queueEnabled', on)} />
            </FormRow>
          )}
        </div>
      </DialogLoadingBoundary>
    </Dialog>
  )
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="flex flex-col gap-3">
    <h3 className="-mb-1 font-medium text-muted-foreground text-xs">{title}</h3>
    {children}
  </section>
)
