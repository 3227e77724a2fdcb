/**
 * A step names its element by an XPath, and the element picker adds others that found the same one, the most lasting
 * first. An author who writes a path of his own means that one alone.
 */
export const otherPaths = (xpath: string, allXPaths: readonly string[]): string[] =>
  allXPaths.includes(xpath) ? allXPaths.filter(other => other !== xpath) : []

/** Whether it ends at the n-th element of its kind, whatever now stands there. */
export const isByPosition = (xpath: string): boolean => /\/([\w-]+|\*\[local-name\(\)="[^"]*"\])\[\d+\]$/.test(xpath)

/** Whether it says what the element is, so that its absence means something. A class may be that of any neighbour. */
export const isByName = (xpath: string): boolean => !isByPosition(xpath) && !xpath.includes('@class')
