const SOURCE_LABELS = new Map([
  ['local', '本地'],
  ['session_upload', '用户上传'],
  ['session_artifact', '会话产物'],
  ['workspace_artifact', '工作区产物'],
  ['ai_generated', 'AI 生成'],
  ['douyin', '抖音'],
  ['qianchuan', '千川'],
  ['pexels', 'Pexels'],
])

/** Where a material came from, as people read it and search for it. */
export const materialSourceLabel = (source: string): string => SOURCE_LABELS.get(source) ?? '未知来源'
