/*
 * Holds the rules for input variables that the dialogs share: which controls fit a data type, how
 * variables are sorted and moved, and how a default stays consistent with its choices. The
 * functions return new arrays and objects and leave storing them to their callers. For the
 * settings dialog, workingCopyOf makes a copy, withControlType and withOptions derive changed
 * ones, and withEditedInputs merges the copies into a list that may have changed meanwhile. The
 * add and edit dialog uses inputConfigFor instead, which builds settings from a variable's new
 * fields.
 */
import {
  type AppInputConfig,
  buildDefaultTaskInputConfig,
  type GlobalParam,
  parseStringArray,
  resolveInputConfig,
  serializeGlobalParamValue,
} from '../../../../common/run-params'
import { isNodeBound } from '../../model/input-variables'

type DataType = GlobalParam['dataType']

export const DATA_TYPE_LABELS: Record<DataType, string> = {
  text: '文本',
  number: '数值',
  boolean: '布尔',
  dict: '字典',
  list: '列表',
}

/**
 * A dict keeps its label for display but isn't offered as the type of an input.
 */
export const INPUT_DATA_TYPE_OPTIONS = Object.entries(DATA_TYPE_LABELS)
  .filter(([value]) => value !== 'dict')
  .map(([value, label]) => ({ value, label }))

const TEXT_CONTROLS = [
  { value: 'input', label: '输入框' },
  { value: 'textarea', label: '多行输入框' },
  { value: 'file', label: '文件选择器' },
  { value: 'folder', label: '文件夹选择器' },
  { value: 'single-select', label: '单选下拉框' },
  { value: 'date', label: '日期选择器' },
  { value: 'time', label: '时间选择器' },
  { value: 'password', label: '密码输入框' },
]

/**
 * Types that are missing here, such as text, fall back to TEXT_CONTROLS in controlOptionsFor.
 */
const CONTROL_OPTIONS: Partial<Record<DataType, typeof TEXT_CONTROLS>> = {
  number: [{ value: 'number', label: '数字输入框' }],
  boolean: [
    { value: 'checkbox', label: '复选框' },
    { value: 'switch', label: '开关' },
  ],
  list: [{ value: 'multi-select', label: '多选下拉框' }],
}

export const controlOptionsFor = (dataType: DataType) => CONTROL_OPTIONS[dataType] ?? TEXT_CONTROLS

export const hasOptions = (controlType: string) => controlType === 'single-select' || controlType === 'multi-select'

export const isInput = ({ varType }: GlobalParam) => varType === 'input'

/** The declared variables first, then those of the flow. */
export const sortParamsForDisplay = (params: readonly GlobalParam[]) =>
  params.toSorted((first, second) => Number(isNodeBound(first)) - Number(isNodeBound(second)))

/**
 * The id is taken out before it is put back, so toIndex counts in the shortened list: moving 0 to
 * 2 in a, b, c leaves b, c and then gives b, c, a.
 */
export function reorderIdsByIndex(ids: readonly string[], fromIndex: number, toIndex: number): string[] {
  const moved = ids[fromIndex]
  // A step past either end finds no id and returns an equal copy.
  if (moved === undefined || ids[toIndex] === undefined) return [...ids]
  return ids.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, moved)
}

/**
 * Existing choices stay in front as they are; new values follow unless empty or already there.
 * Existing a, b with values b, c, c give a, b, c.
 */
const mergeUniqueOptions = (existing: readonly string[] = [], values: readonly string[]) => [
  ...existing,
  ...new Set(values.filter(value => value !== '' && !existing.includes(value))),
]

/** The settings of a variable that was added or edited. Its default is always among its choices. */
export function inputConfigFor(
  param: Pick<GlobalParam, 'name' | 'dataType' | 'defaultValue'>,
  before?: GlobalParam,
): AppInputConfig {
  const base = buildDefaultTaskInputConfig(param)
  // The choices are split off so that a control without choices ends up with none, even if the
  // earlier one had some.
  const { options: oldOptions, ...old } = before?.inputConfig ?? base
  // The chosen control survives only while the data type stays the same, since another type may
  // not offer it. A new variable and any list take the control of the base settings.
  const keepsKind = before?.dataType === param.dataType && param.dataType !== 'list'
  const config = { ...old, controlType: keepsKind ? old.controlType : base.controlType }
  if (!hasOptions(config.controlType)) return config
  // A multi-select default counts item by item, a single-select one as one trimmed string. An
  // empty string is then left out by mergeUniqueOptions.
  const defaults =
    config.controlType === 'multi-select' ? parseStringArray(param.defaultValue) : [param.defaultValue.trim()]
  return { ...config, options: mergeUniqueOptions(oldOptions, defaults) }
}

/** A variable's settings while the dialog is open. */
export type WorkingCopy = AppInputConfig & { defaultValue: string }

export const workingCopyOf = (param: GlobalParam): WorkingCopy => ({
  ...resolveInputConfig(param),
  defaultValue: param.defaultValue ?? '',
})

/**
 * Switching discards the default, as a value made for the old control may not suit the new one; a
 * multi-select starts from an empty JSON list. Choices carry over to a select control and are
 * dropped for the others.
 */
export const withControlType = ({ options = [], ...copy }: WorkingCopy, controlType: string): WorkingCopy => ({
  ...copy,
  controlType,
  defaultValue: controlType === 'multi-select' ? '[]' : '',
  ...(hasOptions(controlType) && { options }),
})

/** What is no choice any more leaves the default. */
export function withOptions(copy: WorkingCopy, options: string[]): WorkingCopy {
  // With choices a and c, a single default b becomes empty, and a multi-select default of a and b
  // shrinks to a.
  const isChoice = (item: string) => options.includes(item)
  const single = isChoice(copy.defaultValue) ? copy.defaultValue : ''
  const several = JSON.stringify(parseStringArray(copy.defaultValue).filter(isChoice))
  return { ...copy, options, defaultValue: copy.controlType === 'multi-select' ? several : single }
}

export interface EditedInput {
  /** As it was when the dialog opened. */
  param: GlobalParam
  copy: WorkingCopy
}

/** The variables with the dialog's settings, in its order. A default that wasn't changed there stays as it is now. */
export function withEditedInputs(params: readonly GlobalParam[], edited: readonly EditedInput[]): GlobalParam[] {
  // Entries are taken out as they are matched, so what remains at the end are inputs the dialog
  // didn't know of.
  const inputs = new Map(params.filter(isInput).map(param => [param.id, param]))
  const ordered = edited.flatMap(({ param, copy: { defaultValue, ...inputConfig } }) => {
    const now = inputs.get(param.id)
    inputs.delete(param.id)
    // The variable has left the task since the dialog opened, so its edits are dropped and don't
    // revive it.
    if (!now) return []
    const typed = param.dataType === 'number' ? serializeGlobalParamValue('number', defaultValue) : defaultValue
    // The comparison is with the snapshot, not with the current entry. Opened with a while the
    // store now has b, an untouched default keeps b, but a typed c wins.
    const value = defaultValue === param.defaultValue ? now.defaultValue : typed
    // Apart from the default, the value and the settings, everything comes from the current entry,
    // so a newer name isn't undone.
    return { ...now, defaultValue: value, value, inputConfig }
  })
  // Variables that aren't inputs go first, and inputs that appeared while the dialog was open go
  // last and aren't lost.
  return [...params.filter(param => !isInput(param)), ...ordered, ...inputs.values()]
}
