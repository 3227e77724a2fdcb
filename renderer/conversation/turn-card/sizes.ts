/** The list of steps, in pixels and rows. */
export const SIZE_CONFIG = {
  activityRowHeight: 24,
  /** More than that scroll. */
  maxVisibleActivities: 15,
  /** The rows after these come in together. */
  staggeredAnimationLimit: 10,
} as const
