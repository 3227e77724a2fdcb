import { errorText, FULL_DISK } from '../../common/error-text'

const ROOM_CHECK_INTERVAL_MS = 2_000

let tellOfWaiting = () => {}

/** Nobody else learns of it: the writes that wait for room have no caller who could say so. */
export function onWaitingForRoom(listener: () => void): void {
  tellOfWaiting = listener
}

export const isFullDisk = (error: unknown): boolean => errorText(error) === FULL_DISK

/** A full disk in words that tell the user what to do. Every other failure stays as it is. */
export const explainFullDisk = (error: unknown): unknown =>
  isFullDisk(error) ? new Error(FULL_DISK, { cause: error }) : error

/** For a write without which work would be lost, or show as running until the next start. The first try is at once. */
export async function saveOnceThereIsRoom(save: () => unknown): Promise<void> {
  for (;;) {
    try {
      await save()
      return
    } catch (error) {
      if (!isFullDisk(error)) throw error
    }
    tellOfWaiting()
    await new Promise(resolve => setTimeout(resolve, ROOM_CHECK_INTERVAL_MS).unref())
  }
}
