import { createContext, useContext } from 'react'

/**
 * Where popovers of a dialog are put. A modal dialog stops the wheel everywhere but inside itself, so a list that lay
 * at the end of the body could not be scrolled.
 */
export const LayerHome = createContext<HTMLElement | null>(null)

export const useLayerHome = () => useContext(LayerHome)
