import { ParamControl } from '../../../shell/forms/param-control'
import { FormRow } from '../../../ui'
import type { EditedInput } from './variable-rules'

/** For kinds that are chosen, not typed. */
export const CHOICE_HINTS: Record<string, string> = {
  date: '请选择日期',
  time: '请选择时间',
  'single-select': '请选择',
  'multi-select': '请选择',
  file: '请选择文件',
  folder: '请选择文件夹',
}

/** The variable as the form of a run will show it. It holds no value and takes none. */
export const PreviewControl = ({ param, copy }: EditedInput) =>
  !copy.hidden && (
    <div inert>
      <FormRow label={copy.displayName || param.name} required={copy.required} help={copy.description}>
        <ParamControl
          controlType={copy.controlType}
          options={copy.options}
          placeholder={copy.placeholder || CHOICE_HINTS[copy.controlType]}
          value=""
          onChange={() => {}}
        />
      </FormRow>
    </div>
  )
