export interface AvatarGradient {
  /** The two ends of the ground. */
  color1: string
  color2: string
  bloomColor: string
  // Places within the picture, in percent.
  x1: string
  y1: string
  x2: string
  y2: string
  bloomCx: string
  bloomCy: string
}

/** The first character of the name, in capitals. */
export const getAgentAvatarText = (name: string): string => ([...name.trim()][0] ?? 'A').toUpperCase()

/** Numbers from 0 up to 1, always the same ones for the same text. */
export function createSeededRandom(seedText: string): () => number {
  let seed = 0
  for (const character of seedText) seed = (seed * 31 + character.charCodeAt(0)) % 2 ** 32
  return () => {
    seed = (seed * 1_664_525 + 1_013_904_223) % 2 ** 32
    return seed / 2 ** 32
  }
}

const hsl = (hue: number, saturation: number, lightness: number) => `hsl(${hue}, ${saturation}%, ${lightness}%)`

/** A dark and a light colour that lie well apart. The order of the draws decides how every known agent looks. */
export function generateImpactfulGradient(seedText: string): AvatarGradient {
  const random = createSeededRandom(seedText)
  const darkHue = Math.floor(random() * 360)
  const lightHue = (darkHue + 60 + random() * 180) % 360
  const dark = hsl(darkHue, 70 + random() * 30, 15 + random() * 15)
  const light = hsl(lightHue, 40 + random() * 40, 85 + random() * 10)
  const angle = (Math.floor(random() * 360) * Math.PI) / 180
  const along = (direction: number) => `${Math.round(50 + 50 * direction)}%`
  const ends = {
    x1: along(Math.cos(angle)),
    y1: along(Math.sin(angle)),
    x2: along(Math.cos(angle + Math.PI)),
    y2: along(Math.sin(angle + Math.PI)),
  }
  const bloomCx = `${Math.round(20 + random() * 60)}%`
  const bloomCy = `${Math.round(20 + random() * 60)}%`
  const [color1, color2] = random() > 0.5 ? [dark, light] : [light, dark]
  return { color1, color2, bloomColor: hsl((darkHue + lightHue) / 2, 100, 55), ...ends, bloomCx, bloomCy }
}
