/** The media type of a file that may hold anything. */
export const UNKNOWN_TYPE = 'application/octet-stream'

/** Each has its picture "file-type-…" in `renderer/shell/icons.ts`. */
export type FileIcon =
  | 'css'
  | 'excel'
  | 'html'
  | 'image'
  | 'js'
  | 'json'
  | 'markdown'
  | 'pdf2'
  | 'powerpoint'
  | 'python'
  | 'reactjs'
  | 'reactts'
  | 'svg'
  | 'text'
  | 'typescript'
  | 'video'
  | 'word'
  | 'xml'
  | 'yaml'
  | 'zip'

/**
 * One row of `KINDS` together with the group it stands in. The rows are checked against this type
 * without `family`, which is added when the lookup map is built, so a row can't name a family that
 * disagrees with its place. The optional fields are independent of each other: `heic` has a
 * picture and opens but has no reading, `xlsm` has only a picture, and `zst` has none of the
 * three.
 */
export interface FileKind {
  /** The media type. */
  type: string
  /**
   * The key of the group that holds the ending. It can't be worked out from the media type: `ts`
   * and `txt` are both text/plain, yet one is `code` and the other `text`. `isTextKind` goes by it
   * even where `reading` is absent, so moving a row to another group can change whether its files
   * count as readable text.
   */
  family: FileFamily
  /**
   * How the knowledge base gets at the text: as it stands, by our own reader, or only by a cloud service. A file of any
   * other kind is known by its name alone.
   */
  reading?: 'text' | 'reader' | 'service'
  /**
   * Absent for kinds without a picture of their own, such as `mp3` or `go`, so whoever draws it
   * needs a fallback. It follows neither the family nor `opens`: `csv` shares the picture of
   * `xlsx`, `avif` is an image without one, and `js` has one but doesn't open.
   */
  icon?: FileIcon
  /** Set where the system only shows such a file and runs nothing in it: then a click may open a stranger's, too. */
  opens?: true
}

/**
 * Shared by most source code and configuration files, so this media type alone can't tell `py`
 * from `ini`; the ending or the family does that. Unlike `UNKNOWN_TYPE` it says that the bytes are
 * text.
 */
const PLAIN = 'text/plain'
/**
 * Only the common start of three types, and no media type by itself. Each row adds its own rest,
 * so that `docx` becomes this text followed by ".wordprocessingml.document". `xlsm` doesn't build
 * on it, as workbooks with macros have a type of their own.
 */
const OPEN_XML = 'application/vnd.openxmlformats-officedocument'
/**
 * Also only a start: `odt` adds ".text", `odp` ".presentation" and `ods` ".spreadsheet". The rests
 * differ from those of `OPEN_XML`, where a spreadsheet ends in ".spreadsheetml.sheet", so the two
 * can't be swapped.
 */
const OPEN_DOCUMENT = 'application/vnd.oasis.opendocument'

