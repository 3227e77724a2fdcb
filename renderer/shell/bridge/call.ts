import type { Args, Push, Reply, Request } from '../../../common/ipc/contract'
import { pageGlobals } from './bridge'

/** Asks the main process. The channel's row gives the types of arguments and answer. */
// biome-ignore lint/suspicious/noExplicitAny: inference over every request needs an open type parameter.
export async function call<C extends Request<any, any>>(request: C, ...args: Args<C>): Promise<Reply<C>> {
  const bridge = pageGlobals().genericChannelBridge
  if (!bridge) throw new Error('当前程序服务未就绪，请稍后重试')
  // The handler behind the channel is typed by the same row.
  return (await bridge.invoke(request.channel, ...(args as unknown[]))) as Reply<C>
}

/** Hears a push channel until the returned function is called. A page outside the program hears nothing. */
export function onPush<A extends unknown[]>({ channel }: Push<A>, listener: (...args: A) => void): () => void {
  const bridge = pageGlobals().genericChannelBridge
  if (!bridge) return () => {}
  return bridge.on(channel, (_event, ...args) => listener(...(args as A)))
}
