export interface RunConfig {
  /** The result file's format. */
  outputFormat: string
  /** The folder for results; empty for the usual place. */
  savePath: string
  browserEngine: BrowserEngine
  /** The browser program; the installed Chrome unless given. */
  browserPath?: string | null
  /** The browser's profile folder; the partner's own unless given. */
  userDir?: string | null
}

export type BrowserEngine = 'playwright' | 'drissionpage'

export const DEFAULT_BROWSER_ENGINE: BrowserEngine = 'playwright'

export const DEFAULT_RUN_CONFIG: Readonly<RunConfig> = {
  outputFormat: 'csv',
  savePath: '',
  browserEngine: DEFAULT_BROWSER_ENGINE,
}

/** Older apps write the engine's name in several ways. */
export function normalizeBrowserEngine(value: unknown): BrowserEngine {
  const name = String(value ?? '').trim()
  return /^(drissionpage|drission|dp)$/i.test(name.replace(/[-_]/g, '')) ? 'drissionpage' : DEFAULT_BROWSER_ENGINE
}

/** A value that whoever starts an app supplies for the run. */
export interface GlobalParam {
  /** "node-input:", the node's uid, a colon and the field's name for a bound one. */
  id: string
  /** Unique in the app: callers fill values by name. */
  name: string
  dataType: 'text' | 'number' | 'boolean' | 'list' | 'dict'
  defaultValue: string
  value: string
  varType: string
  binding?: GlobalParamBinding
  inputConfig?: AppInputConfig
  /** The user has picked this file himself, in a form. What an app's author or an agent says of it doesn't count. */
  isPicked?: boolean
}

/** The field of the flow that takes the value. */
export interface GlobalParamBinding {
  source: 'node'
  nodeUid: string
  nodeId: number
  nodeName: string
  field: 'links' | 'value' | 'textList' | 'exitCount'
  paramType: 'text' | 'int'
  desc: string
  exampleValue: string | number
}

/** How a form asks for the value. */
export interface AppInputConfig {
  displayName: string
  description: string
  controlType: string
  placeholder: string
  required: boolean
  hidden: boolean
  options?: string[]
}

export interface StructuredRunParams {
  runConfig: RunConfig
  globalParams: GlobalParam[]
}

/** Older documents keep the run configuration, or parts of it, beside `runConfig`. */
interface RunConfigDocument extends Partial<Omit<RunConfig, 'browserEngine'>> {
  runConfig?: Partial<RunConfig> | null
  browserEngine?: string | null
  browser_engine?: string | null
}

/** The run configuration that an app's document describes. */
export function buildRunConfig(schema: RunConfigDocument): RunConfig {
  const own = schema.runConfig ?? {}
  const built: RunConfig = {
    outputFormat: own.outputFormat || schema.outputFormat || DEFAULT_RUN_CONFIG.outputFormat,
    savePath: own.savePath || schema.savePath || DEFAULT_RUN_CONFIG.savePath,
    browserEngine: normalizeBrowserEngine(own.browserEngine ?? schema.browserEngine ?? schema.browser_engine),
  }
  for (const field of ['browserPath', 'userDir'] as const) {
    const holder = [own, schema].find(part => field in part)
    if (holder) built[field] = holder[field]
  }
  return built
}

/** Whether somebody chose the value. One that only repeats the author's default follows it when the app is edited. */
export const isOwnValue = ({ value, defaultValue, isPicked }: Partial<GlobalParam>): boolean =>
  isPicked === true || defaultValue === undefined || value !== defaultValue

/** Lays values that were stored earlier over an app's present parameters. Those that the app has dropped go. */
export function mergeRunParams(template: StructuredRunParams, stored: StoredRunParams): StructuredRunParams {
  const runConfig = { ...template.runConfig, ...stored.runConfig }
  return {
    runConfig: { ...runConfig, browserEngine: normalizeBrowserEngine(runConfig.browserEngine) },
    globalParams: (template.globalParams ?? []).map(param => {
      const saved = stored.globalParams?.findLast(({ id }) => id === param.id)
      return saved && isOwnValue(saved)
        ? { ...param, value: saved.value, ...(saved.isPicked && { isPicked: true }) }
        : param
    }),
  }
}

/** The control of a variable whose settings name none. */
export const DEFAULT_CONTROL: Readonly<Partial<Record<GlobalParam['dataType'], string>>> = {
  text: 'input',
  number: 'number',
  boolean: 'checkbox',
  list: 'multi-select',
}

/** Variables keep their values as texts, whatever their type. */
export function serializeGlobalParamValue(dataType: GlobalParam['dataType'], value: unknown): string {
  if (value == null) return ''
  if (dataType === 'number') return String(readNumber(String(value)) ?? '')
  if (dataType === 'boolean') return String(readBoolean(String(value)) ?? '')
  if (dataType === 'list') return JSON.stringify(Array.isArray(value) ? value.map(String) : [])
  return String(value)
}

/** Nothing for a text that is no value of the type. */
export function parseStoredGlobalParamValue(
  dataType: GlobalParam['dataType'],
  text: string | null | undefined,
): string | number | boolean | string[] | undefined {
  if (text == null) return undefined
  if (dataType === 'number') return readNumber(String(text))
  if (dataType === 'boolean') return readBoolean(text)
  return dataType === 'list' ? parseStringArray(text) : text
}

const readNumber = (text: string) => (text.trim() !== '' && Number.isFinite(Number(text)) ? Number(text) : undefined)

