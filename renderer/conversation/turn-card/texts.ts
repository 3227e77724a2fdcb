/** The same in every language. */
export const TEXTS = {
  thinking: 'Thinking...',
  streaming: 'Streaming...',
  todoList: 'Todo List',
  plan: 'Plan',
  markdown: 'Markdown',
  error: 'Error',
} as const
