import '../ui/theme.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { ConfirmProvider } from '../shell/feedback/confirm'
import { Toaster } from '../shell/feedback/toast'
import { Workbench } from './workbench/workbench'

const root = document.getElementById('root')
if (!root) throw new Error('The page has no root element')
createRoot(root).render(
  <StrictMode>
    <ConfirmProvider>
      <Workbench />
    </ConfirmProvider>
    <Toaster />
  </StrictMode>,
)
