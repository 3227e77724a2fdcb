/** The views of the top, whose code is fetched when they are first shown. */
export const lazyViews = {
  layout: () => import('./layout/app'),
  login: () => import('./login/login'),
  workbench: () => import('./workbench/workbench'),
}
