/**
 * Lets TypeScript treat imported Markdown and raw Python as strings.
 */
declare module '*.md' {
  const text: string
  export default text
}

declare module '*.py?raw' {
  const text: string
  export default text
}
