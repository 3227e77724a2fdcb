/*
 * Measures the time i18next needs from raw catalog text to its first translated string, as the
 * median of five rounds.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import i18next from 'i18next'
import { SUPPORTED_LANGUAGE_CODES } from '../locales'
import { type Measurement, median } from './measurement'

export async function measureTexts(): Promise<Measurement[]> {
  // Read before the clock starts, so disk access stays out of the result.
  const files = SUPPORTED_LANGUAGE_CODES.map(code => ({
    code,
    text: readFileSync(join(import.meta.dirname, `../locales/${code}.json`), 'utf8'),
  }))
  const rounds = Array.from({ length: 5 }, () => {
    const start = performance.now()
    const resources = Object.fromEntries(files.map(({ code, text }) => [code, { translation: JSON.parse(text) }]))
    const texts = i18next.createInstance()
    // With initAsync off, init has finished when it returns, so the next line can already
    // translate. Without a key separator, 'common.copy' is one flat key.
    void texts.init({ resources, lng: 'pl', fallbackLng: 'en', keySeparator: false, initAsync: false })
    if (texts.t('common.copy') !== 'Kopiuj') throw new Error('The first text is not there.')
    return performance.now() - start
  })
  return [{ name: 'seven catalogs parsed, until the first text', value: median(rounds), limit: 20, unit: 'ms' }]
}
