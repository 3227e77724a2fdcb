/*
 * Draws concentric rings round the logo and sets small icons on them, turning each icon's angle
 * and radius into an offset from the middle. It has no state and is hidden from assistive
 * technology.
 */
import { CalendarDays, ChartColumn, FileText, type LucideIcon, Mail, MessageCircle, Table2 } from 'lucide-react'

interface Place {
  Sign: LucideIcon
  /** Degrees clockwise from the right, and pixels from the middle. */
  angle: number
  radius: number
}

/**
 * Radii in pixels. An inset of 50% minus 88px gives a circle 176px across.
 */
const RINGS = [88, 144, 200]

/**
 * Each radius should match a ring, or the icon floats off the line. Angles serve as React keys, so
 * they must differ. As `top` grows downwards, positive angles lie below the middle: 98 degrees at
 * 200px gives about -28px across and 198px down, just left of the lowest point.
 */
const PLACES: Place[] = [
  { Sign: ChartColumn, angle: -62, radius: 144 },
  { Sign: Mail, angle: 24, radius: 144 },
  { Sign: Table2, angle: 148, radius: 144 },
  { Sign: MessageCircle, angle: -132, radius: 200 },
  { Sign: FileText, angle: -14, radius: 200 },
  { Sign: CalendarDays, angle: 98, radius: 200 },
]

/** The product's sign, and round it what partners take off people's hands. An ornament. */
export const PartnersPicture = ({ logo }: { logo: string }) => (
  <div aria-hidden className="relative size-110">
    {RINGS.map(radius => (
      <div
        key={radius}
        className="absolute rounded-full border border-brand/12"
        style={{ inset: `calc(50% - ${radius}px)` }}
      />
    ))}
    <img
      src={logo}
      alt=""
      draggable={false}
      className="absolute inset-0 m-auto size-20 drop-shadow-[0_10px_22px_rgb(53_82_176/28%)]"
    />
    {PLACES.map(({ Sign, angle, radius }) => (
      <div
        key={angle}
        className="absolute flex size-11 -translate-1/2 items-center justify-center rounded-xl border border-black/4 bg-background shadow-[0_6px_18px_rgb(53_82_176/12%)]"
        style={{
          left: `calc(50% + ${Math.cos((angle * Math.PI) / 180) * radius}px)`,
          top: `calc(50% + ${Math.sin((angle * Math.PI) / 180) * radius}px)`,
        }}
      >
        <Sign className="size-5 text-brand" />
      </div>
    ))}
  </div>
)
