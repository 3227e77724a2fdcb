/*
 * Sets out the kit's form controls in their various states: filled, empty, focused, invalid,
 * disabled and loading. Several specimens of one control share a single piece of state, so a
 * change in one shows in the others bound to it. Others are given a fixed value and keep their
 * look whatever is chosen, though their callbacks may still set the shared state. Inputs with a
 * defaultValue are uncontrolled and keep their own text.
 */
import { AtSign } from 'lucide-react'
import { useState } from 'react'
import {
  Checkbox,
  Combobox,
  FileDropZone,
  FormRow,
  Input,
  InputGroup,
  RadioGroup,
  SearchField,
  SecretField,
  Select,
  Switch,
  Textarea,
} from '../../ui'
import { Focused, Group, Line, LONG_NAME } from './specimen'

/**
 * Covers the kinds of option a list has to show: with and without a description, with a long
 * label, and disabled. The specimens below select fast, deep and long by value, so those values
 * must stay in the list.
 */
const MODELS = [
  { value: '', label: '全部' },
  { value: 'fast', label: '快速', description: '日常问答，几秒内答完' },
  { value: 'deep', label: '深入', description: '分析与写作，会多想一会儿' },
  { value: 'long', label: LONG_NAME },
  { value: 'off', label: '已停用', disabled: true },
]
/**
 * Label and value are the same text, so the initial city below has to be spelled exactly as it is
 * here.
 */
const CITIES = ['上海', '北京', '广州', '深圳', '杭州', '成都', '武汉', '西安', '南京', '苏州', '重庆', '天津'].map(
  name => ({ value: name, label: name }),
)

