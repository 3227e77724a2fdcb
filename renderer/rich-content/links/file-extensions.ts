export const IMAGE_EXTENSIONS = words('png jpg jpeg gif webp svg bmp ico avif')
export const CODE_EXTENSIONS = words(
  'ts tsx js jsx mjs cjs py rb rs go java kt swift c cpp h hpp cs css scss less html htm xml svg yaml yml toml',
  'sh bash zsh fish sql graphql dockerfile makefile r lua perl php vue svelte astro prisma',
)
export const MARKDOWN_EXTENSIONS = words('md mdx')
export const JSON_EXTENSIONS = words('json jsonc json5')
export const TEXT_EXTENSIONS = words(
  'txt log csv tsv cfg ini conf env env.local env.development env.production',
  'gitignore gitattributes editorconfig npmrc nvmrc rtf',
)
export const PDF_EXTENSIONS = words('pdf')
export const EXTERNAL_EXTENSIONS = words(
  'xlsx xls xlsm docx doc pptx ppt zip tar gz rar 7z dmg pkg exe msi',
  'mp3 wav flac aac mp4 mov avi mkv heic heif tiff tif',
)

// The longest ending comes first, or "config.env.local" would end after "env".
const extensions = [
  ...new Set([
    ...IMAGE_EXTENSIONS,
    ...CODE_EXTENSIONS,
    ...MARKDOWN_EXTENSIONS,
    ...JSON_EXTENSIONS,
    ...TEXT_EXTENSIONS,
    ...PDF_EXTENSIONS,
    ...EXTERNAL_EXTENSIONS,
  ]),
].sort((a, b) => b.length - a.length)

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

function words(...lines: string[]) {
  return lines.join(' ').split(' ')
}
