import type { Element, ElementContent, Root, Text } from 'hast'

const DROPPED_ELEMENT =
  /^(?:script|style|iframe|frame|frameset|fencedframe|portal|object|embed|applet|form|base|meta|link|title|menuitem|set|animate.*)$/i
// What runs script, moves the focus, loads pictures by a second way, opens a layer above the page, or means something
// to React.
const DROPPED_ATTRIBUTE =
  /^(?:on.*|ref|key|children|is|autofocus|autoplay|accesskey|contenteditable|srcdoc|ping|srcset|imagesrcset|poster|background|popover.*|command.*)$/i
const ADDRESS = /^(?:href|xlinkhref|src|action|formaction|data)$/i
// A style may load pictures, cover the text around it, or make the window's drag region as large as the page.
const REFUSED_STYLE = /\\|(?:image-set|image|src)\s*\(|(?:^|[;\s/])position\s*:|app-?region/i
const OUTSIDE_REFERENCE = /url\s*\(\s*(?!\s*['"]?(?:#|data:))/i

const runsScript = (value: string) => /^(?:java|vb)script:/i.test(value.replace(/[\s\0-\x1f]/g, ''))
const text = (value: string): Text => ({ type: 'text', value })

/**
 * Takes out of foreign HTML whatever would act by itself, and shows tags that are no elements as text. Links keep their
 * address, since no click navigates; pictures keep theirs for the element that asks before it loads.
 */
export const cleanHtml = () => (tree: Root) => clean(tree, false)

function clean(parent: Root | Element, inSvg: boolean) {
  parent.children = parent.children.flatMap((node): ElementContent[] => {
    if (node.type !== 'element') return [node as ElementContent]
    const { tagName: name } = node
    if (DROPPED_ELEMENT.test(name)) return []
    for (const [attribute, value] of Object.entries(node.properties))
      if (isRefused(name, attribute, Array.isArray(value) ? value.join(' ') : String(value)))
        delete node.properties[attribute]
    const svg = (inSvg || name === 'svg') && name !== 'foreignObject'
    clean(node, svg)
    if (/^(?:[a-z][a-z0-9]*|[A-Z]\w*)$/.test(name) || (inSvg && /^[a-z][\w-]*$/i.test(name))) return [node]
    return [
      {
        type: 'element',
        tagName: 'span',
        properties: { className: ['unknown-tag'] },
        children: [text(`<${name}>`), ...node.children, text(`</${name}>`)],
      },
    ]
  })
}

function isRefused(element: string, attribute: string, value: string): boolean {
  if (DROPPED_ATTRIBUTE.test(attribute) || OUTSIDE_REFERENCE.test(value)) return true
  if (attribute === 'style') return REFUSED_STYLE.test(value)
  if (!ADDRESS.test(attribute)) return false
  return /^(?:a|area|img)$/i.test(element) ? runsScript(value) : !/^\s*(?:#|data:)/i.test(value)
}
