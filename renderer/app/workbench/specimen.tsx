import type { ReactNode } from 'react'

export const LONG_NAME =
  '华东大区第三季度重点客户回访与合同续签进度跟踪数字伙伴（Korvane 2026 年度试点项目专用版本）测试六十字'

/** A group of things of one kind. */
export const Group = ({ id, title, children }: { id: string; title: string; children: ReactNode }) => (
  <section id={id} aria-labelledby={`${id}-title`} className="scroll-mt-6 border-t pt-6 first:border-t-0 first:pt-0">
    <h2 id={`${id}-title`} className="mb-4 font-semibold text-lg">
      {title}
    </h2>
    <div className="flex flex-col gap-6">{children}</div>
  </section>
)

/** One thing in one line, each of its states with a word below the title. */
export const Line = ({ title, children }: { title: string; children: ReactNode }) => (
  <div className="grid grid-cols-[8rem_minmax(0,1fr)] items-start gap-4">
    <h3 className="pt-1.5 text-muted-foreground text-xs">{title}</h3>
    <div className="flex min-w-0 flex-wrap items-start gap-3">{children}</div>
  </div>
)

/** Draws what it holds as if the keyboard had reached it. */
export const Focused = ({ children }: { children: ReactNode }) => (
  <div data-show-focus="" className="min-w-0">
    {children}
  </div>
)
