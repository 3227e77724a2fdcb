/**
 * Types for the plain JavaScript module; both arguments default to the running process.
 */
export function chromiumPlaces(environment?: NodeJS.ProcessEnv, platform?: NodeJS.Platform): string[]
