/** The seven catalogs are half a megabyte, which the sign-in window neither needs nor waits for. */
async function withTexts<View>(view: Promise<View>): Promise<View> {
  const [loaded, { bootstrapDrellisI18n }] = await Promise.all([view, import('../shell/i18n')])
  bootstrapDrellisI18n()
  return loaded
}

/** The views of the top, whose code is fetched when they are first shown. */
export const lazyViews = {
  layout: () => withTexts(import('./layout/app')),
  login: () => import('./login/login'),
  workbench: () => withTexts(import('./workbench/workbench')),
}
