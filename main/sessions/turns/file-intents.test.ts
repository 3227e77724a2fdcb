/*
 * Runs the two classifiers of user messages against tables of messages in Chinese and English. The
 * cases show both what matches and what keeps a match from counting.
 */
import { expect, it } from 'vitest'
import type { FileResourceRef } from '../../../common/knowledge/file-resources'
import { classifyFileResourceOperation, declaresPersistentOutput } from './file-intents'

/**
 * By default a single ready text file that can be queried, so a case names only the field that it
 * is about.
 */
const file = (fields: Partial<FileResourceRef> = {}): FileResourceRef => ({
  schemaVersion: 1,
  id: 'file_res_1',
  uri: 'file-resource://1',
  revision: '1',
  originKind: 'session_upload',
  displayName: 'sales.csv',
  mediaKind: 'text',
  mimeType: 'text/csv',
  sizeBytes: 1,
  state: 'ready',
  capabilities: ['read', 'query'],
  ...fields,
})

// "save  as" matches despite its two spaces, and "前 10 行" because a number may stand between the
// words. "导出\npdf" doesn't, since the dot in the patterns stops at a line break.
it.each([
  ['把表格导出为 PDF', [file()], 'transform'],
  ['Please save  as a nice docx', [file()], 'transform'],
  ['文件有哪些列？', [file()], 'query'],
  ["What's in this file?", [file()], 'query'],
  ['看看前 10 行', [file()], 'query'],
  ['文件有哪些列？', [file(), file({ id: 'file_res_2' })], undefined],
  ['文件有哪些列？', [file({ mediaKind: 'spreadsheet' })], undefined],
  ['[skill:report] 导出 pdf', [file()], undefined],
  ['导出\npdf', [file()], undefined],
  ['导出 pdf', [], undefined],
])('%j with %o asks for %s', (message, files, operation) => {
  expect(classifyFileResourceOperation(message, files)).toBe(operation)
})

// The first two cases differ in word order: the action comes before the artefact in one and after
// it in the other.
it.each([
  ['更新一下图表', true],
  ['这张图表需要调整', true],
  ['Could you fix the quarterly report?', true],
  ['How is the weather?', false],
  [' ', false],
])('%j wants a file that stays: %s', (message, isWanted) => {
  expect(declaresPersistentOutput(message)).toBe(isWanted)
})
