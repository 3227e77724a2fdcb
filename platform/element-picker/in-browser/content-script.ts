/*
 * Runs the picker as an extension's content script, with its reports and orders carried by
 * Chrome's messages.
 */
import { startPicker } from './picker'

const obey = startPicker(report => chrome.runtime.sendMessage(report).catch(() => {}))
if (obey) chrome.runtime.onMessage.addListener(obey)
