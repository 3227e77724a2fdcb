import type { DataRouter } from 'react-router'
import { RouterProvider } from 'react-router/dom'
import { ConfirmProvider } from '../shell/feedback/confirm'
import { Toaster } from '../shell/feedback/toast'
import { CloseConfirmModal } from './window/close-confirm-modal'

/** Questions and notices lie outside the router, so they stay while the address changes. */
export const AppContent = ({ router }: { router: DataRouter }) => (
  <>
    <ConfirmProvider>
      <RouterProvider router={router} />
      <CloseConfirmModal />
    </ConfirmProvider>
    <Toaster />
  </>
)
