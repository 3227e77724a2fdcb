/*
 * Pins down `findNameFault`: 30 characters still pass, outer blanks don't count, and a name with
 * forbidden characters passes only while unchanged.
 */
import { expect, it } from 'vitest'
import { findNameFault } from './partner-form'

it.each([
  ['数'.repeat(30), '', undefined],
  [' 运营_助手-2 ', '', undefined],
  ['  ', '', '请输入数字伙伴名称'],
  ['a'.repeat(31), '', '数字伙伴名称不能超过 30 个字符'],
  ['运营 助手', '', '名称只能包含中英文、数字、下划线和横线'],
  ['运营 助手', '运营 助手', undefined],
  ['运营 助手2', '运营 助手', '名称只能包含中英文、数字、下划线和横线'],
])('checks the name "%s" of a partner called "%s"', (name, currentName, fault) => {
  expect(findNameFault(name, currentName)).toBe(fault)
})
