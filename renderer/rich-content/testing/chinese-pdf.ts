/** A document in Chinese whose font lies in no file, as many programs write it. Each page has a link. */
export function chinesePdf(pages: number, title = '季度报告'): Uint8Array {
  // An object's number is its place in this list, counted from 1. The five here are fixed, and
  // each page adds three: the page, its drawing and its link. Pages therefore have the numbers 6,
  // 9, 12 and so on.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Kids[${Array.from({ length: pages }, (_, page) => `${6 + page * 3} 0 R`).join(' ')}]/Count ${pages}>>`,
    '<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UTF16-H/DescendantFonts[4 0 R]>>',
    '<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 4>>/DW 1000/W[1 95 500]/FontDescriptor 5 0 R>>',
    '<</Type/FontDescriptor/FontName/STSong-Light/Flags 6/FontBBox[-25 -254 1000 880]/ItalicAngle 0/Ascent 880/Descent -120/CapHeight 880/StemV 93>>',
  ]
  for (let page = 1; page <= pages; page++) {
    const lines = [
      `${title}第${page}页`,
      ...Array.from({ length: 30 }, (_, line) => `客户回访记录${line + 1}，续签进度正常。`),
    ]
    // The texts are written as hex digits, so the drawing is pure ASCII and its length in
    // characters is also the length in bytes declared below.
    const drawing = `BT /F1 14 Tf 22 TL 72 760 Td ${lines.map(line => `<${utf16(line)}> Tj T*`).join(' ')} ET`
    const number = 6 + (page - 1) * 3
    objects.push(
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents ${number + 1} 0 R/Resources<</Font<</F1 3 0 R>>>>/Annots[${number + 2} 0 R]>>`,
      `<</Length ${drawing.length}>>stream\n${drawing}\nendstream`,
      '<</Type/Annot/Subtype/Link/Rect[72 755 200 778]/Border[0 0 0]/A<</S/URI/URI(https://example.com/report)>>>>',
    )
  }
  let file = '%PDF-1.4\n'
  // The cross-reference table needs the byte offset of each object, and entries of exactly 20
  // bytes, which the padding and the blank before the line break ensure.
  const places = objects.map((object, index) => {
    const place = file.length
    file += `${index + 1} 0 obj${object}endobj\n`
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join('')}`
  // The table begins where the objects end, so file.length is its offset.
  return new TextEncoder().encode(
    `${file}${table}trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF`,
  )
}

/**
 * Four hex digits for each UTF-16 unit, as the encoding of the font expects: 第 becomes 7b2c.
 */
const utf16 = (text: string) =>
  Array.from({ length: text.length }, (_, index) => text.charCodeAt(index).toString(16).padStart(4, '0')).join('')