/** All that the program knows about a file from the ending of its name. The lists elsewhere are filters over it. */
const KINDS = {
  image: {
    png: { type: 'image/png', icon: 'image', opens: true },
    jpg: { type: 'image/jpeg', icon: 'image', opens: true },
    jpeg: { type: 'image/jpeg', icon: 'image', opens: true },
    gif: { type: 'image/gif', icon: 'image', opens: true },
    webp: { type: 'image/webp', icon: 'image', opens: true },
    svg: { type: 'image/svg+xml', icon: 'svg', opens: true },
    bmp: { type: 'image/bmp', icon: 'image', opens: true },
    tiff: { type: 'image/tiff', icon: 'image', opens: true },
    tif: { type: 'image/tiff', icon: 'image', opens: true },
    ico: { type: 'image/x-icon', icon: 'image', opens: true },
    icns: { type: 'image/x-icns' },
    heic: { type: 'image/heic', icon: 'image', opens: true },
    heif: { type: 'image/heif', icon: 'image', opens: true },
    avif: { type: 'image/avif', opens: true },
    apng: { type: 'image/apng' },
    psd: { type: 'image/vnd.adobe.photoshop', opens: true },
  },
  video: {
    mp4: { type: 'video/mp4', icon: 'video', opens: true },
    m4v: { type: 'video/x-m4v', icon: 'video', opens: true },
    mov: { type: 'video/quicktime', icon: 'video', opens: true },
    webm: { type: 'video/webm', icon: 'video', opens: true },
    mkv: { type: 'video/x-matroska', icon: 'video', opens: true },
    avi: { type: 'video/x-msvideo', icon: 'video', opens: true },
    mpeg: { type: 'video/mpeg' },
    mpg: { type: 'video/mpeg' },
    wmv: { type: 'video/x-ms-wmv' },
    flv: { type: 'video/x-flv' },
  },
  audio: {
    mp3: { type: 'audio/mpeg', opens: true },
    m4a: { type: 'audio/mp4', opens: true },
    wav: { type: 'audio/wav', opens: true },
    ogg: { type: 'audio/ogg', opens: true },
    flac: { type: 'audio/flac', opens: true },
    aac: { type: 'audio/aac', opens: true },
    wma: { type: 'audio/x-ms-wma' },
  },
  pdf: {
    pdf: { type: 'application/pdf', reading: 'reader', icon: 'pdf2', opens: true },
  },
  document: {
    docx: { type: `${OPEN_XML}.wordprocessingml.document`, reading: 'reader', icon: 'word', opens: true },
    doc: { type: 'application/msword', reading: 'service', icon: 'word', opens: true },
    odt: { type: `${OPEN_DOCUMENT}.text`, reading: 'service', opens: true },
    rtf: { type: 'application/rtf', reading: 'text', icon: 'text', opens: true },
    pages: { type: 'application/vnd.apple.pages', opens: true },
    wps: { type: 'application/vnd.ms-works', opens: true },
    ofd: { type: 'application/ofd', opens: true },
    epub: { type: 'application/epub+zip', opens: true },
    eml: { type: 'message/rfc822', opens: true },
    ics: { type: 'text/calendar', opens: true },
    vcf: { type: 'text/vcard', opens: true },
    xmind: { type: 'application/vnd.xmind.workbook', opens: true },
    drawio: { type: 'application/vnd.jgraph.mxfile', opens: true },
  },
  presentation: {
    pptx: { type: `${OPEN_XML}.presentationml.presentation`, reading: 'reader', icon: 'powerpoint', opens: true },
    ppt: { type: 'application/vnd.ms-powerpoint', reading: 'service', icon: 'powerpoint', opens: true },
    odp: { type: `${OPEN_DOCUMENT}.presentation`, reading: 'service', opens: true },
    key: { type: 'application/vnd.apple.keynote', opens: true },
    dps: { type: 'application/wps-office.dps', opens: true },
  },
  spreadsheet: {
    xlsx: { type: `${OPEN_XML}.spreadsheetml.sheet`, reading: 'reader', icon: 'excel', opens: true },
    xls: { type: 'application/vnd.ms-excel', reading: 'service', icon: 'excel', opens: true },
    xlsm: { type: 'application/vnd.ms-excel.sheet.macroenabled.12', icon: 'excel' },
    ods: { type: `${OPEN_DOCUMENT}.spreadsheet`, reading: 'service', opens: true },
    numbers: { type: 'application/vnd.apple.numbers', opens: true },
    et: { type: 'application/wps-office.et', opens: true },
    csv: { type: 'text/csv', reading: 'text', icon: 'excel', opens: true },
    tsv: { type: 'text/tab-separated-values', reading: 'text', icon: 'excel', opens: true },
  },
  text: {
    md: { type: 'text/markdown', reading: 'text', icon: 'markdown', opens: true },
    markdown: { type: 'text/markdown', reading: 'text', icon: 'markdown' },
    mdx: { type: 'text/markdown', icon: 'markdown', opens: true },
    txt: { type: PLAIN, reading: 'text', icon: 'text', opens: true },
    text: { type: PLAIN, reading: 'text' },
    log: { type: PLAIN, reading: 'text', icon: 'text', opens: true },
    conf: { type: PLAIN, reading: 'text', opens: true },
    ini: { type: PLAIN, reading: 'text', opens: true },
    cfg: { type: PLAIN, opens: true },
    env: { type: PLAIN, reading: 'text' },
    gitignore: { type: PLAIN },
    gitattributes: { type: PLAIN },
    editorconfig: { type: PLAIN },
    npmrc: { type: PLAIN },
    nvmrc: { type: PLAIN },
  },
  markup: {
    json: { type: 'application/json', reading: 'text', icon: 'json', opens: true },
    jsonc: { type: PLAIN, icon: 'json', opens: true },
    json5: { type: PLAIN, icon: 'json', opens: true },
    jsonl: { type: 'application/x-ndjson', opens: true },
    html: { type: 'text/html', reading: 'text', icon: 'html', opens: true },
    htm: { type: 'text/html', reading: 'text', icon: 'html', opens: true },
    xml: { type: 'application/xml', reading: 'text', icon: 'xml', opens: true },
    yaml: { type: PLAIN, reading: 'text', icon: 'yaml', opens: true },
    yml: { type: PLAIN, reading: 'text', icon: 'yaml', opens: true },
    toml: { type: PLAIN, reading: 'text', opens: true },
  },
  code: {
    css: { type: 'text/css', reading: 'text', icon: 'css', opens: true },
    scss: { type: PLAIN, icon: 'css', opens: true },
    sass: { type: PLAIN, icon: 'css' },
    less: { type: PLAIN, icon: 'css', opens: true },
    js: { type: PLAIN, icon: 'js' },
    mjs: { type: PLAIN, icon: 'js' },
    cjs: { type: PLAIN, icon: 'js' },
    jsx: { type: PLAIN, icon: 'reactjs', opens: true },
    ts: { type: PLAIN, icon: 'typescript' },
    mts: { type: PLAIN, icon: 'typescript' },
    cts: { type: PLAIN, icon: 'typescript' },
    tsx: { type: PLAIN, icon: 'reactts', opens: true },
    vue: { type: PLAIN, opens: true },
    svelte: { type: PLAIN, opens: true },
    astro: { type: PLAIN },
    py: { type: PLAIN, icon: 'python' },
    pyw: { type: PLAIN, icon: 'python' },
    pyi: { type: PLAIN, icon: 'python' },
    rb: { type: PLAIN },
    php: { type: PLAIN },
    perl: { type: PLAIN },
    lua: { type: PLAIN },
    r: { type: PLAIN },
    sh: { type: PLAIN },
    bash: { type: PLAIN },
    zsh: { type: PLAIN },
    fish: { type: PLAIN },
    sql: { type: PLAIN, opens: true },
    graphql: { type: PLAIN },
    prisma: { type: PLAIN },
    c: { type: PLAIN, opens: true },
    cc: { type: PLAIN },
    cpp: { type: PLAIN, opens: true },
    h: { type: PLAIN, opens: true },
    hpp: { type: PLAIN, opens: true },
    cs: { type: PLAIN, opens: true },
    go: { type: PLAIN, opens: true },
    rs: { type: PLAIN, opens: true },
    java: { type: PLAIN, opens: true },
    kt: { type: PLAIN, opens: true },
    swift: { type: PLAIN, opens: true },
    dart: { type: PLAIN },
    dockerfile: { type: PLAIN },
    makefile: { type: PLAIN },
  },
  archive: {
    zip: { type: 'application/zip', icon: 'zip', opens: true },
    tar: { type: 'application/x-tar', icon: 'zip', opens: true },
    gz: { type: 'application/gzip', icon: 'zip', opens: true },
    tgz: { type: 'application/gzip', icon: 'zip', opens: true },
    bz2: { type: 'application/x-bzip2', opens: true },
    xz: { type: 'application/x-xz', opens: true },
    zst: { type: 'application/zstd' },
    rar: { type: 'application/x-rar-compressed', icon: 'zip', opens: true },
    '7z': { type: 'application/x-7z-compressed', icon: 'zip', opens: true },
  },
  program: {
    iso: { type: UNKNOWN_TYPE },
    dmg: { type: UNKNOWN_TYPE },
    pkg: { type: UNKNOWN_TYPE },
    exe: { type: UNKNOWN_TYPE },
    msi: { type: UNKNOWN_TYPE },
    apk: { type: UNKNOWN_TYPE },
    jar: { type: UNKNOWN_TYPE },
    war: { type: UNKNOWN_TYPE },
  },
  data: {
    parquet: { type: 'application/vnd.apache.parquet' },
    sqlite: { type: 'application/vnd.sqlite3' },
    sqlite3: { type: 'application/vnd.sqlite3' },
    db: { type: 'application/vnd.sqlite3' },
  },
} satisfies Record<string, Record<string, Omit<FileKind, 'family'>>>

