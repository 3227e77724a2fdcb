import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { diffViewerParts } from './rich-content/blocks/diff-viewer-parts.mjs'
import { pdfFiles } from './rich-content/blocks/files/pdf-files.mjs'

export default () => [react(), tailwindcss(), pdfFiles(), diffViewerParts()]
