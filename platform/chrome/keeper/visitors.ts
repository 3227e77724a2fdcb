import type { WebSocket } from 'ws'
import type { VisitNews } from './note'

/**
 * Who works in this Chrome: runs, and the user who signs in or designs a flow. When one of them has no more use for it, it
 * ends with the last.
 */
export class Visitors {
  private readonly present = new Set<WebSocket>()
  private hasHadPerson = false
  private endsWithLast = false
  private isEnding = false

  constructor(private readonly askToClose: () => void) {}

  /** The connection lasts as long as the visit. Its one message says that Chrome isn't needed any more. */
  join(socket: WebSocket, isPerson: boolean): void {
    if (this.isEnding) return void socket.terminate()
    const isAlone = this.present.size === 0
    const news = (isAlone: boolean) => JSON.stringify({ hasPerson: this.hasHadPerson, isAlone } satisfies VisitNews)
    socket.on('error', () => {}).on('close', () => this.leave(socket))
    socket.once('message', () => {
      this.endsWithLast = true
      this.leave(socket)
      // The connection of the last one ends with Chrome, which tells him that it is gone.
      if (this.present.size > 0) socket.close()
    })
    socket.send(news(isAlone))
    this.hasHadPerson ||= isPerson
    for (const other of this.present) other.send(news(false))
    this.present.add(socket)
  }

  private leave(socket: WebSocket): void {
    if (!this.present.delete(socket) || this.present.size > 0 || !this.endsWithLast) return
    this.isEnding = true
    this.askToClose()
  }
}
