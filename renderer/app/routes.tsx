import { Navigate, type RouteObject } from 'react-router'
import { lazyPages } from '../shell/lazy-pages'
import { lazyViews } from './lazy-views'
import { leftMenuRouters } from './left-menu'
import { PageFailure } from './page-failure'
import type { RouteEntry } from './route-entry'
import { InitPage } from './start-gate/init-page'

const toRoute = ({ path, index, element, children }: RouteEntry): RouteObject =>
  index ? { index, element } : { path, element, children: children?.map(toRoute) }

/** The largest page. The menu fetches it ahead, so it is there when somebody opens a partner. */
const chatPage: RouteObject = {
  path: '/ai-workspaces/:wkpCode/chat',
  lazy: async () => ({ Component: (await lazyPages.chat()).WorkspaceSessionPage }),
}

const partnerManagePage: RouteObject = {
  path: '/ai-workspaces/:wkpCode/manage',
  lazy: async () => ({ Component: (await lazyPages.partnerManage()).WorkspaceManagePage }),
}

const flowEditorPage: RouteObject = {
  path: '/taskFlowChart',
  lazy: async () => ({ Component: (await lazyPages.flowEditor()).TaskFlowChart }),
}

/**
 * No address checks who is signed in: the gate at "/init" and the frame do. Layout and sign-in window are fetched by
 * the router, which shows the old page until they are there.
 */
export const routers: RouteObject[] = [
  {
    errorElement: <PageFailure />,
    HydrateFallback: () => null,
    children: [
      { path: '/', element: <Navigate to="/init" replace /> },
      {
        lazy: async () => ({ Component: (await lazyViews.layout()).default }),
        children: [
          {
            errorElement: <PageFailure />,
            children: [...leftMenuRouters.map(toRoute), chatPage, partnerManagePage, flowEditorPage],
          },
        ],
      },
      { path: '/init', element: <InitPage /> },
      ...(['login', 'register'] as const).map(
        (loginState): RouteObject => ({
          path: `/${loginState}`,
          lazy: async () => {
            const { Login } = await lazyViews.login()
            return { element: <Login loginState={loginState} /> }
          },
        }),
      ),
      { path: '/test', lazy: async () => ({ Component: (await lazyViews.workbench()).Workbench }) },
      { path: '*', element: <Navigate to="/" replace /> },
    ],
  },
]
