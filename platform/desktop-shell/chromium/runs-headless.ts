const hasNoDisplay = (): boolean => process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY

/** Holds for the program's own window and for every Chrome that it starts. */
export const runsHeadless = (): boolean => process.env.KORVANE_HEADLESS === '1' || hasNoDisplay()
