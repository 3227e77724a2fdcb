import type { FlowchartElementMessage } from '../../common/apps/designer-messages'
import type { ElementAddress } from '../../common/apps/trial-target'

/** From the picker in a page to its link. */
export type PageReport =
  /** `isNew` is false for a page that was reloaded, gone back to, or open before the picker came. */
  | { kind: 'hello'; title: string; url: string; isNew: boolean }
  | { kind: 'shown' }
  /** Answered with the XPath of the items of the flow's loop around the next step, if there is one. */
  | { kind: 'pressed' }
  | { kind: 'pick'; pick: FlowchartElementMessage }

/** From the link to the picker. It lies within a site's reach, so it carries nothing of a node but its place. */
export type PageOrder = { kind: 'mark'; element: ElementAddress | null; result?: 1 | 0 | -1 } | { kind: 'clear' }

/**
 * Events on a page's window. The program's clicks are as real as the user's, so it says when they begin and end. The
 * third lets a second picker notice the first.
 */
export const PICKER_EVENTS = {
  standAside: 'korvane-picker-stand-aside',
  resume: 'korvane-picker-resume',
  rollCall: 'korvane-picker-roll-call',
} as const

/** The built `in-browser/injected.ts`, ready to run in a page that has a binding of this name. */
export const pickerScript = (source: string, binding: string): string =>
  `(pickerBinding => {\n${source}\n})(${JSON.stringify(binding)})`
