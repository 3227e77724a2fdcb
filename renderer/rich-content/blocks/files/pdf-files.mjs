import { readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'

// Without the character maps and fonts, Chinese documents stay empty; `pdf-document.ts` knows these addresses.
const FOLDERS = { cmaps: /\.bcmap$/, standard_fonts: /\.(pfb|ttf)$/, wasm: /nowasm.*\.js$/ }

/** Puts the PDF reader's worker, and what it fetches, beside the pages. */
export function pdfFiles() {
  const reader = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))
  return {
    name: 'pdf-files',
    apply: 'build',
    generateBundle() {
      const emit = (fileName, ...path) =>
        this.emitFile({ type: 'asset', fileName: `pdf/${fileName}`, source: readFileSync(join(reader, ...path)) })
      emit('worker.js', 'build', 'pdf.worker.min.mjs')
      for (const [folder, wanted] of Object.entries(FOLDERS))
        for (const name of readdirSync(join(reader, folder)))
          if (wanted.test(name)) emit(`${folder}/${name}`, folder, name)
    },
  }
}
