/*
 * Connects pages to the cloud socket and answers a failed request with a logged message instead of
 * a rejection.
 */
import { socket as channels, type SocketOutcome } from '../../../common/ipc/channels/system'
import type { SocketService } from '../../cloud/cloud-socket'
import { handleFamily } from '../../desktop/handle-family'
import { logFailure } from '../outcome'

export function registerSocketIpc(service: SocketService): void {
  handleFamily(channels, {
    connect: () => answer(channels.connect, () => service.connect()),
    disconnect: () => answer(channels.disconnect, () => service.disconnect()),
    // The void drops the service's return value, so the page gets undefined on success.
    sendMessage: (_context, message) => answer(channels.sendMessage, () => void service.sendMessage(message)),
  })
}

async function answer<T>(request: { channel: string }, work: () => T | Promise<T>): Promise<T | SocketOutcome> {
  try {
    // Awaiting inside the try catches a rejected promise as well as a direct throw.
    return await work()
  } catch (error) {
    return { success: false, message: logFailure(request, error, 'socket 操作失败') }
  }
}
