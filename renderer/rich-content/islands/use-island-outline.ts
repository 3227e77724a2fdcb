import { animate, useMotionValue } from 'motion/react'
import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'
import {
  computeHiddenPose,
  computeMorphDelta,
  type IslandPose,
  type IslandTransition,
  type IslandTransitionConfig,
  type MorphTarget,
} from './island-motion'

const VISIBLE_POSE: IslandPose = { x: 0, y: 0, scaleX: 1, scaleY: 1 }
const POSE_KEYS = ['x', 'y', 'scaleX', 'scaleY', 'opacity'] as const

interface OutlineInputs {
  /** Lies where the outline comes to rest, and never moves with it. */
  place: RefObject<HTMLElement | null>
  isVisible: boolean
  /** Without an entry it is simply there when it mounts. */
  enters: boolean
  /** Begins at the hidden pose even while the last exit is under way. */
  restarts: boolean
  morphFrom?: MorphTarget | null
  config: IslandTransitionConfig
  transition: IslandTransition
}

/** The outline's style: it springs in, follows the size of its view, and leaves the way it came. */
export function useIslandOutline({ place, isVisible, enters, restarts, morphFrom, config, transition }: OutlineInputs) {
  const { duration, bounce } = transition
  const spring = { type: 'spring', duration, bounce } as const
  const pose = {
    x: useMotionValue(0),
    y: useMotionValue(0),
    scaleX: useMotionValue(1),
    scaleY: useMotionValue(1),
    opacity: useMotionValue(isVisible && !(enters && duration > 0) ? 1 : 0),
  }
  const size = { width: useMotionValue<number | string>('auto'), height: useMotionValue<number | string>('auto') }
  const spawnPose = useRef<IslandPose>(undefined)

  function measureHiddenPose() {
    const element = place.current
    const morph =
      morphFrom && element
        ? computeMorphDelta(element.getBoundingClientRect(), morphFrom, element.offsetWidth, element.offsetHeight)
        : undefined
    return computeHiddenPose(config, morph, window)
  }

  function moveTo(target: IslandPose, opacity: number, animated: boolean) {
    const values = { ...target, opacity }
    for (const key of POSE_KEYS) {
      if (animated) animate(pose[key], values[key], spring)
      else pose[key].jump(values[key])
    }
  }

  const show = useEffectEvent(() => {
    spawnPose.current = measureHiddenPose()
    if (pose.opacity.get() === 0 || (restarts && enters)) moveTo(spawnPose.current, 0, false)
    moveTo(VISIBLE_POSE, 1, duration > 0)
  })
  const hide = useEffectEvent(() => {
    if (spawnPose.current) moveTo(spawnPose.current, 0, duration > 0)
  })
  // Measured before the first paint, so the very first frame lies on the target.
  useLayoutEffect(() => (isVisible ? show() : hide()), [isVisible])

  function resize(to: { width: number; height: number }) {
    for (const key of ['width', 'height'] as const) {
      if (duration > 0 && size[key].get() !== 'auto') animate(size[key], to[key], spring)
      else size[key].jump(to[key])
    }
  }

  return { style: { ...pose, ...size }, resize }
}
