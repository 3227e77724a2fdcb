import type { PDFDocumentProxy } from 'pdfjs-dist'
import { useEffect, useState } from 'react'
import { errorText } from '../../../../common/error-text'

export type PdfDocument = PDFDocumentProxy

/** Where the build puts the files of the reader. */
const address = (path: string) => new URL(`/pdf/${path}`, location.origin).href

async function openPdf(bytes: Uint8Array) {
  const { getDocument, GlobalWorkerOptions } = await import('pdfjs-dist')
  GlobalWorkerOptions.workerSrc = address('worker.js')
  return getDocument({
    // The reader empties the bytes that it is given.
    data: bytes.slice(),
    cMapUrl: address('cmaps/'),
    standardFontDataUrl: address('standard_fonts/'),
    wasmUrl: address('wasm/'),
    // The pages run neither texts nor WebAssembly as code.
    useWasm: false,
    isEvalSupported: false,
    verbosity: 0,
  })
}

export interface PdfReading {
  pdf?: PdfDocument
  error?: string
}

/** Opens a document for as long as it is shown. The same bytes are opened once. */
export function usePdf(bytes: Uint8Array | undefined): PdfReading {
  const [reading, setReading] = useState<PdfReading & { bytes?: Uint8Array }>({})
  useEffect(() => {
    if (!bytes) return
    let isGone = false
    const opening = openPdf(bytes)
    opening
      .then(({ promise }) => promise)
      .then(
        pdf => isGone || setReading({ bytes, pdf }),
        error => isGone || setReading({ bytes, error: errorText(error) }),
      )
    return () => {
      isGone = true
      void opening.then(task => task.destroy())
    }
  }, [bytes])
  return reading.bytes === bytes ? reading : {}
}