export function Fields() {
  // Shared through typing by four of the inputs and the first form row. Typing in one changes them
  // all, the disabled one included.
  const [text, setText] = useState('华东客户回访')
  // Followed by the first Select and by the one in the last form row. The other Selects have fixed
  // values but still call setModel: choosing deep in the invalid one leaves it as it is, while the
  // two bound ones change to deep.
  const [model, setModel] = useState('fast')
  // The second Combobox is disabled and does not follow this value.
  const [city, setCity] = useState('杭州')
  // Bound to the first search field only; the disabled one keeps a fixed value.
  const [search, setSearch] = useState('合同')
  // The type admits null as well as text because setSecret is passed straight to the field as its
  // callback. The second field has a constant value and ignores changes.
  const [secret, setSecret] = useState<string | null>('')
  // Bound to the first checkbox, to the plain, small, loading and disabled switches, and to the
  // switch in a form row. The partly ticked checkbox is fixed at indeterminate, so a click on it
  // can change the others but not itself.
  const [ticked, setTicked] = useState(true)
  // The union matches the values of the two radio options, so a new option needs its value added
  // here as well.
  const [exit, setExit] = useState<'tray' | 'quit'>('tray')
  // The handler asks only for an event whose target has a string value, so it needs no React event
  // type. It is spread into an input as a pair, which keeps value and onChange together and the
  // input controlled.
  const typing = { value: text, onChange: (event: { target: { value: string } }) => setText(event.target.value) }
  // One width for nearly all the controls, so the long samples are cut or wrapped within the same
  // space. SecretField gets it from a wrapping div instead of its own className.
  const cell = 'w-56'
  return (
    <Group id="fields" title="输入">
      <Line title="Input">
        <Input aria-label="名称" className={cell} {...typing} />
        <Input aria-label="名称" className={cell} placeholder="请输入名称" />
        <Focused>
          <Input aria-label="名称" className={cell} {...typing} />
        </Focused>
        <Input aria-label="名称" className={cell} aria-invalid {...typing} />
        <Input aria-label="名称" className={cell} disabled {...typing} />
        <Input aria-label="名称" className={cell} defaultValue={LONG_NAME} />
      </Line>
      <Line title="Textarea">
        <Textarea aria-label="说明" className={cell} defaultValue={LONG_NAME} />
        <Textarea aria-label="说明" className={cell} placeholder="这位伙伴负责什么？" />
        <Textarea aria-label="说明" className={cell} disabled defaultValue="只读的说明" />
      </Line>
      <Line title="InputGroup">
        <InputGroup aria-label="邮箱" className={cell} before={<AtSign />} placeholder="name@example.com" />
        <Focused>
          <InputGroup aria-label="时限" className={cell} after={<span className="pr-1">分钟</span>} defaultValue="30" />
        </Focused>
        <InputGroup aria-label="时限" className={cell} aria-invalid after={<span className="pr-1">分钟</span>} />
      </Line>
      <Line title="SearchField">
        <SearchField className={cell} value={search} onValueChange={setSearch} placeholder="搜索伙伴" />
        <SearchField className={cell} value="" onValueChange={setSearch} placeholder="搜索伙伴" disabled />
      </Line>
      <Line title="SecretField">
        <div className={cell}>
          <SecretField aria-label="密钥" saved value={secret} onValueChange={setSecret} />
        </div>
        <div className={cell}>
          <SecretField aria-label="密钥" saved={false} value="sk-demo" onValueChange={() => {}} />
        </div>
      </Line>
      <Line title="Select">
        <Select aria-label="模型" className={cell} options={MODELS} value={model} onValueChange={setModel} />
        <Select aria-label="模型" className={cell} options={MODELS} value={undefined} onValueChange={setModel} />
        <Focused>
          <Select aria-label="模型" className={cell} options={MODELS} value="long" onValueChange={setModel} />
        </Focused>
        <Select aria-label="模型" className={cell} aria-invalid options={MODELS} value="" onValueChange={setModel} />
        <Select aria-label="模型" className={cell} disabled options={MODELS} value="deep" onValueChange={setModel} />
      </Line>
      <Line title="Combobox">
        <Combobox aria-label="城市" className={cell} options={CITIES} value={city} onValueChange={setCity} />
        <Combobox aria-label="城市" className={cell} disabled options={CITIES} value="" onValueChange={setCity} />
      </Line>
      <Line title="Checkbox, Switch">
        <Checkbox checked={ticked} onCheckedChange={setTicked}>
          不再提示
        </Checkbox>
        <Checkbox checked="indeterminate" onCheckedChange={setTicked}>
          部分选中
        </Checkbox>
        <Checkbox checked={false} disabled onCheckedChange={setTicked}>
          不可选
        </Checkbox>
        <Switch aria-label="通知" checked={ticked} onCheckedChange={setTicked} />
        <Switch aria-label="通知" size="sm" checked={ticked} onCheckedChange={setTicked} />
        <Focused>
          <Switch aria-label="通知" checked={false} onCheckedChange={setTicked} />
        </Focused>
        <Switch aria-label="通知" loading checked={ticked} />
        <Switch aria-label="通知" disabled checked={ticked} />
      </Line>
      <Line title="RadioGroup">
        <RadioGroup
          aria-label="关闭窗口时"
          value={exit}
          onValueChange={setExit}
          options={[
            { value: 'tray', label: '最小化到系统托盘', description: '伙伴继续在后台工作' },
            { value: 'quit', label: '退出应用' },
          ]}
        />
      </Line>
      <Line title="FileDropZone">
        <FileDropZone
          className="w-72"
          title="拖入文件，或点击选择"
          hint="支持 PDF、Word、Excel，单个不超过 20 MB"
          onFiles={() => {}}
        />
        <FileDropZone className="w-72" title="正在读取…" loading onFiles={() => {}} />
      </Line>
      <Line title="FormRow">
        <div className="flex w-80 flex-col gap-4">
          <FormRow label="伙伴名称" required help="名称会显示在会话列表里。">
            <Input {...typing} />
          </FormRow>
          <FormRow label="手机号" error="手机号应为 11 位数字。">
            <Input defaultValue="1380013" />
          </FormRow>
        </div>
        <div className="flex w-80 flex-col gap-4">
          <FormRow label="退出确认提示" help="关闭窗口前先询问。" layout="beside">
            <Switch checked={ticked} onCheckedChange={setTicked} />
          </FormRow>
          <FormRow label="默认模型" layout="beside">
            <Select className="w-32" options={MODELS} value={model} onValueChange={setModel} />
          </FormRow>
        </div>
      </Line>
    </Group>
  )
}
