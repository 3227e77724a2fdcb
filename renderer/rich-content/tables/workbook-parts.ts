/**
 * Holds the fixed parts of a workbook with a single sheet, as texts ready to be zipped. The parts
 * find each other by path and id: the package points to the workbook, and the workbook to its
 * sheet and its styles. Those paths must equal the names under which the parts are zipped, or a
 * spreadsheet program cannot open the file. Cells refer to a look by its position in the style
 * sheet, so the numbers in `S` and the order of the cellXfs entries must change together.
 */
const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE_TYPE = 'application/vnd.openxmlformats-package'
const SHEET_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

/**
 * The sheet that is built from the rows needs the same namespace as the workbook and the styles,
 * hence the export.
 */
export const SPREADSHEET = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
/**
 * The type of the whole file for the download. The workbook part inside has a longer one, ending
 * in .sheet.main+xml.
 */
export const WORKBOOK_TYPE = `${SHEET_TYPE}.sheet`

/** The place of each look in the style sheet below. */
export const S = {
  DEFAULT: 0,
  CURRENCY: 1,
  PERCENT_POS: 2,
  PERCENT_NEG: 3,
  PERCENT_ZERO: 4,
  NUMBER: 5,
  BOLD: 6,
  BOOL_YES: 7,
  BOOL_NO: 8,
  BADGE_SUCCESS: 9,
  BADGE_ERROR: 10,
  BADGE_DEFAULT: 11,
  CURRENCY_CENTS: 12,
} as const

/**
 * Each part needs a type: relationships and plain XML get theirs by extension, the three others by
 * their path with a leading slash. A further sheet would need its own Override here. The
 * declaration has to be the very first text of a part, so nothing may stand before it in these
 * templates.
 */
export const CONTENT_TYPES = `${DECLARATION}
<Types xmlns="${PACKAGE}/content-types">
  <Default Extension="rels" ContentType="${PACKAGE_TYPE}.relationships+xml"/>
  <Default Extension="xml" ContentType="application/xml"/>
  <Override PartName="/xl/workbook.xml" ContentType="${SHEET_TYPE}.sheet.main+xml"/>
  <Override PartName="/xl/worksheets/sheet1.xml" ContentType="${SHEET_TYPE}.worksheet+xml"/>
  <Override PartName="/xl/styles.xml" ContentType="${SHEET_TYPE}.styles+xml"/>
</Types>`

/**
 * The entry point of the package. The target is relative to the root of the zip.
 */
export const RELS = `${DECLARATION}
<Relationships xmlns="${PACKAGE}/relationships">
  <Relationship Id="rId1" Type="${OFFICE}/officeDocument" Target="xl/workbook.xml"/>
</Relationships>`

/**
 * The r:id has to match an Id in the relationships of the workbook below, not the rId1 of the
 * package above, since ids count only within their own part.
 */
export const WORKBOOK = `${DECLARATION}
<workbook xmlns="${SPREADSHEET}" xmlns:r="${OFFICE}">
  <sheets>
    <sheet name="Sheet1" sheetId="1" r:id="rId1"/>
  </sheets>
</workbook>`

/**
 * Targets are relative to the xl folder, so worksheets/sheet1.xml means xl/worksheets/sheet1.xml.
 * The styles are found by the type of their relationship and are named nowhere in the workbook.
 */
export const WORKBOOK_RELS = `${DECLARATION}
<Relationships xmlns="${PACKAGE}/relationships">
  <Relationship Id="rId1" Type="${OFFICE}/worksheet" Target="worksheets/sheet1.xml"/>
  <Relationship Id="rId2" Type="${OFFICE}/styles" Target="styles.xml"/>
</Relationships>`

/** Thirteen looks in the order of `S`: a number format and a font. */
export const STYLES = `${DECLARATION}
<styleSheet xmlns="${SPREADSHEET}">
  <numFmts count="4">
    <numFmt numFmtId="164" formatCode="$#,##0"/>
    <numFmt numFmtId="165" formatCode="0.0%"/>
    <numFmt numFmtId="166" formatCode="#,##0"/>
    <numFmt numFmtId="167" formatCode="$#,##0.00"/>
  </numFmts>
  <fonts count="5">
    <font><sz val="11"/><name val="Calibri"/></font>
    <font><sz val="11"/><name val="Calibri"/><color rgb="FF16A34A"/></font>
    <font><sz val="11"/><name val="Calibri"/><color rgb="FFDC2626"/></font>
    <font><sz val="11"/><name val="Calibri"/><b/></font>
    <font><sz val="11"/><name val="Calibri"/><color rgb="FF737373"/></font>
  </fonts>
  <fills count="2">
    <fill><patternFill patternType="none"/></fill>
    <fill><patternFill patternType="gray125"/></fill>
  </fills>
  <borders count="1">
    <border><left/><right/><top/><bottom/><diagonal/></border>
  </borders>
  <cellStyleXfs count="1">
    <xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>
  </cellStyleXfs>
  <cellXfs count="13">
    <xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>
    <xf numFmtId="164" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/>
    <xf numFmtId="165" fontId="1" fillId="0" borderId="0" xfId="0" applyNumberFormat="1" applyFont="1"/>
    <xf numFmtId="165" fontId="2" fillId="0" borderId="0" xfId="0" applyNumberFormat="1" applyFont="1"/>
    <xf numFmtId="165" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/>
    <xf numFmtId="166" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/>
    <xf numFmtId="0" fontId="3" fillId="0" borderId="0" xfId="0" applyFont="1"/>
    <xf numFmtId="0" fontId="1" fillId="0" borderId="0" xfId="0" applyFont="1"/>
    <xf numFmtId="0" fontId="4" fillId="0" borderId="0" xfId="0" applyFont="1"/>
    <xf numFmtId="0" fontId="1" fillId="0" borderId="0" xfId="0" applyFont="1"/>
    <xf numFmtId="0" fontId="2" fillId="0" borderId="0" xfId="0" applyFont="1"/>
    <xf numFmtId="0" fontId="4" fillId="0" borderId="0" xfId="0" applyFont="1"/>
    <xf numFmtId="167" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/>
  </cellXfs>
</styleSheet>`
