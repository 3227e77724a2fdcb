import { readFileSync, writeFileSync } from 'node:fs'
import { z } from 'zod'
import type { Rectangle } from '../types'

const WindowPlace = z.object({ width: z.int().positive(), height: z.int().positive(), isMaximized: z.boolean() })

/** What a window keeps from one start to the next. The size is the one outside of the maximised state. */
export type WindowPlace = z.infer<typeof WindowPlace>

export function readPlace(file: string): WindowPlace | undefined {
  try {
    return WindowPlace.parse(JSON.parse(readFileSync(file, 'utf8')))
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
