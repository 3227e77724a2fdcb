/** What a node may hold. */
export const StructureType = { ROOT: -1, SEQUENCE: 0, LOOP: 1, BRANCH: 2, CONDITION: 3 } as const
export type StructureType = (typeof StructureType)[keyof typeof StructureType]

/** What a loop runs over. */
export const LoopType = {
  SINGLE_ELEMENT: 0,
  UNFIXED_ELEMENT_LIST: 1,
  FIXED_ELEMENT_LIST: 2,
  TEXT_LIST: 3,
  URL_LIST: 4,
  JAVASCRIPT_RESULT: 5,
  COMMAND_RESULT: 6,
  PYTHON_EVAL: 7,
} as const
export type LoopType = (typeof LoopType)[keyof typeof LoopType]

/** What a branch tests before it runs. */
export const ConditionClass = {
  NONE: 0,
  PAGE_CONTAINS_TEXT: 1,
  PAGE_CONTAINS_ELEMENT: 2,
  LOOP_ITEM_CONTAINS_TEXT: 3,
  LOOP_ITEM_CONTAINS_ELEMENT: 4,
  JAVASCRIPT_RESULT: 5,
  COMMAND_RESULT: 6,
  LOOP_ITEM_JAVASCRIPT_RESULT: 7,
  PYTHON_EVAL: 8,
} as const
export type ConditionClass = (typeof ConditionClass)[keyof typeof ConditionClass]

/** What a custom action runs. */
export const CustomCodeMode = {
  RUN_JAVASCRIPT: 0,
  RUN_SYSTEM_COMMAND: 1,
  LOOP_ITEM_JAVASCRIPT: 2,
  EXIT_LOOP: 3,
  SKIP_ITERATION: 4,
  PYTHON_EXEC: 5,
  PYTHON_EVAL: 6,
  PAUSE: 7,
  REFRESH_PAGE: 8,
  SEND_EMAIL: 9,
  CLEAR_FIELDS: 10,
  NEW_ROW: 11,
  EXIT_PROGRAM: 12,
  PYTHON_SNIPPET: 13,
} as const
export type CustomCodeMode = (typeof CustomCodeMode)[keyof typeof CustomCodeMode]
