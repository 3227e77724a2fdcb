/** So many characters of a wanted text lead to it; the rest is compared in one go. */
const DEEPEST_LEVEL = 12

interface Branch {
  next?: Map<number, Branch>
  /** The places of the wanted texts whose way ends here. */
  places?: number[]
}

/** Tells which of many texts stand in another one, by their places in the list, in one walk through it. */
export function createTextFinder(wanted: readonly string[]): (text: string) => Set<number> {
  const root: Branch = {}
  for (const [place, text] of wanted.entries()) {
    let branch = root
    for (let level = 0; level < Math.min(text.length, DEEPEST_LEVEL); level++) {
      branch.next ??= new Map()
      const next = branch.next.get(text.charCodeAt(level)) ?? {}
      branch.next.set(text.charCodeAt(level), next)
      branch = next
    }
    branch.places ??= []
    branch.places.push(place)
  }

  return text => {
    const reached = new Set<Branch>()
    for (let start = 0; start < text.length; start++) {
      let branch: Branch | undefined = root
      for (let at = start; branch; at++) {
        if (branch.places) reached.add(branch)
        branch = branch.next?.get(text.charCodeAt(at))
      }
    }
    const begun = [...reached].flatMap(({ places = [] }) => places)
    const standsIn = (other = '') => other.length <= DEEPEST_LEVEL || text.includes(other)
    return new Set(begun.filter(place => standsIn(wanted[place])))
  }
}
