/*
 * Lets a user say what a scheduled task runs, a prompt or an app, and set the app's run
 * parameters. The type picker and the notice merely show what they are given. The parameter row
 * loads the app's template when its button is pressed, fills a private copy from it and the stored
 * value, and hands the copy to its parent on confirming. The parent thus owns the value, and the
 * row owns the draft until then.
 */
import { CircleCheck, Settings, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import {
  applyStoredRunParams,
  isFlatRunParams,
  normalizeRunParamsData,
  type StoredRunParams,
  type StructuredRunParams,
} from '../../../common/run-params'
import { appToast } from '../../shell/feedback/toast'
import { Button, RadioGroup } from '../../ui'
import { AppRunParams } from '../run-params/app-run-params'
import { loadRunTemplate } from '../run-params/run-template'

const TARGET_TYPES = [
  { value: 'prompt', label: '提示词', description: '触发时新建独立会话，自动发送提示词指令' },
  { value: 'app', label: '应用', description: '调用绑定的自动化应用并注入指定运行参数' },
] as const

export const TargetTypeField = (props: {
  value: 'app' | 'prompt'
  onValueChange: (type: 'app' | 'prompt') => void
}) => (
  <RadioGroup
    {...props}
    aria-label="执行类型"
    options={TARGET_TYPES}
    className="grid grid-cols-2 gap-3 *:relative *:rounded-lg *:border *:px-3 *:py-2.5 *:has-aria-checked:border-brand *:has-aria-checked:bg-brand/3 [&_label]:after:absolute [&_label]:after:inset-0"
  />
)

export const MissingAppNotice = () => (
  <p role="alert" className="flex items-center gap-2 rounded-md bg-warning/11 px-3 py-1.5 text-warning-text">
    <TriangleAlert className="size-4 shrink-0" />
    原应用已被移除，请重新选择应用并重新配置运行参数
  </p>
)

interface RunParamsRowProps {
  appCode: string
  value: StoredRunParams | undefined
  onChange: (value: StructuredRunParams) => void
}

/** The task's run parameters. The dialog edits a copy, which becomes the task's on confirming. One row serves one app. */
export function RunParamsRow({ appCode, value, onChange }: RunParamsRowProps) {
  const [loading, setLoading] = useState(false)
  // Doubles as the open state of the dialog: it is shown while a copy exists, so cancelling and
  // confirming both close it by clearing this.
  const [copy, setCopy] = useState<StructuredRunParams>()
  const open = async () => {
    setLoading(true)
    const { template } = await loadRunTemplate(appCode)
    setLoading(false)
    // A template wins, with the stored value applied where there is one. Without a template the
    // dialog still opens for no value, for `{}` or for a structured value, since none of these
    // needs names matched to definitions. A filled flat record brings the warning instead, and the
    // parent's value stays as it was.
    if (template) setCopy(value ? applyStoredRunParams(template, value) : template)
    else if (!value || Object.keys(value).length === 0 || !isFlatRunParams(value))
      setCopy(normalizeRunParamsData(value ?? {}))
    // Values by name alone: only the template tells which is a password, and where each belongs.
    else appToast.warning('暂时无法读取应用的参数定义，已保留原有运行参数')
  }
  return (
    <div className="flex items-center gap-3 rounded-lg bg-foreground-3 px-3 py-2.5">
      {value ? <CircleCheck className="size-4 text-success" /> : <Settings className="size-4 text-muted-foreground" />}
      <div className="flex-1">
        <p className="font-medium">{value ? '运行参数已配置' : '运行参数未配置'}</p>
        <p className="text-muted-foreground text-xs">
          {!appCode ? '请先选择上方应用' : value ? '运行参数将随此定时任务一同保存' : '应用执行需要完整的运行参数'}
        </p>
      </div>
      <Button size="sm" variant={value ? 'plain' : 'primary'} disabled={!appCode} loading={loading} onClick={open}>
        {value ? '修改参数' : '配置参数'}
      </Button>
      {copy && (
        <AppRunParams
          title="配置运行参数"
          okText="保存参数"
          runParamsData={copy}
          onChangeRunParamsData={setCopy}
          onCancel={() => setCopy(undefined)}
          onConfirm={() => {
            // The parent takes the draft before it is dropped. What it gets is structured, even
            // where the value that came in was flat.
            onChange(copy)
            setCopy(undefined)
          }}
        />
      )}
    </div>
  )
}
