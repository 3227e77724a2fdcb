import { endingsOf } from '../../../common/file-kinds'

// With these a word of an answer is no file: many name fields, as in "answer.text" and "item.key".
const NO_LINKS =
  'icns apng psd m4v webm mpeg mpg wmv flv m4a ogg wma odt pages wps ofd epub eml ics vcf xmind drawio odp key dps ' +
  'ods numbers et markdown text jsonl sass mts cts pyw pyi cc dart tgz bz2 xz zst iso apk jar war parquet sqlite ' +
  'sqlite3 db'
const SETTINGS_ENDINGS = ['env.local', 'env.development', 'env.production']

// The longest ending comes first, or "config.env.local" would end after "env".
const extensions = [...endingsOf(() => true, NO_LINKS), ...SETTINGS_ENDINGS].sort((a, b) => b.length - a.length)

/** What may stand after the last dot of a file's name, as one alternation. */
export const FILE_EXTENSIONS_PATTERN = extensions.map(extension => extension.replaceAll('.', '\\.')).join('|')

const PATH = `(?:~?/|\\.{1,2}/|\\w)[\\w\\-./@]*\\.(?:${FILE_EXTENSIONS_PATTERN})`
const BEFORE = '(?<=^|[\\s([{<（【「《，。、：；！？])'
const AFTER = '(?=$|[\\s)\\]}.,:;!?>）】」》，。、：；！？])'

/** Every file path of a running text. */
export const FILE_PATH_REGEX = new RegExp(BEFORE + PATH + AFTER, 'gi')
/** Whether a text holds a file path at all. */
export const FILE_PATH_PRETEST_REGEX = new RegExp(BEFORE + PATH + AFTER, 'i')
/** Whether a whole text is a file path. */
export const FILE_PATH_TARGET_REGEX = new RegExp(`^${PATH}$`, 'i')
/** Whether a text ends like a file's name, whatever script the name is written in. */
export const FILE_NAME_ENDING = new RegExp(`[^/\\\\]\\.(?:${FILE_EXTENSIONS_PATTERN})$`, 'i')
