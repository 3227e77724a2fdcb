import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'

/**
 * Opens a PDF for reading its text or drawing its pages; `destroy` closes it. The library is loaded at the first call
 * and may take much time and memory for a stranger's file, so this is for child processes. Whoever draws puts
 * `Path2D`, `DOMMatrix` and `ImageData` into the global scope before.
 */
export async function openPdf(bytes: Uint8Array): Promise<PDFDocumentProxy> {
  const { getDocument, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  return getDocument({
    // The library takes the buffer away from its owner, and refuses a `Buffer`.
    data: new Uint8Array(bytes),
    cMapUrl: libraryFolder('cmaps'),
    cMapPacked: true,
    standardFontDataUrl: libraryFolder('standard_fonts'),
    wasmUrl: libraryFolder('wasm'),
    disableFontFace: true,
    useSystemFonts: false,
    useWorkerFetch: false,
    isEvalSupported: false,
    verbosity: VerbosityLevel.ERRORS,
  }).promise
}

/** A plain path that ends in "/". With a file URL nothing fails: the text is just missing. */
const libraryFolder = (name: string): string =>
  `${join(dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json')), name)}/`
