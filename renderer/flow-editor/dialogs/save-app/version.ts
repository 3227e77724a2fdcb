export const HIGHEST_VERSION_PART = 99

/** Major, minor and patch. What is missing or no number counts as 0. */
export function readVersion(version: string): [number, number, number] {
  const [major = 0, minor = 0, patch = 0] = version.split('.').map(part => Number.parseInt(part, 10) || 0)
  return [major, minor, patch]
}

/** 1 when the first is higher, -1 when it is lower, else 0. */
export function compareVersions(first: string, second: string): number {
  const other = readVersion(second)
  return Math.sign(
    readVersion(first)
      .map((part, place) => part - (other[place] ?? 0))
      .find(Boolean) ?? 0,
  )
}

export function incrementVersion(version: string): string {
  const [major, minor, patch] = readVersion(version)
  if (patch < HIGHEST_VERSION_PART) return `${major}.${minor}.${patch + 1}`
  return minor < HIGHEST_VERSION_PART ? `${major}.${minor + 1}.0` : `${major + 1}.0.0`
}
