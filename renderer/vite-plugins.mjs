import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { pdfFiles } from './rich-content/blocks/files/pdf-files.mjs'

export default () => [react(), tailwindcss(), pdfFiles()]
