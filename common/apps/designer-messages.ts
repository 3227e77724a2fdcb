import type { CollectDataParam, LoopType } from './task-document'

/** Where the designer server listens, unless something else holds this port. */
export const WS_PORT = 22033

/** Follows from the `key` in the element picker's manifest. */
export const PICKER_ORIGIN = 'chrome-extension://abfambbafohoiohpkkghjfjnoajhnnci'

export const DesignerMessageType = {
  REGISTER: 0,
  KEEP_ALIVE: 1,
  TYPE_TEXT: 2,
  RELAY: 3,
  TRIAL: 4,
  DEVELOPER_TOOLS: 6,
  COOKIES: 7,
  SWITCH_TAB: 10,
} as const

/** As what a connection registers. Any higher number is a browser tab. */
export const DesignerRole = { BROWSER_WINDOW: 0, START: 1, CANVAS: 2, POPUP: 3, BACKEND: 4 } as const

export const DesignerSender = { BROWSER: 0, CANVAS: 1 } as const

export const TrialType = { MARK: 0, RUN: 1 } as const

/** One node, to be shown or carried out in the browser. */
export interface TrialRequest {
  /** A `TrialType`; everything but marking runs. */
  type: number
  /** The JSON text of a `TaskFlowNode`. */
  node: string
  /** The same of the node around it, conditions skipped. */
  parentNode: string | null
  /** Added when a condition was marked: it holds (1), it doesn't (0), or its script failed (-1). */
  result?: 1 | 0 | -1
}

/** What canvas and element picker send to the designer server. */
export type FlowchartSocketMessage = { from?: number } & (
  | { type: 0; message: { id: number; title?: string; url?: string } }
  | { type: 1 | 10; message: { id: number } }
  | { type: 2; message: { id: number; xpath: string; iframe: boolean; keyboardStr: string } }
  | { type: 3; message: { pipe: string } }
  | { type: 4; message: TrialRequest }
  | { type: 6 | 7; message: '' }
)

export type PickerAction =
  | 'openPage'
  | 'singleClick'
  | 'inputText'
  | 'batchInputText'
  | 'changeOption'
  | 'mouseMove'
  | 'loopMouseMove'
  | 'loopClickSingle'
  | 'loopClickEvery'
  | 'loopClickNextPage'
  | 'singleCollect'
  | 'multiCollectNoPattern'
  | 'multiCollectWithPattern'

/** What the picker knows of a field; the editor adds the rest. */
export type PickedField = Pick<
  CollectDataParam,
  'name' | 'nodeType' | 'contentType' | 'relative' | 'relativeXPath' | 'iframe' | 'allXPaths' | 'exampleValues'
> &
  Partial<CollectDataParam>

/** What the user chose in the browser. The flow editor makes nodes of it. */
export interface FlowchartElementMessage {
  type: PickerAction
  /** From the document of the element's own frame. */
  xpath?: string
  /** Each finds the element alone, the most lasting first. */
  allXPaths?: string[]
  /** The path starts at the item of the flow's loop. */
  useLoop?: boolean
  /** Where the element stands at this moment, from its document. */
  position?: string
  /** For a new loop over elements, the path from each item to what is clicked or moved to. */
  part?: string
  /** The flow's loop around the next step goes over the same elements. */
  isLoopAround?: boolean
  iframe?: boolean
  history?: number
  tabIndex?: number
  /** The tab's number. */
  id?: number
  url?: string
  links?: string
  /** The text to type; for a loop, one text a line. */
  value?: string
  /** The text goes into a password box. */
  isPassword?: boolean
  optionMode?: number
  optionValue?: string
  /** The element's visible text. */
  content?: string
  loopType?: LoopType
  pathList?: string[] | string
  parameters?: PickedField[]
  /** The pick before this one in the same tab, fields left out. It ends in "WithLoop" when that made a loop. */
  lastAction?: string
}

/** What the canvas hears. */
export type CanvasNotice =
  | FlowchartElementMessage
  | { type: 'title'; data: { title: string } }
  /** Something for the user to read. */
  | { type: 'notify'; message: string }
  | { type: 'GetCookies'; message: string }

/** What the element picker hears. */
export type BrowserNotice =
  | { type: 'trial'; message: Extract<FlowchartSocketMessage, { type: 4 }> }
  | { type: 'cancelSelection' }
  | { type: 'update_parameter_num'; value: number }
  /** The XPath of the items of the loop into which the next step goes. Empty when it goes into none. */
  | { type: 'update_loop'; value: string }
