/*
 * Lets a page subscribe by channel name and later end subscriptions singly, by listener, by
 * channel or all together. The map holds what on has added, and every ending goes through one
 * function that stops the chosen ones and keeps the rest.
 */
import type { ChannelListener, GenericChannelBridge } from '../common/ipc/window'
import { invoke, on, once, send } from '../platform/desktop-shell/bridge'

interface Subscription {
  listener: ChannelListener
  stop(): void
}

const subscriptions = new Map<string, Subscription[]>()

/**
 * A channel without subscriptions left loses its entry, so the map's keys are the channels in use.
 */
function end(channel: string, isMeant: (subscription: Subscription) => boolean): void {
  const kept: Subscription[] = []
  for (const subscription of subscriptions.get(channel) ?? []) {
    if (isMeant(subscription)) subscription.stop()
    else kept.push(subscription)
  }
  if (kept.length > 0) subscriptions.set(channel, kept)
  else subscriptions.delete(channel)
}

export const genericChannelBridge: GenericChannelBridge = {
  on(channel, listener) {
    // The empty object stands where listeners expect an event; the payload starts at their second
    // argument.
    const subscription = { listener, stop: on(channel, (...args) => listener({}, ...args)) }
    subscriptions.set(channel, [...(subscriptions.get(channel) ?? []), subscription])
    // Compares the record and not the listener, so a listener added twice loses this one
    // registration only.
    return () => end(channel, other => other === subscription)
  },
  once(channel, listener) {
    once(channel, (...args) => listener({}, ...args))
  },
  off(channel, listener) {
    end(channel, subscription => !listener || subscription.listener === listener)
  },
  removeAll(channel) {
    for (const name of channel === undefined ? [...subscriptions.keys()] : [channel]) end(name, () => true)
  },
  send,
  sendSync: () => undefined,
  invoke,
}
