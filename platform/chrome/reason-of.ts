import { errorText } from '../../common/error-text'

/** What Chrome and the library say in English, for people who read the run's log. */
const IN_CHINESE: [RegExp, string][] = [
  [/Timeout (\d+)000ms exceeded/, '等了 $1 秒没有完成'],
  [/Timeout (\d+)ms exceeded/, '等了 $1 毫秒没有完成'],
  [/(Page|Target) crashed/, '网页崩溃了'],
  [/context or browser has been closed|(Target|Page|Browser) (has been )?closed/, '标签页或 Chrome 已经关闭'],
  [/Execution context was destroyed|[Ff]rame (was|has been) detached/, '网页正好换成了另一页'],
  // Of a download, whoever has ended it.
  [/^canceled$/, '没有下载完：连接断开了，或者有人取消了下载'],
  [/Cannot navigate to invalid URL/, '网址写法有误'],
  [/Element is not an? (<input>|<select>)/, '这不是可以填写的元素'],
  [/Element is not attached|not attached to the DOM/, '元素已经不在网页上了'],
  [/(net::ERR_NAME_NOT_RESOLVED)/, '找不到这个网站（$1）'],
  [/(net::ERR_(?:INTERNET_DISCONNECTED|NETWORK_CHANGED|ADDRESS_UNREACHABLE))/, '网络没有连上（$1）'],
  [/(net::ERR_INVALID_AUTH_CREDENTIALS)/, '网站要先输入用户名和密码（$1）'],
  [/(net::ERR_CONNECTION_REFUSED)/, '网站拒绝连接（$1）'],
  [/(net::ERR_(?:CONNECTION_TIMED_OUT|TIMED_OUT))/, '网站没有及时响应（$1）'],
  [/(net::ERR_(?:CONNECTION_\w+|EMPTY_RESPONSE|HTTP2\w+))/, '与网站的连接断开了（$1）'],
  [/(net::ERR_(?:CERT|SSL)\w+)/, '网站的安全证书有问题（$1）'],
  [/(net::ERR_(?:PROXY|TUNNEL)\w+)/, '代理服务器连接不上（$1）'],
  [/(net::ERR_\w+)/, '网页没有打开（$1）'],
]

/** An error's first line only: below it the browser library lists what it did, typed texts included. */
export function reasonOf(error: unknown): string {
  const line = (errorText(error).split('\n')[0] ?? '').replace(/^\w+\.\w+: (Error: )?/, '')
  for (const [pattern, text] of IN_CHINESE) {
    const match = pattern.exec(line)
    if (match) return text.replace('$1', match[1] ?? '')
  }
  return line
}
