/*
 * Prints an error to the terminal and, unless headless, also shows it in a dialog of the operating
 * system. Each platform has a list of commands, tried in turn until one starts; the call blocks
 * until that program ends.
 */
import { spawnSync } from 'node:child_process'
import { localeFallback } from '../locale-fallback'

const YAD_LOOK = ['--center', '--width=480', '--borders=12', '--image=dialog-error', '--button=确定:0']

/**
 * With `--no-markup`, characters such as `<` or `&` in the text are shown as they are.
 */
const LINUX_BOXES = [
  (title: string, text: string) => ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${text}`],
  (title: string, text: string) => ['yad', ...YAD_LOOK, '--no-markup', `--title=${title}`, `--text=${text}`],
  (title: string, text: string) => ['kdialog', '--title', title, '--error', text],
  (title: string, text: string) => ['xmessage', '-center', `${title}\n\n${text}`],
]

/**
 * Title and text arrive as arguments of `run`, so quotes in them need no escaping.
 */
const MACOS_BOX = 'on run box\ndisplay alert (item 1 of box) message (item 2 of box) as critical\nend run'
const WINDOWS_BOX =
  'Add-Type -AssemblyName System.Windows.Forms; ' +
  "[void][Windows.Forms.MessageBox]::Show($env:KORVANE_BOX_TEXT, $env:KORVANE_BOX_TITLE, 'OK', 'Error')"

/** Waits until the user has read it. Without a screen the text goes to the terminal only. */
export function showErrorBox(title: string, text: string, headless: boolean): void {
  console.error(`${title}\n${text}`)
  if (headless) return
  const boxes =
    process.platform === 'darwin'
      ? [['osascript', '-e', MACOS_BOX, title, text]]
      : process.platform === 'win32'
        ? [['powershell.exe', '-NoProfile', '-Command', WINDOWS_BOX]]
        : LINUX_BOXES.map(box => box(title, text))
  for (const [command = '', ...args] of boxes) {
    const env = { ...process.env, ...localeFallback(), KORVANE_BOX_TITLE: title, KORVANE_BOX_TEXT: text }
    // `error` is set when the program could not be started, for example because it is not
    // installed. A non-zero exit code still counts as shown.
    if (!spawnSync(command, args, { env, stdio: 'ignore' }).error) return
  }
}
