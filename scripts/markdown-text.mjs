// Long texts live in .md files; build and tests load them as strings alike.
export const markdownText = () => ({
  name: 'markdown-text',
  enforce: 'pre',
  transform(source, id) {
    if (!id.split('?')[0].endsWith('.md')) return undefined
    return { code: `export default ${JSON.stringify(source)}`, map: null, moduleType: 'js' }
  },
})
