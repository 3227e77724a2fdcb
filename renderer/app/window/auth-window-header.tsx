import logo from '../pictures/logo.svg'
import { drawsWindowControls } from './frame'
import { WindowControls } from './window-controls'

/** The head of a window without a frame, before anybody is signed in. */
export const AuthWindowHeader = () =>
  drawsWindowControls && (
    <header className="window-drag flex h-9 shrink-0 items-center gap-2 pl-3">
      <img src={logo} alt="" width={18} height={18} draggable={false} />
      <span className="flex-1 font-medium">Korvane</span>
      <WindowControls />
    </header>
  )
