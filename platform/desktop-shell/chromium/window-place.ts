import { readFileSync, writeFileSync } from 'node:fs'
import type { Rectangle } from '../types'

/** What a window keeps from one start to the next. The size is the one outside of the maximised state. */
export interface WindowPlace {
  width: number
  height: number
  isMaximized: boolean
}

const isLength = (value: unknown) => Number.isInteger(value) && Number(value) > 0

export function readPlace(file: string): WindowPlace | undefined {
  try {
    const { width, height, isMaximized } = JSON.parse(readFileSync(file, 'utf8'))
    return isLength(width) && isLength(height) ? { width, height, isMaximized: isMaximized === true } : undefined
  } catch {
    // None yet, or a torn one: the window opens as at the first start.
    return undefined
  }
}

export const writePlace = (file: string, place: WindowPlace): void => writeFileSync(file, JSON.stringify(place))

/** The wanted frame, made smaller and moved as far as the area demands. */
export function fitInto(area: Rectangle, wanted: Rectangle): Rectangle {
  const width = Math.min(wanted.width, area.width)
  const height = Math.min(wanted.height, area.height)
  const between = (least: number, value: number, most: number) => Math.max(least, Math.min(value, most))
  return {
    x: between(area.x, wanted.x, area.x + area.width - width),
    y: between(area.y, wanted.y, area.y + area.height - height),
    width,
    height,
  }
}
