/*
 * Renders a controlled dialog for an app's input parameters and its output format. The record
 * comes in through props, and each edit goes out as a whole new record through
 * onChangeRunParamsData. The only state kept here is whether a field has been left. Which
 * parameters show, and whether the form may be confirmed, is worked out from the record on each
 * render.
 */
import { CircleHelp } from 'lucide-react'
import { useState } from 'react'
import {
  type GlobalParam,
  getGlobalParamError,
  getGlobalParamValue,
  normalizeRunConfig,
  resolveInputConfig,
  type StructuredRunParams,
} from '../../../common/run-params'
import { ParamControl } from '../../shell/forms/param-control'
import { Button, Dialog, DialogLoadingBoundary, FormRow, IconButton, Select } from '../../ui'

const OUTPUT_FORMATS = [
  { value: 'csv', label: 'CSV' },
  { value: 'xlsx', label: 'Excel (XLSX)' },
  { value: 'json', label: 'JSON' },
]

export interface AppRunParamsProps {
  /** The record is still being prepared. */
  loading?: boolean
  /**
   * Keeps a second submit from calling onConfirm while the first is under way.
   */
  submitting?: boolean
  runParamsData: StructuredRunParams | null | undefined
  /**
   * Gets the full record, untouched parameters included. The caller must pass it back as
   * runParamsData for the edit to show.
   */
  onChangeRunParamsData: (next: StructuredRunParams) => void
  onConfirm: () => void
  /**
   * Called by the cancel button and by the dialog's onOpenChange. The dialog is open for as long
   * as it is mounted, so the caller has to remove it.
   */
  onCancel: () => void
  title?: string
  okText?: string
}

/** Asks for an app's inputs. The record is the caller's, and so is what confirming means. */
export function AppRunParams({
  loading = false,
  submitting = false,
  runParamsData,
  onChangeRunParamsData,
  onConfirm,
  onCancel,
  title = '启动应用',
  okText = '开始运行',
}: AppRunParamsProps) {
  // A null record stands for no inputs and default run settings, so the dialog can open before the
  // caller has one.
  const record = runParamsData ?? { runConfig: normalizeRunConfig(), globalParams: [] }
  const runConfig = normalizeRunConfig(record.runConfig)
  // Hidden inputs and parameters that aren't inputs are left out of the form and of the check
  // below, but they stay in record.globalParams and are handed on with the rest.
  const shown = record.globalParams.filter(param => param.varType === 'input' && !resolveInputConfig(param).hidden)
  const isComplete = !loading && !shown.some(getGlobalParamError)
  const setValue = (changed: GlobalParam, value: string) => {
    // Spreading false adds nothing, so only a file parameter gets isPicked.
    const next = { ...changed, value, ...(resolveInputConfig(changed).controlType === 'file' && { isPicked: true }) }
    // The parameter is found by identity, which works because filter passes on the record's own
    // objects. A copy made for display would match nothing here, and the edit would be lost.
    const globalParams = record.globalParams.map(param => (param === changed ? next : param))
    onChangeRunParamsData({ ...record, globalParams })
  }
  // The condition in onSubmit doesn't lean on the disabled button: while loading there is no
  // footer at all, and isComplete is false.
  return (
    <Dialog
      open
      onOpenChange={onCancel}
      dismissible={false}
      width={620}
      title={title}
      description="配置全局输入参数和应用运行输出。"
      onSubmit={() => isComplete && !submitting && onConfirm()}
      footer={
        !loading && (
          <>
            <Button onClick={onCancel}>取消</Button>
            <Button type="submit" variant="primary" disabled={!isComplete} loading={submitting}>
              {okText}
            </Button>
          </>
        )
      }
    >
      <DialogLoadingBoundary loading={loading} label="正在加载运行参数">
        <div className="flex flex-col gap-4">
          {shown.map(param => (
            <ParamField key={param.id} param={param} onChange={value => setValue(param, value)} />
          ))}
          <FormRow label="输出格式">
            <Select
              options={OUTPUT_FORMATS}
              value={runConfig.outputFormat}
              onValueChange={outputFormat =>
                onChangeRunParamsData({ ...record, runConfig: { ...runConfig, outputFormat } })
              }
            />
          </FormRow>
        </div>
      </DialogLoadingBoundary>
    </Dialog>
  )
}

/** An error disables the confirm button, so it has to show without a press on it: once the field was left. */
function ParamField({ param, onChange }: { param: GlobalParam; onChange: (value: string) => void }) {
  // React's onBlur bubbles, so the wrapper hears its control. Once set, this stays set: a required
  // field that starts empty shows no error until it is left, and from then on the error follows
  // the value.
  const [wasLeft, setWasLeft] = useState(false)
  const { displayName, description, controlType, placeholder, required, options } = resolveInputConfig(param)
  const label = displayName || param.name
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears that the focus has left its field.
    <div onBlur={() => setWasLeft(true)}>
      <FormRow
        label={label}
        required={required}
        error={wasLeft && getGlobalParamError(param)}
        action={
          description && (
            <IconButton
              size="xs"
              label={`${label}说明`}
              tooltip={description}
              tooltipSide="right"
              icon={<CircleHelp />}
              className="-my-0.5 -ml-1 mr-auto"
            />
          )
        }
      >
        <ParamControl
          controlType={controlType}
          placeholder={placeholder}
          options={options}
          value={getGlobalParamValue(param)}
          onChange={onChange}
        />
      </FormRow>
    </div>
  )
}
