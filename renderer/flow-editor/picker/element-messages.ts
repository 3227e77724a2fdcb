import { z } from 'zod'
import type { PickerAction } from '../../../common/apps/designer-messages'
import { type CollectDataParam, LoopType, OptionType, type TaskFlowNode } from '../../../common/apps/task-document'
import { cutText } from '../../../common/cut-text'
import { flowStore } from '../model/flow-store'
import { enhanceCollectDataParam, exampleOf, fieldNamesOf, fieldsOf, freeName } from '../model/node-rules'
import { taskStore } from '../model/task-store'
import { findNodeById, type InsertPosition, loopsAround } from '../model/tree'

const PickedField = z
  .looseObject({
    name: z.string(),
    nodeType: z.number(),
    contentType: z.number(),
    relative: z.boolean(),
    relativeXPath: z.string(),
    iframe: z.boolean(),
    allXPaths: z.array(z.string()),
    exampleValues: z.array(z.looseObject({ num: z.number(), value: z.string() })),
  })
  .partial()

const ElementMessage = z
  .object({
    xpath: z.string(),
    allXPaths: z.array(z.string()),
    useLoop: z.boolean(),
    iframe: z.boolean(),
    history: z.number(),
    tabIndex: z.number(),
    url: z.string(),
    links: z.string(),
    value: z.string(),
    isPassword: z.boolean(),
    optionMode: z.number(),
    optionValue: z.string(),
    content: z.string(),
    loopType: z.enum(LoopType),
    part: z.string(),
    isLoopAround: z.boolean(),
    pathList: z.union([z.array(z.string()), z.string()]),
    parameters: z.array(PickedField),
    lastAction: z.string(),
  })
  .partial()
type ElementMessage = z.infer<typeof ElementMessage>

const extractParams = (message: ElementMessage) => ({
  xpath: message.xpath ?? '',
  allXPaths: message.allXPaths ?? [],
  useLoop: message.useLoop ?? false,
  iframe: message.iframe ?? false,
  history: message.history ?? 1,
  tabIndex: message.tabIndex ?? 0,
})

const extractLoopParams = ({ loopType, pathList, value }: ElementMessage) => ({
  ...(loopType !== undefined && { loopType }),
  ...(pathList && { pathList: Array.isArray(pathList) ? pathList.join('\n') : pathList }),
  ...(value !== undefined && { textList: value }),
})

function addStep(option: OptionType, message: ElementMessage, parameters?: Record<string, unknown>) {
  const step = flowStore.addElement(option, { ...extractParams(message), ...parameters })
  // Left open, it would take the fields that are picked next, and read them before this step has led to their page.
  if (flowStore.selectedNode?.option === OptionType.COLLECT_DATA) flowStore.setSelectedNode(step.index)
  return step
}

/** None for the items of the loop around: each of them would be done as often as there are items. */
function addListLoop(title: string, message: ElementMessage, unlessTold?: Record<string, unknown>) {
  if (!message.isLoopAround) addLoop(title, message, unlessTold)
}

/** The next step goes into it. */
function addLoop(title: string, message: ElementMessage, unlessTold?: Record<string, unknown>) {
  const loop = addStep(OptionType.LOOP, message, { ...unlessTold, ...extractLoopParams(message) })
  flowStore.updateNodeTitle(loop.index, title)
  return loop
}

const ON_THE_ITEM = { useLoop: true, xpath: '', allXPaths: [] }
/** What was picked may be only a part of each item. */
const inTheItem = ({ part = '' }: ElementMessage) => ({ ...ON_THE_ITEM, xpath: part })
/** Where `useLoop` means the loop's text, the path has a sign of its own. */
const besideText = ({ useLoop = false }: ElementMessage) => ({ useLoop: false, relative: useLoop })
const TITLE_LENGTH = 15

const HANDLERS: Record<PickerAction, (message: ElementMessage) => void> = {
  openPage(message) {
    const { url = 'about:blank', links } = message
    addStep(OptionType.OPEN_PAGE, message, { url, links: links || url })
    if (!taskStore.state.url) taskStore.setUrl(url)
  },
  singleClick: message => addStep(OptionType.CLICK_ELEMENT, message),
  mouseMove: message => addStep(OptionType.MOUSE_MOVE, message),
  inputText(message) {
    const { value = '', isPassword } = message
    addStep(OptionType.INPUT_TEXT, message, { value, ...(isPassword && { isPassword }), ...besideText(message) })
  },
  changeOption(message) {
    const { optionMode = 0, optionValue = '' } = message
    addStep(OptionType.CHANGE_OPTION, message, { optionMode, optionValue, ...besideText(message) })
  },
  batchInputText(message) {
    const loop = addLoop('循环输入文字', message, { loopType: LoopType.TEXT_LIST })
    addStep(OptionType.INPUT_TEXT, message, { useLoop: true })
    flowStore.setSelectedNode(loop.index)
  },
  loopMouseMove(message) {
    addListLoop('循环移动到每个元素', message)
    addStep(OptionType.MOUSE_MOVE, message, inTheItem(message))
  },
  loopClickSingle(message) {
    const content = message.content?.trim() ?? ''
    const shown = content.length > TITLE_LENGTH ? `${cutText(content, TITLE_LENGTH)}...` : content
    const loop = addLoop(shown ? `循环点击：${shown}` : '循环点击单个元素', message)
    addStep(OptionType.CLICK_ELEMENT, message, ON_THE_ITEM)
    // What is picked next happens on each page, before the click leads on.
    flowStore.setInsertPosition(loop.id, -1)
  },
  loopClickEvery(message) {
    addListLoop('循环点击每个元素', message, { loopType: LoopType.UNFIXED_ELEMENT_LIST })
    addStep(OptionType.CLICK_ELEMENT, message, { ...inTheItem(message), newTab: 1 })
  },
  loopClickNextPage: handleLoopClickNextPage,
  singleCollect: message => handleCollectData(message, false),
  multiCollectNoPattern: message => handleCollectData(message, false),
  multiCollectWithPattern(message) {
    addListLoop('循环采集数据', message)
    handleCollectData(message, true)
  },
}

