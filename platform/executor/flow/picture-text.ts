import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Worker } from 'tesseract.js'

/** Reads Chinese, Latin letters and digits. Its worker starts with the first picture and serves the whole run. */
export class PictureReader {
  private worker?: Promise<Worker>

  async readPictureText(picture: Buffer): Promise<string> {
    this.worker ??= startWorker()
    return (await (await this.worker).recognize(picture)).data.text
  }

  close(): void {
    this.worker?.then(worker => worker.terminate()).catch(() => {})
  }
}

async function startWorker(): Promise<Worker> {
  const { createWorker, OEM } = await import('tesseract.js')
  const languageData = dirname(createRequire(import.meta.url).resolve('@tesseract.js-data/chi_sim/package.json'))
  const worker = await new Promise<Worker>((resolve, reject) => {
    // Without `langPath` it goes to the network, and without a handler its failures end the process.
    const options = { langPath: join(languageData, '4.0.0_best_int'), cacheMethod: 'none', errorHandler: reject }
    createWorker('chi_sim', OEM.LSTM_ONLY, options).then(resolve, reject)
  })
  await worker.setParameters({ preserve_interword_spaces: '1' })
  return worker
}
