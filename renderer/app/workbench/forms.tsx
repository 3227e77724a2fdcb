/*
 * Lays out the form controls in labelled rows, several in more than one state: filled, empty,
 * disabled, invalid or focused. Controls of one kind share a single piece of state, so a choice
 * made in one shows up in each sibling bound to the same value. The ParamControl grid is driven by
 * data: one row is built for each entry of an object whose keys serve as control type, row label
 * and React key. Nothing leaves the component, and a remount brings back the starting values.
 */
import { useState } from 'react'
import { CodeEditor } from '../../shell/forms/code-editor'
import { DatePicker } from '../../shell/forms/date-picker'
import { MultiSelect } from '../../shell/forms/multi-select'
import { ParamControl } from '../../shell/forms/param-control'
import { TimePicker } from '../../shell/forms/time-picker'
import { Disclosure, FormRow, Input } from '../../ui'
import { Focused, Group, Line, LONG_NAME } from './specimen'

/**
 * Value and label are the same text, so the strings held in the selection state are also what the
 * user reads. The ParamControl rows get only the label strings.
 */
const LABELS = ['合同', '发票', '客户', '供应商', '会议纪要', LONG_NAME].map(label => ({ value: label, label }))
const SCRIPT = `// 汇总本周的订单
async function summarize(orders) {
  const total = orders.reduce((sum, order) => sum + order.amount, 0)
  return { count: orders.length, total: total.toFixed(2) }
}`

/**
 * Each value is a string, whatever the control: the switches hold 'true' or 'false', the
 * multi-select holds a JSON array as text, and the input holds two lines joined by \n. A new key
 * here adds a row to the grid with no other change.
 */
const PARAMS = {
  input: 'https://example.com/a\nhttps://example.com/b',
  textarea: '',
  password: 'secret',
  number: '3',
  date: '2024-02-29',
  time: '08:30:00',
  checkbox: 'true',
  switch: 'false',
  'single-select': '合同',
  'multi-select': '["合同","客户"]',
  file: '/home/me/订单.xlsx',
  folder: '',
}

export function Forms() {
  // The end date picker is always given an empty value but writes here too, so a day picked there
  // appears in the first and the disabled picker while its own field stays empty.
  const [day, setDay] = useState('2024-02-29')
  const [time, setTime] = useState('08:30')
  const [labels, setLabels] = useState(['合同', '客户'])
  const [code, setCode] = useState(SCRIPT)
  // A change copies the whole object and replaces one key. The other rows keep their values, and
  // the row order holds because the key already exists.
  const [params, setParams] = useState(PARAMS)
  return (
    <Group id="forms" title="表单控件">
      <Line title="DatePicker">
        <DatePicker className="w-56" aria-label="开始日期" value={day} onValueChange={setDay} />
        <DatePicker className="w-56" aria-label="结束日期" value="" onValueChange={setDay} />
        <DatePicker className="w-56" aria-label="日期" disabled value={day} onValueChange={setDay} />
      </Line>
      <Line title="TimePicker">
        <TimePicker className="w-56" aria-label="执行时间" value={time} onValueChange={setTime} />
        <TimePicker className="w-56" aria-label="精确时间" precision="second" value="" onValueChange={setTime} />
        <Focused>
          <TimePicker className="w-56" aria-label="时间" aria-invalid value={time} onValueChange={setTime} />
        </Focused>
      </Line>
      <Line title="MultiSelect">
        <MultiSelect
          className="w-80"
          aria-label="标签"
          creatable
          options={LABELS}
          value={labels}
          onValueChange={setLabels}
        />
        <MultiSelect className="w-56" aria-label="空标签" options={LABELS} value={[]} onValueChange={setLabels} />
        <MultiSelect
          className="w-56"
          aria-label="长标签"
          disabled
          options={LABELS}
          value={[LONG_NAME]}
          onValueChange={setLabels}
        />
      </Line>
      <Line title="CodeEditor">
        <CodeEditor value={code} onChange={setCode} />
      </Line>
      <Line title="ParamControl">
        <div className="grid w-full grid-cols-3 gap-4">
          {Object.entries(params).map(([kind, value]) => (
            <FormRow key={kind} label={kind}>
              <ParamControl
                controlType={kind}
                options={LABELS.map(({ label }) => label)}
                value={value}
                onChange={next => setParams({ ...params, [kind]: next })}
              />
            </FormRow>
          ))}
        </div>
      </Line>
      <Line title="Disclosure">
        <Disclosure className="w-80" title={LONG_NAME}>
          …
        </Disclosure>
        <Disclosure className="w-80" title="通用配置" defaultOpen>
          <FormRow label="标签在左侧" layout="columns">
            <Input />
          </FormRow>
        </Disclosure>
      </Line>
    </Group>
  )
}