const readBoolean = (text: string) => (text === 'true' ? true : text === 'false' ? false : undefined)

/** The items of a stored list; none for any other text. */
export function parseStringArray(text: string | null | undefined): string[] {
  try {
    const list: unknown = JSON.parse(text ?? '')
    return Array.isArray(list) ? list.map(String) : []
  } catch {
    return []
  }
}

export const buildDefaultTaskInputConfig = ({
  name,
  dataType,
  defaultValue,
}: Pick<GlobalParam, 'name' | 'dataType' | 'defaultValue'>): AppInputConfig => ({
  displayName: name,
  description: '',
  controlType: DEFAULT_CONTROL[dataType] ?? 'input',
  placeholder: '',
  required: true,
  hidden: false,
  ...(dataType === 'list' && { options: parseStringArray(defaultValue) }),
})

/** How a form asks for the variable: its own settings, and the usual ones where it has none. */
export function resolveInputConfig(param: GlobalParam): AppInputConfig {
  const config = { ...buildDefaultTaskInputConfig(param), ...param.inputConfig }
  const { name, binding } = param
  // A step's variable has a name for programs, such as "urlList_0". People know the step.
  if (!binding || config.displayName !== name) return config
  return { ...config, displayName: binding.nodeName || name, description: config.description || binding.desc }
}

export const isPasswordParam = ({ inputConfig }: GlobalParam): boolean => inputConfig?.controlType === 'password'

/** For the cloud's record of an app, which is not enciphered as its flow is. */
export const withoutPasswords = (params: readonly GlobalParam[]): GlobalParam[] =>
  params.map(param => {
    if (!isPasswordParam(param)) return param
    const { binding } = param
    return { ...param, value: '', defaultValue: '', ...(binding && { binding: { ...binding, exampleValue: '' } }) }
  })

/** Older documents and stored run parameters keep the settings in a list of their own, `appInputConfigs`. */
export type LegacyInputConfig = AppInputConfig & { varId: string }

const INPUT_SETTINGS = ['displayName', 'description', 'controlType', 'placeholder', 'required', 'hidden', 'options']

/** Moves such settings into their variables. A variable's own settings win. */
export function mergeLegacyInputConfigs(
  params: GlobalParam[],
  legacy: readonly LegacyInputConfig[] | null | undefined,
): GlobalParam[] {
  if (!legacy?.length) return params
  return params.map(param => {
    const entry = legacy.find(({ varId }) => varId === param.id)
    if (!entry) return param
    // A setting that the entry lacks must stay absent, or it would hide the usual one.
    const settings = Object.entries(entry).filter(([key, value]) => INPUT_SETTINGS.includes(key) && value !== undefined)
    return { ...param, inputConfig: { ...Object.fromEntries(settings), ...param.inputConfig } as AppInputConfig }
  })
}

/** An empty text is a value; only a missing one takes the default. */
export const getGlobalParamValue = (param: GlobalParam): string =>
  toValueText(param, param.value ?? param.defaultValue ?? '')

export function isEmptyGlobalParamValue(value: string, controlType: string): boolean {
  if (controlType === 'checkbox' || controlType === 'switch') return false
  return controlType === 'multi-select' ? parseStringArray(value).length === 0 : value.trim() === ''
}

export function getGlobalParamError(param: GlobalParam): string | undefined {
  const { required, controlType, displayName } = resolveInputConfig(param)
  const isMissing = required && isEmptyGlobalParamValue(getGlobalParamValue(param), controlType)
  return isMissing ? `${displayName || param.name} 为必填项` : undefined
}

export const normalizeRunConfig = (config?: Partial<RunConfig> | null): RunConfig => ({
  ...config,
  outputFormat: config?.outputFormat || DEFAULT_RUN_CONFIG.outputFormat,
  savePath: config?.savePath || DEFAULT_RUN_CONFIG.savePath,
  browserEngine: normalizeBrowserEngine(config?.browserEngine),
})

/** Run parameters as any version has stored them. */
export interface StoredRunParams {
  runConfig?: Partial<RunConfig>
  globalParams?: GlobalParam[]
  appInputConfigs?: LegacyInputConfig[]
}

/** Members that are not known here are carried along. */
export const normalizeRunParamsData = ({ appInputConfigs, ...data }: StoredRunParams): StructuredRunParams => ({
  ...data,
  runConfig: normalizeRunConfig(data.runConfig),
  globalParams: mergeLegacyInputConfigs(Array.isArray(data.globalParams) ? data.globalParams : [], appInputConfigs),
})

/** Agents store plain values by name, without a run configuration or a list of variables. */
export const isFlatRunParams = ({ runConfig, globalParams }: StoredRunParams): boolean =>
  !Array.isArray(globalParams) && (typeof runConfig !== 'object' || runConfig === null)

/** As `mergeRunParams`, for stored values of either form. */
export function applyStoredRunParams(template: StructuredRunParams, stored: StoredRunParams): StructuredRunParams {
  if (!isFlatRunParams(stored)) return mergeRunParams(template, stored)
  const values = new Map<string, unknown>(Object.entries(stored))
  return {
    runConfig: template.runConfig,
    globalParams: template.globalParams.map(param => {
      const value = values.get(param.name.trim())
      return value == null ? param : { ...param, value: toValueText(param, value) }
    }),
  }
}

/** Agents also store numbers and lists. A text variable keeps several values, such as addresses, one in each line. */
function toValueText({ dataType }: GlobalParam, value: unknown): string {
  if (Array.isArray(value) && dataType === 'text') return value.join('\n')
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}
