import type { Element, ElementContent, Root, Text } from 'hast'
import type { Root as MarkdownRoot, Nodes } from 'mdast'
import rehypeSanitize from 'rehype-sanitize'
import type { PluggableList } from 'unified'
import { ALLOWED_HTML, ELEMENTS, EMPTY_DROPPED_ELEMENTS, PLAIN_CSS, STYLE_PROPERTY } from './allowed-html'

const KNOWN = new Set([...ELEMENTS, ...EMPTY_DROPPED_ELEMENTS].map(name => name.toLowerCase()))

/** `List<String>` and `<your-token>` are words: a tag that is no element and is never closed stays text. */
export const keepLoneTags = () => (tree: MarkdownRoot, file: { value: unknown }) => {
  const closers = String(file.value).matchAll(/<\/([a-z][^\s<>/]*)/gi)
  const closed = new Set(Array.from(closers, ([, name = '']) => name.toLowerCase()))
  // Nobody writes elements like names of types: `Array<Link>`, `Vec<U>`.
  const isElement = (name: string) =>
    closed.has(name.toLowerCase()) || (KNOWN.has(name.toLowerCase()) && !/^[A-Z](?![A-Z\d])/.test(name))
  const visit = (node: Nodes) => {
    if (node.type === 'html')
      node.value = node.value.replace(/<([a-z][^\s<>/]*)/gi, (tag, name) => (isElement(name) ? tag : `&lt;${name}`))
    else if ('children' in node) node.children.forEach(visit)
  }
  visit(tree)
}

const text = (value: string): Text => ({ type: 'text', value })

function prepare(parent: Root | Element, inSvg: boolean) {
  parent.children = parent.children.map((node): ElementContent => {
    if (node.type !== 'element') return node as ElementContent
    const { tagName: name, properties } = node
    if (properties.style) properties.style = keepPlainStyle(String(properties.style))
    prepare(node, inSvg || name === 'svg')
    if (inSvg || /^[a-z][a-z0-9]*$/.test(name)) return node
    return {
      type: 'element',
      tagName: 'span',
      properties: { className: ['unknown-tag'] },
      children: [text(`<${name}>`), ...node.children, text(`</${name}>`)],
    }
  })
}

const keepPlainStyle = (style: string) =>
  style
    .split(';')
    .filter(rule => STYLE_PROPERTY.test(rule.split(':', 1).join().trim().toLowerCase()) && PLAIN_CSS.test(rule))
    .join(';') || undefined

/** Shows tags with unusual names as text, and lets only known elements, attributes and styles pass. */
export const CLEAN_HTML: PluggableList = [() => (tree: Root) => prepare(tree, false), [rehypeSanitize, ALLOWED_HTML]]