/**
 * Taken from the table's keys, so a new group there widens this type by itself. That works because
 * `satisfies` checks the table but keeps its literal keys; a `Record<string, …>` annotation in its
 * place would lose them, and a misspelt family in a comparison would then compile.
 */
export type FileFamily = keyof typeof KINDS

/**
 * Flattens the groups into one lookup by ending: the row `png` under `image` becomes the key "png"
 * with its type, picture and `opens`, plus the family "image". An ending may stand in one group
 * only, since a Map silently replaces the value of an equal key and the later row would win.
 * Endings come from file names of any kind, and a Map finds nothing for one like "constructor",
 * where a plain object would answer with an inherited member. The cast is needed because
 * `Object.entries` types its keys as plain strings.
 */
const kinds = new Map<string, FileKind>(
  Object.entries(KINDS).flatMap(([family, rows]) =>
    Object.entries(rows).map(([ending, kind]) => [ending, { ...kind, family: family as FileFamily }]),
  ),
)

/** In small letters, without its dot. A name that only begins with a dot has none. */
export const fileEnding = (path: string): string => /[^\\/]\.([^\\/.]*)$/.exec(path)?.[1]?.toLowerCase() ?? ''

/** By an ending in small letters, without its dot. */
export const kindOfEnding = (ending: string): FileKind | undefined => kinds.get(ending)