const isPickerAction = (type: string): type is PickerAction => Object.hasOwn(HANDLERS, type)

/** Makes steps of what the user picked in Chrome. A message that doesn't fit changes nothing. */
export function handleAddElement(type: string, frame: unknown) {
  if (!isPickerAction(type)) return console.warn('[WS] Unknown message type:', type)
  const { data } = ElementMessage.safeParse(frame)
  if (data) HANDLERS[type](data)
  else console.warn('[WS] Malformed message of type:', type)
}

/** The loop that the user has just filled moves into the new one, ahead of the click that turns the page. */
function handleLoopClickNextPage(message: ElementMessage) {
  const { nodeList, insertPosition } = flowStore.state
  const wraps = message.lastAction
    ? message.lastAction.includes('WithLoop')
    : findNodeById(nodeList, insertPosition.parentId)?.option === OptionType.LOOP
  const around = loopsAround(nodeList, insertPosition.parentId)
  // Steps inside it may have led to another tab, and to loops of that page.
  const ofThisTab = around.find(({ parameters }) => parameters.tabIndex === (message.tabIndex ?? 0))
  const oldLoop = (wraps && (ofThisTab ?? around[0])) || listBefore(nodeList, insertPosition)
  if (oldLoop) flowStore.setInsertPosition(oldLoop.parentId, oldLoop.position ?? -1)

  const loop = addLoop('循环点击下一页', message, {
    loopType: LoopType.SINGLE_ELEMENT,
    exitCount: 0,
    exitElement: message.xpath || '//body',
  })
  addStep(OptionType.CLICK_ELEMENT, message, ON_THE_ITEM)
  if (oldLoop) flowStore.moveElement(oldLoop.index, loop.id, -1)
  flowStore.setSelectedNode(loop.index)
}

/** After a wrong pick was taken back, the next step goes behind the loop whose pages are meant. */
function listBefore(nodeList: readonly TaskFlowNode[], { parentId, position }: InsertPosition) {
  const slot = findNodeById(nodeList, parentId)?.sequence[position]
  const before = slot === undefined ? undefined : nodeList[slot]
  const isList = before?.option === OptionType.LOOP && before.parameters.loopType !== LoopType.SINGLE_ELEMENT
  return isList ? before : undefined
}

/** Fields that are picked while a step that extracts data is open join it. */
function handleCollectData(message: ElementMessage, inNewLoop: boolean) {
  const taken = fieldNamesOf(flowStore.state.nodeList)
  const fields = (message.parameters ?? []).map(field => {
    const name =
      field.name && !taken.has(field.name) ? field.name : freeName('字段', flowStore.state.parameterNum, taken)
    taken.add(name)
    return enhanceCollectDataParam({ ...field, name })
  })
  const open = flowStore.selectedNode
  if (!inNewLoop && open?.option === OptionType.COLLECT_DATA) {
    flowStore.updateNodeParameters(open.index, { params: [...fieldsOf(open), ...fields] })
  } else {
    const step = addStep(OptionType.COLLECT_DATA, message, { params: fields, ...(inNewLoop && { useLoop: true }) })
    joinRow(step)
    flowStore.setSelectedNode(step.index)
  }
  checkOutputFormat(fields)
  flowStore.incrementParamNum(fields.length)
}

/** What one round of a loop reads on the list and on the page behind it is one row, which the last of its steps adds. */
function joinRow(step: TaskFlowNode) {
  const { nodeList } = flowStore.state
  const parent = findNodeById(nodeList, step.parentId)
  if (parent?.option !== OptionType.LOOP) return
  for (const slot of parent.sequence.slice(0, parent.sequence.indexOf(step.index)))
    if (nodeList[slot]?.option === OptionType.COLLECT_DATA) flowStore.updateNodeParameters(slot, { newLine: 0 })
}

const LONG_FOR_A_CELL = 500
const TOO_LONG_FOR_A_CELL = 20_000

function checkOutputFormat(fields: Partial<CollectDataParam>[]) {
  const { outputFormat, runConfig } = taskStore.state
  if (outputFormat !== 'xlsx' && runConfig.outputFormat !== 'xlsx') return
  const longest = fields.reduce((most, field) => Math.max(most, exampleOf(field).length), 0)
  if (longest > TOO_LONG_FOR_A_CELL) {
    if (outputFormat === 'xlsx') taskStore.setHeader({ outputFormat: 'csv' })
    if (runConfig.outputFormat === 'xlsx') taskStore.setRunConfig({ outputFormat: 'csv' })
    console.warn('[WS] 单个字段示例值长度超过20000，超出Excel单个单元格存储限制，已自动切换为csv格式')
  } else if (longest > LONG_FOR_A_CELL) {
    console.warn('[WS] 单个字段示例值长度超过500，建议保存为CSV格式，否则可能出现数据存储不完整的情况')
  }
}
