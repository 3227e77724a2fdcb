const MAX_SIZE = 5 * 1024 * 1024

/** What the model takes: sizes in bytes, edges in pixels, qualities of JPEG. */
export const IMAGE_LIMITS = {
  /** The largest image, as encoded for the model. */
  MAX_SIZE,
  /** The largest file read as it is: Base64 makes four bytes out of three. */
  MAX_RAW_SIZE: Math.floor(MAX_SIZE * 0.75),
  OPTIMAL_EDGE: 1568,
  JPEG_QUALITY_HIGH: 90,
  JPEG_QUALITY_FALLBACK: 75,
} as const
