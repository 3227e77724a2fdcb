import { bashTool } from './bash'
import { editTool } from './edit'
import { globTool } from './glob'
import { grepTool } from './grep'
import { killShellTool } from './kill-shell'
import { multiEditTool } from './multi-edit'
import { notebookEditTool } from './notebook-edit'
import { readTool } from './read'
import { skillTool } from './skill'
import { taskTool } from './task'
import { taskOutputTool } from './task-output'
import { todoWriteTool } from './todo-write'
import type { BuiltInTool } from './tool-types'
import { webFetchTool } from './web-fetch'
import { webSearchTool } from './web-search'
import { writeTool } from './write'

/** In the order in which the model sees them. */
export const BUILT_IN_TOOLS: readonly BuiltInTool[] = [
  readTool,
  writeTool,
  editTool,
  multiEditTool,
  notebookEditTool,
  globTool,
  grepTool,
  bashTool,
  killShellTool,
  taskOutputTool,
  taskTool,
  todoWriteTool,
  skillTool,
  webFetchTool,
  webSearchTool,
]
