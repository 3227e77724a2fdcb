import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { diffViewerParts } from './rich-content/blocks/diff-viewer-parts.mjs'
import { pdfFiles } from './rich-content/blocks/files/pdf-files.mjs'

/**
 * Loading a part of the kit does nothing by itself. Unless the bundler is told so, whoever takes one button from its
 * index gets all of it, with the calendar, into the script that the first window waits for.
 */
const kitInParts = () => ({
  name: 'kit-in-parts',
  transform: {
    filter: { id: /\/renderer\/ui\/.*\.tsx?$/ },
    handler: () => ({ moduleSideEffects: false }),
  },
})

export default () => [react(), tailwindcss(), kitInParts(), pdfFiles(), diffViewerParts()]
