/**
 * Features by which each window with an address bar loads that bar's suggestion lists as web pages, in a process of
 * their own. That takes as much of the processor as all the rest of Chromium's start.
 */
export const ADDRESS_BAR_PAGES = 'WebUIOmniboxPopup,WebUIOmniboxAimPopup'
