import { lazy, Suspense } from 'react'
import { lazyPages } from '../shell/lazy-pages'

const AiSettingsPage = lazy(async () => ({ default: (await lazyPages.settings()).AiSettingsPage }))

/** Few people open the settings area, so its code is fetched only then. */
export const SettingsRoute = () => (
  <Suspense fallback={<p className="flex h-full items-center justify-center text-muted-foreground">正在加载设置…</p>}>
    <AiSettingsPage />
  </Suspense>
)
