import type { Options } from 'rehype-sanitize'

const words = (...lines: string[]) => lines.join(' ').split(' ')

/** Those that hold nothing, or that end by themselves. */
export const UNCLOSED_ELEMENTS = words(
  'br hr img input wbr col source p li dt dd tr td th option',
  'path rect circle ellipse line polyline polygon stop',
)

// None of the SVG elements repeats others, as `use`, `pattern`, `mask` and `marker` do: eight levels of ten are a
// hundred million shapes.
export const ELEMENTS = [
  ...UNCLOSED_ELEMENTS,
  ...words(
    'a abbr b bdi big cite code del dfn em font i ins kbd label mark q rp rt ruby s samp small span strike strong',
    'sub sup time tt u var address article aside blockquote center details div dl fieldset figcaption figure footer',
    'h1 h2 h3 h4 h5 h6 header legend main nav ol pre section summary ul caption colgroup table tbody tfoot thead',
    'audio video picture meter progress markdown svg g defs text tspan linearGradient radialGradient',
    'math mfrac mi mn mo mover mroot mrow msqrt msub msubsup msup mtable mtd mtext mtr munder munderover',
  ),
]

export const EMPTY_DROPPED_ELEMENTS = words('base meta link embed frame area image use animate set')

/** These go with their content. Of all other elements that are not allowed, the content stays. */
export const DROPPED_ELEMENTS = [
  ...EMPTY_DROPPED_ELEMENTS,
  ...words('script style iframe frameset object applet form title template symbol pattern mask marker clipPath filter'),
]

const FUNCTIONS =
  'rgba?|hsla?|oklch|calc|min|max|minmax|repeat|(?:linear|radial|conic)-gradient|matrix|rotate|(?:translate|scale|skew)[xy]?'

/** CSS that calls only functions which load nothing, and hides none behind an escape or a comment. */
export const PLAIN_CSS = new RegExp(
  String.raw`^(?:[^\\(/]|/(?!\*)|(?<=(?<![\w-])(?:${FUNCTIONS}))\(|(?<=url)\((?=#[\w-]+\)))*$`,
  'i',
)

/**
 * Nothing that covers the text around it or makes the window's drag region as large as the page, and no columns of text:
 * narrow ones are as many as there are words.
 */
export const STYLE_PROPERTY =
  /^(?:(?:align|background|border|fill|flex|grid|justify|list|margin|overflow|padding|stop|stroke|text|word)(?:-[a-z-]+)?|font-(?:family|size|style|variant|weight)|column-gap|(?:min-|max-)?(?:width|height)|box-(?:shadow|sizing)|color|display|float|clear|gap|opacity|letter-spacing|line-height|vertical-align|white-space)$/

// Without a scheme it is a path, and one letter is a drive.
const LINK = /^(?:(?:https?|mailto|ftp|file|[a-z]):|[^:/?#]*(?:[/?#]|$))/i
// Other classes are those of the pages, with which an answer could pose as a part of them.
const CLASS =
  /^(?:language-.*|math-(?:inline|display)|contains-task-list|task-list-item|footnotes|sr-only|data-footnote-backref|markdown-section|unknown-tag)$/

const PLAIN_ATTRIBUTES = words(
  'id title lang dir alt align vAlign width height colSpan rowSpan span scope start reversed type value min max open',
  'checked disabled controls color size dateTime ariaLabel ariaDescribedBy style',
  'dataFootnotes dataFootnoteRef dataFootnoteBackref dataSectionId dataHeadingLevel data-section-id data-heading-level',
  'viewBox preserveAspectRatio d points x y x1 y1 x2 y2 cx cy r rx ry dx dy offset gradientUnits',
)
/** The browser reads these as CSS. */
const DRAWING_ATTRIBUTES = words(
  'fill fillOpacity fillRule stroke strokeWidth strokeOpacity strokeLineCap strokeLineJoin strokeDashArray opacity',
  'stopColor stopOpacity transform gradientTransform fontSize fontFamily fontWeight textAnchor dominantBaseline',
)
const EMBEDDED: [string, RegExp] = ['src', /^data:/i]

/** All that foreign HTML may hold. A picture keeps its address for the element that asks before it loads. */
export const ALLOWED_HTML: Options = {
  tagNames: ELEMENTS,
  strip: DROPPED_ELEMENTS,
  attributes: {
    '*': [
      ['className', CLASS],
      ...PLAIN_ATTRIBUTES,
      ...DRAWING_ATTRIBUTES.map((name): [string, RegExp] => [name, PLAIN_CSS]),
    ],
    a: [['href', LINK]],
    img: ['src'],
    audio: [EMBEDDED],
    video: [EMBEDDED],
    source: [EMBEDDED],
  },
  ancestors: {},
  clobber: [],
  protocols: {},
  required: {},
}
