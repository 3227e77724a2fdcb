import type { ErrorCode, TypedError } from '../../../common/sessions/typed-error'

type Failure = Partial<Pick<TypedError, 'title' | 'message' | 'details'>> & { code?: string }

/** What happened and what the user can do about it. */
const EXPLANATIONS: Record<ErrorCode, string> = {
  invalid_api_key:
    '模型服务不接受当前的密钥。如果您接入了自己的模型，请检查 settings.json 里的密钥，改好后重新启动程序；否则请退出登录后重新登录。',
  invalid_credentials:
    '模型服务不接受当前的密钥。如果您接入了自己的模型，请检查 settings.json 里的密钥，改好后重新启动程序；否则请退出登录后重新登录。',
  expired_oauth_token:
    '登录或密钥已失效。请退出登录后重新登录；如果您接入了自己的模型，请检查 settings.json 里的密钥，改好后重新启动程序。',
  token_expired: '登录已过期，请重新登录。',
  mcp_auth_required: '登录已过期，请重新登录。',
  mcp_unreachable: '连接不上工具服务。请检查网络，然后再发一次。',
  billing_error: '模型服务的账户余额不足或额度已用完。请充值，或换一个模型，然后再发一次。',
  rate_limited: '模型服务的请求太多，或额度已用完。请过一会儿再发；如果一直这样，请检查账户的额度。',
  service_error: '模型服务暂时不可用。请过一会儿再发一次。',
  service_unavailable: '模型服务暂时不可用。请过一会儿再发一次。',
  provider_error: '模型服务暂时不可用。请过一会儿再发一次。',
  network_error: '连接不上模型服务。请检查网络，然后再发一次。',
  proxy_error: '网络中的代理或防火墙拦下了发给模型的请求。请检查代理设置，或换一个网络。',
  model_no_tool_support: '这个模型不能使用工具，数字伙伴无法靠它工作。请换一个模型。',
  invalid_model: '模型服务没有这个模型。请换一个模型，或检查模型的名称。',
  data_policy_error: '由于账户的隐私设置，模型服务拒绝了请求。请到服务商的网站修改设置，或换一个模型。',
  invalid_request: '模型服务拒绝了这次请求。请换个说法再发一次；如果内容很长或带有图片，请先减少一些。',
  answer_refused: '模型拒绝回答这个请求。请换一种说法，或开始新任务。',
  empty_answer: '模型没有给出回答。请重试，或换一个模型。',
  request_too_large: '内容超出了模型能接受的大小。请缩短内容，或开始新任务。',
  image_too_large: '图片太大，模型无法读取。请缩小图片，然后在新任务里发送。',
  unknown_error: '回答没有完成。请再发一次。',
}

/** Where one code stands for several causes. */
const BY_TITLE: Readonly<Record<string, string>> = {
  'Image Could Not Be Read': '模型无法读取其中的图片。请把图片另存为 PNG 或 JPEG，或去掉图片，然后再发一次。',
  'Output Too Large': '回答太长，超出了模型一次能写的长度。请把任务分成几步。',
  'AI provider returned no answer': '模型没有给出回答。请再发一次。',
}

const LONGEST_QUOTE = 300

/** Some providers answer everything as if the request itself were wrong. */
function readReason(reply: string): ErrorCode {
  if (/\b(?:credit|balance|quota|billing)\b|余额|额度|欠费/i.test(reply)) return 'billing_error'
  const isAboutModel = /^model:|\bmodel\b.*\b(?:not|unknown|invalid)\b|no such model|模型.*不存在/i.test(reply)
  return isAboutModel ? 'invalid_model' : 'invalid_request'
}
const HAN = /\p{Script=Han}/u

/** What the user reads of a failed turn, at once and when the conversation is opened again. */
export function explainFailure({ code, title = '', message = '', details = [] }: Failure): string {
  const reply = details.map(detail => /^(?:API message|Error): (.+)/s.exec(detail)?.[1]).find(Boolean)
  // The local cloud and this program say themselves what to do, in whole sentences.
  if (reply && HAN.test(reply) && reply.endsWith('。')) return reply
  const explained = reply && code === 'invalid_request' ? readReason(reply) : code
  const known =
    BY_TITLE[title] ?? (explained && Object.hasOwn(EXPLANATIONS, explained) && EXPLANATIONS[explained as ErrorCode])
  // The texts of this program's own checks already say what to do.
  if (!known || HAN.test(message)) return [title, message].filter(Boolean).join('：') || '运行失败'
  return reply ? `${known}\n模型服务的原话：${shorten(reply)}` : known
}

const shorten = (text: string): string => (text.length > LONGEST_QUOTE ? `${text.slice(0, LONGEST_QUOTE)}…` : text)
