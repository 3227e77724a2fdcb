/*
 * Shows Markdown rendering, the code viewer, preview overlays and the rich text editor with sample
 * answers. A chosen answer appears whole, or grows step by step as a streamed reply would: a timer
 * raises the number of characters shown until it reaches the length of the text. One state value
 * names the open overlay, so the two exclude each other. File and link clicks only raise a toast.
 */
import { useEffect, useState } from 'react'
import { RichTextEditor } from '../../rich-content/editor/rich-text-editor'
import { Markdown } from '../../rich-content/markdown/markdown'
import { CodePreviewOverlay } from '../../rich-content/overlays/code-preview-overlay'
import { GenericOverlay } from '../../rich-content/overlays/generic-overlay'
import { HighlightedCodeViewer } from '../../rich-content/overlays/highlighted-code-viewer'
import { appToast } from '../../shell/feedback/toast'
import { Button, Tabs } from '../../ui'
import chinese from './answers/chinese.md'
import english from './answers/english.md'
import hostile from './answers/hostile.md'
import { Group, Line } from './specimen'

/**
 * One fenced block with a thousand lines. The viewers show it without its fence through slice(6,
 * -5): six characters for the opening fence, ts and line break, five for the line break, closing
 * fence and last line break. Numbered from 120, the lines end at 1119, so a change to the fence,
 * the count or the start must be carried through to those places.
 */
const LONG_CODE = `\`\`\`ts\n${Array.from({ length: 1_000 }, (_, line) => `const value${line} = compute(${line}, 'text') // ${line}`).join('\n')}\n\`\`\`\n`

const ANSWERS = {
  chinese: { label: '中文', text: chinese },
  english: { label: 'English', text: english },
  code: { label: '长代码', text: LONG_CODE },
  hostile: { label: '外来内容', text: hostile },
}
type AnswerName = keyof typeof ANSWERS
/**
 * Object.keys returns plain strings, hence the cast. The tabs follow the order of the object.
 */
const ANSWER_TABS = (Object.keys(ANSWERS) as AnswerName[]).map(value => ({ value, label: ANSWERS[value].label }))

const openFile = (path: string) => appToast.info(`文件 ${path}`)
const openUrl = (url: string) => appToast.info(`网址 ${url}`)

export function RichContent() {
  const [name, setName] = useState<AnswerName>('chinese')
  const { text } = ANSWERS[name]
  // Undefined means that the answer isn't being written and is shown whole, since slice(0,
  // undefined) cuts nothing off. Zero starts the growth from an empty text.
  const [written, setWritten] = useState<number>()
  const [overlay, setOverlay] = useState<'code' | 'text'>()
  const closeOverlay = () => setOverlay(undefined)
  // Turns false once the count reaches the length, which stops the timer and the button's loading
  // state. The count is left as it is, because slice accepts a number past the end.
  const growing = written !== undefined && written < text.length
  useEffect(() => {
    if (!growing) return
    // Each step sets up the next through the changed count. A text of 1000 characters grows by 17
    // at a time and is complete after 59 steps, about three seconds; other long texts take about
    // as long, as the step scales with the length.
    const timer = setTimeout(() => setWritten(written + Math.ceil(text.length / 60)), 50)
    return () => clearTimeout(timer)
  }, [growing, written, text])
  return (
    <Group id="rich-content" title="富文本">
      <Line title="Markdown">
        <Tabs
          label="回答"
          look="segments"
          items={ANSWER_TABS}
          value={name}
          onValueChange={next => {
            setName(next)
            // Without this, the count from the previous answer would cut the new one short and go
            // on growing it.
            setWritten(undefined)
          }}
        />
        <Button loading={growing} onClick={() => setWritten(0)}>
          逐步写出
        </Button>
        <section aria-label="回答正文" className="w-full max-w-190">
          <Markdown growing={growing} onFileClick={openFile} onUrlClick={openUrl}>
            {text.slice(0, written)}
          </Markdown>
        </section>
      </Line>
      <Line title="Markdown, full">
        <Markdown mode="full" className="w-full max-w-190" onFileClick={openFile} onUrlClick={openUrl}>
          {english}
        </Markdown>
      </Line>
      <Line title="HighlightedCodeViewer">
        <div className="h-60 w-full overflow-hidden rounded-lg border">
          <HighlightedCodeViewer code={LONG_CODE.slice(6, -5)} filePath="src/values.ts" startLine={120} />
        </div>
      </Line>
      <Line title="Overlays">
        <Button onClick={() => setOverlay('code')}>代码预览</Button>
        <Button onClick={() => setOverlay('text')}>文本对比</Button>
        <CodePreviewOverlay
          isOpen={overlay === 'code'}
          onClose={closeOverlay}
          content={LONG_CODE.slice(6, -5)}
          filePath="/work/project/src/values.ts"
          command="sed -n 120,1119p src/values.ts"
          startLine={120}
          numLines={1_000}
          totalLines={2_400}
        />
        <GenericOverlay
          isOpen={overlay === 'text'}
          onClose={closeOverlay}
          content=""
          title="notes.md"
          diffMode
          originalContent={english}
          modifiedContent={chinese}
          error="The file has changed since it was read."
        />
      </Line>
      <Line title="RichTextEditor">
        <RichTextEditor value={'# 岗位说明\n\n每天早上核对一次库存 :tada:\n价格 $p$ 变化超过 5% 时通知负责人。'} />
        <RichTextEditor height={120} />
        <RichTextEditor readOnly value={'只读的**说明**，见 [网站](https://example.com)。'} />
      </Line>
    </Group>
  )
}
