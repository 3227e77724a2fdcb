import type { RunnableAgent } from './runnable-agent'

/** The message that has a partner run one of its agents. People read it in the conversation, without the mention. */
export function buildRunnableAgentMentionPrompt(
  { slug, manifest }: { slug: string; manifest: Pick<RunnableAgent['manifest'], 'name'> },
  input: Record<string, unknown>,
): string {
  const { task, context, outputFormat, ...others } = input
  const rest = Object.entries(others).filter(([, value]) => toText(value) !== '')
  return [
    `[agent:${slug}]`,
    `运行智能体「${manifest.name}」`,
    typeof task === 'string' ? task.trim() : '',
    labelled('上下文：', context),
    labelled('输出格式：', outputFormat),
    rest.length > 0 ? `参数：\n${JSON.stringify(Object.fromEntries(rest), null, 2)}` : '',
  ]
    .filter(Boolean)
    .join('\n')
}

function labelled(label: string, value: unknown): string {
  const text = toText(value)
  return text && label + text
}

function toText(value: unknown): string {
  if (value === undefined || value === null) return ''
  return (typeof value === 'string' ? value : JSON.stringify(value)).trim()
}
