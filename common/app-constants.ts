export const App_Name = 'Korvane'
export const APP_VERSION = '1.0.0'

/** The flow designer's socket server on the loopback address. */
export const WS_PORT = 22033

/** The app executor's socket server on the loopback address. */
export const ACTUATOR_PORT = 35798

/** The pages' origin, the same at every start: local storage hangs on it. */
export const PAGE_ORIGIN = 'http://korvane.localhost'
