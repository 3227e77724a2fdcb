import { isUtf8 } from 'node:buffer'
import type { TextEncodingName as TextEncoding } from '../common/knowledge/file-resources'

export const BYTE_ORDER_MARKS: readonly [TextEncoding, readonly number[]][] = [
  ['utf-8', [0xef, 0xbb, 0xbf]],
  ['utf-16le', [0xff, 0xfe]],
  ['utf-16be', [0xfe, 0xff]],
]

/** Where an encoding keeps the characters that people use: its first bytes from and to. The first row wins a draw. */
const USUAL_ROWS: Partial<Record<TextEncoding, [first: number, last: number]>> = {
  gb18030: [0xb0, 0xd7],
  big5: [0xa4, 0xc6],
  shift_jis: [0x88, 0x97],
  'euc-kr': [0xb0, 0xc8],
  'euc-jp': [0xb0, 0xcf],
}

/** About half of any text is made of these. */
const COMMON = new Set(
  '，。、：；！？（）《》「」“”的一是不了在人有我他中上大和地到以要就出可也你生能而子那得下自之年作用道行所然家事成方多去法如都同面起看定天分好小部其些主理心本前但因只日者意力它把十民第公此已工使情明性知全三又正外高由很最重物手文美相利二等或新身果加西月合回特代信表化位次度任常先通原立及比解水名真各入口平系更打女四安少才反受目太量再感建做接必件管期市直命山金保至形便空治科司五基非白界光放即且王完式色路南品住告求程北交取格共清今切' +
    '这个们来为国说时会对于着过发后里种经么学现当没动还进样她开从实军无与长机关点业将两间问并应战头体政见产己制话内给世门教儿东声提员论处走义几认条气题活别变神总何电数报结务场计资指统区队决展马书则听达强难权思设记类据边张该规万望术领确传师观院让带导运' +
    '這個們來為國說時會對於著過發後裡種經麼學現當沒動還進樣開從實軍無與長機關點業將兩間問並應戰頭體見產話內給門兒東聲員論處義幾認條氣題別變總電數報結務場計資統區隊決馬書則聽達強難權設記類據邊張該規萬術領確傳師觀讓帶導運' +
    '이다는의에를을가하고은한로지사기서도어나시대자인리정해수아들보라일부전여그제국있게만장상원주구면과조성동적스으니습합요용안내세계비것오모및음화',
)
const isKana = (character: string): boolean => character >= '\u3041' && character <= '\u30fe'

/** The least that a text reaches, and no other bytes do. */
const LEAST_SCORE = 0.25
const SAMPLE_BYTES = 64 * 1024
/** The end of a sample may lie inside a character. */
const CUT = { stream: true }

/**
 * How a text is written, by its mark or else by how many of its characters are common ones. Nothing for bytes that make
 * no sense in any encoding.
 */
export function textEncodingOf(bytes: Uint8Array): TextEncoding | undefined {
  const marked = markedEncodingOf(bytes)
  if (marked) return marked
  const sample = bytes.subarray(0, SAMPLE_BYTES)
  const hasZeros = sample.includes(0)
  if (!hasZeros && (isUtf8(bytes) || isDamagedUtf8(sample, sample.length < bytes.length))) return 'utf-8'
  const narrow = [...(Object.keys(USUAL_ROWS) as TextEncoding[]), 'windows-1252' as const]
  const [best] = [...(hasZeros ? [] : narrow), 'utf-16le' as const, 'utf-16be' as const]
    .map(encoding => ({ encoding, score: scoreOf(sample, encoding) }))
    .sort((one, other) => other.score - one.score)
  if (best && best.score >= LEAST_SCORE) return best.encoding
  // A log has a hole of zeros after a power failure.
  return hasZeros && isUtf8(bytes) ? 'utf-8' : undefined
}

export const markedEncodingOf = (bytes: Uint8Array): TextEncoding | undefined =>
  BYTE_ORDER_MARKS.find(([, mark]) => mark.every((byte, index) => bytes[index] === byte))?.[0]

/** Nearly any two bytes are a character of a Chinese encoding, so few errors prove little against many whole letters. */
function isDamagedUtf8(sample: Uint8Array, isCut: boolean): boolean {
  const text = new TextDecoder().decode(sample, { stream: isCut })
  const errors = countOf(text, /\ufffd/g)
  return errors === 0 || errors < countOf(text, /[\u0800-\ufffc]/g)
}

/** The text of bytes in an encoding. Without the stream, Node reads windows-1252 as Latin-1, which has no "€". */
export function decodeBytes(bytes: Uint8Array, encoding: TextEncoding = 'utf-8', fatal = false): string {
  const decoder = new TextDecoder(encoding, { fatal })
  return decoder.decode(bytes, { stream: true }) + decoder.decode()
}

const countOf = (text: string, characters: RegExp): number => text.length - text.replace(characters, '').length

/** From 0 to 1; an error costs as much as a common character gives. */
function scoreOf(sample: Uint8Array, encoding: TextEncoding): number {
  if (encoding.startsWith('utf-16')) return wideScoreOf(sample, encoding)
  const text = new TextDecoder(encoding).decode(sample, CUT)
  if (encoding === 'windows-1252') return latinShare(text)
  const usual = usualCharacters(encoding)
  let count = 0
  let score = 0
  for (const character of text) {
    if (character <= '\x7f') continue
    count++
    if (COMMON.has(character) || isKana(character)) score++
    else if (usual.has(character)) score += 0.3
    else if (character === '\ufffd') score--
  }
  return count > 0 ? score / count : 0
}

/** Here any two bytes are a character, so those that no text has tell the most. */
function wideScoreOf(sample: Uint8Array, encoding: TextEncoding): number {
  const text = new TextDecoder(encoding).decode(sample, CUT)
  if (sample.length % 2 === 1 || /[\0-\x08\x0e-\x1f\ue000-\uf8ff\ufffd]/.test(text)) return 0
  const usual = usualCharacters('gb18030')
  const isUsual = (character: string) =>
    character < '\u0700' ||
    (character >= '가' && character <= '힣') ||
    COMMON.has(character) ||
    isKana(character) ||
    usual.has(character)
  const characters = [...text]
  const share = characters.filter(isUsual).length / Math.max(1, characters.length)
  return share > 0.55 ? share : 0
}

/** Accented letters stand alone between plain ones. */
function latinShare(text: string): number {
  const all = countOf(text, /[^\0-\x7f]/g)
  const alone = text.match(/(?<![^\0-\x7f])[À-ÖØ-öø-ÿŒœŠšŽž€‘’“”–—…•«»°§©®·](?![^\0-\x7f])/g)?.length ?? 0
  return all > 0 ? (alone / all) * 0.8 : 0
}

const knownCharacters = new Map<TextEncoding, ReadonlySet<string>>()

function usualCharacters(encoding: TextEncoding): ReadonlySet<string> {
  const known = knownCharacters.get(encoding)
  if (known) return known
  const [first, last] = USUAL_ROWS[encoding] ?? [0, -1]
  const codes: number[] = []
  for (let row = first; row <= last; row++) for (let cell = 0x40; cell < 0xff; cell++) codes.push(row, cell, 0x20)
  const text = new TextDecoder(encoding).decode(new Uint8Array(codes))
  const characters = new Set([...text].filter(character => character > '\x7f' && character !== '\ufffd'))
  knownCharacters.set(encoding, characters)
  return characters
}