/**
 * Goes by the last ending alone and never looks at the file: "Backup.TAR.GZ" gives the kind of
 * `gz`, not of `tar`. The answer is undefined both for an ending that the table lacks and for a
 * name without one, so callers must decide what an unknown file means to them.
 */
export const fileKindOf = (path: string): FileKind | undefined => kinds.get(fileEnding(path))

/** Whether the file can be read as it stands. */
export const isTextKind = ({ family, reading }: FileKind): boolean =>
  reading === 'text' || family === 'text' || family === 'markup' || family === 'code'

/** Whether the text lies in a word processor's, spreadsheet's or presentation's own format. */
export const isOfficeKind = ({ family, reading }: FileKind): boolean =>
  family !== 'pdf' && (reading === 'reader' || reading === 'service')

/** The endings of all kinds that fit, without their dots. `except` names what a list leaves out on purpose. */
export function endingsOf(fits: (kind: FileKind) => boolean, except = ''): string[] {
  // The endings are separated by single spaces and written like the table's keys, in small letters
  // without dots: "svg ico" leaves out two, while ".svg" or "SVG" leaves out nothing. An ending
  // that matches no row is ignored without an error.
  const left = new Set(except.split(' '))
  // Keeps the order of the table, so with `isOfficeKind` the list is docx, doc, odt, pptx, ppt,
  // odp, xlsx, xls, ods. `fits` sees the kind but not its ending, which is why single endings have
  // to be left out by name. A row added to the table joins each list whose condition it meets.
  return [...kinds].filter(([ending, kind]) => fits(kind) && !left.has(ending)).map(([ending]) => ending)
}

/** For whoever knows some endings only: their media types, and `otherwise` for all other files. */
export function typeAmong(endings: string, otherwise = UNKNOWN_TYPE): (path: string) => string {
  // Split once here and kept by the returned function, so make that function once and use it for
  // many paths.
  const known = new Set(endings.split(' '))
  // An ending must be both in the given list and in the table. With "png jpg", "a.PNG" gives
  // image/png, while "a.gif" gives `otherwise` although the table knows it. The `||` catches both
  // misses, the false of the first test and the undefined of the second.
  return path => (known.has(fileEnding(path)) && fileKindOf(path)?.type) || otherwise
}
