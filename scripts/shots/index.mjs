// `npm run shots [word …]`: a picture of each named state of the pages, or of those whose name has one of the words.
import { runnerImport } from 'vite'
import { markdownText } from '../markdown-text.mjs'

await runnerImport(new URL('take-pictures.ts', import.meta.url).pathname, {
  configFile: false,
  logLevel: 'error',
  plugins: [markdownText()],
})
