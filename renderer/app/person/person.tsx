/*
 * Draws a menu on the left and the chosen section on the right. The query parameter `active` is
 * the state it goes by: a click writes it, the page renders again, and the section is looked up
 * from it. An address without a known section shows the profile and is then rewritten to say so.
 */
import { CircleUserRound, Folder, Info, Settings } from 'lucide-react'
import type { ReactNode } from 'react'
import { useEffect } from 'react'
import { useSearchParams } from 'react-router'
import { AboutSection } from './about-section'
import { ProfileSection } from './profile-section'
import { SettingsSection } from './settings-section'
import { WorkDirectorySection } from './work-directory-section'

interface Section {
  label: string
  icon: ReactNode
  content: ReactNode
}

/**
 * `satisfies` checks each entry but keeps the exact keys, from which `PersonSection` is derived.
 * The elements are only descriptions; a section mounts when its `content` is drawn.
 */
const sectionItems = {
  profile: { label: '账号信息', icon: <CircleUserRound />, content: <ProfileSection /> },
  workspace: { label: '工作目录', icon: <Folder />, content: <WorkDirectorySection /> },
  settings: { label: '系统设置', icon: <Settings />, content: <SettingsSection /> },
  about: { label: '关于我们', icon: <Info />, content: <AboutSection /> },
} satisfies Record<string, Section>

type PersonSection = keyof typeof sectionItems

/**
 * The order of the keys is the order in the menu.
 */
const PERSON_SECTION_KEYS = Object.keys(sectionItems) as PersonSection[]

const normalizePersonSection = (value: string | null) => PERSON_SECTION_KEYS.find(key => key === value) ?? 'profile'

/** The account and the settings of the program. The chosen section stands in the address. */
export function Person() {
  const [query, setQuery] = useSearchParams()
  const asked = query.get('active')
  const active = normalizePersonSection(asked)
  const { label, content } = sectionItems[active]

  const open = (section: PersonSection, options?: { replace: boolean }) =>
    setQuery(current => {
      // Changes the parameters at hand instead of building new ones, so others in the address
      // stay.
      current.set('active', section)
      return current
    }, options)

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another address asks for this.
  useEffect(() => {
    // Replaces the history entry, or going back would land on the bad address and be sent forward
    // again. `?active=foo` becomes `?active=profile`; then both values are equal and the effect
    // rests.
    if (asked !== active) open(active, { replace: true })
  }, [asked, active])

  return (
    <div className="mx-auto flex min-h-full max-w-240 gap-10 px-6 pt-6 pb-10">
      <nav aria-label="个人中心设置" className="flex w-40 shrink-0 flex-col gap-0.5 pt-11">
        {PERSON_SECTION_KEYS.map(key => (
          <button
            key={key}
            type="button"
            aria-current={key === active ? 'page' : undefined}
            onClick={() => open(key)}
            className="flex h-8 select-none items-center gap-2.5 rounded-md px-2.5 text-left transition-colors hover:bg-hover active:bg-pressed aria-[current=page]:bg-hover aria-[current=page]:font-medium [&>svg]:size-4 [&>svg]:text-muted-foreground aria-[current=page]:[&>svg]:text-brand"
          >
            {sectionItems[key].icon}
            {sectionItems[key].label}
          </button>
        ))}
      </nav>
      <section className="min-w-0 flex-1">
        <h1 className="mb-4 font-semibold text-xl leading-7">{label}</h1>
        <div className="rounded-lg border">{content}</div>
      </section>
    </div>
  )
}
