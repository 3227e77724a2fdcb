/**
 * Holds starter diagrams as ready Markdown: the helper sets its lines between the marks of a
 * mermaid fence, and each template pairs a menu label with such a block. The toolbar inserts the
 * text as it stands, so the indentation within the strings ends up in the user's document.
 */
const fence = (...lines: string[]) => ['```mermaid', ...lines, '```'].join('\n')

/** A small diagram of each kind, to start from. */
export const DIAGRAM_TEMPLATES = [
  { label: '流程图', text: fence('flowchart TD', '  A[开始] --> B{是否通过}', '  B -->|是| C[完成]', '  B -->|否| A') },
  { label: '时序图', text: fence('sequenceDiagram', '  用户->>系统: 提交申请', '  系统-->>用户: 返回结果') },
  {
    label: '类图',
    text: fence('classDiagram', '  class 订单 {', '    +编号', '    +提交()', '  }', '  订单 --> 客户'),
  },
  { label: '状态图', text: fence('stateDiagram-v2', '  [*] --> 待处理', '  待处理 --> 已完成', '  已完成 --> [*]') },
  {
    label: '甘特图',
    text: fence(
      'gantt',
      '  title 项目计划',
      '  dateFormat YYYY-MM-DD',
      '  section 准备',
      '  需求 :a1, 2026-01-05, 5d',
      '  设计 :after a1, 7d',
    ),
  },
  { label: '饼图', text: fence('pie title 客户来源', '  "官网" : 45', '  "推荐" : 35', '  "活动" : 20') },
]
