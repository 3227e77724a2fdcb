// The tray is reached through small programs. Their scripts are fixed texts; what they show reaches them as data.
// Each writes lines ("shown", "hidden", "click", or the number of a menu item) and ends when its input does.

/**
 * Python around yad, whose command line it gets. yad outlives the end of its input, and runs on in silence where no
 * panel takes its icon; so X11 itself is asked whether one owns the tray. Panels come late at sign-in, and crash.
 */
export const LINUX_TRAY = `
import ctypes, select, subprocess, sys
x = ctypes.CDLL('libX11.so.6')
x.XOpenDisplay.restype = ctypes.c_void_p
x.XInternAtom.restype = x.XGetSelectionOwner.restype = ctypes.c_ulong
display = ctypes.c_void_p(x.XOpenDisplay(None))
if not display: sys.exit(1)
tray = ctypes.c_ulong(x.XInternAtom(display, b'_NET_SYSTEM_TRAY_S%d' % x.XDefaultScreen(display), 0))
icon = subprocess.Popen(sys.argv[1:], stdin=subprocess.DEVNULL)
told = None
try:
    while icon.poll() is None:
        state = 'shown' if x.XGetSelectionOwner(display, tray) else 'hidden'
        if state != told: print(state, flush=True)
        told = state
        if select.select([sys.stdin], [], [], 1)[0]: break
finally:
    icon.kill()`

/** JXA for `osascript`; the request is its only argument. A click on a status item always opens its menu. */
export const MACOS_TRAY = `
ObjC.import('Cocoa')
function run([request]) {
  const ask = JSON.parse(request)
  const say = line => $.NSFileHandle.fileHandleWithStandardOutput.writeData($(line + '\\n').dataUsingEncoding(4))
  const app = $.NSApplication.sharedApplication
  app.setActivationPolicy($.NSApplicationActivationPolicyAccessory)
  const method = implementation => ({ types: ['void', ['id']], implementation })
  ObjC.registerSubclass({
    name: 'TrayTarget',
    methods: { 'choose:': method(item => say(item.tag)), 'end:': method(() => app.terminate(null)) },
  })
  const target = $.TrayTarget.alloc.init
  const item = $.NSStatusBar.systemStatusBar.statusItemWithLength(-1)
  const image = $.NSImage.alloc.initWithContentsOfFile(ask.icon)
  image.size = { width: 18, height: 18 }
  item.button.image = image
  item.button.toolTip = ask.tooltip
  item.menu = $.NSMenu.alloc.init
  ask.labels.forEach((label, index) => {
    const entry = item.menu.addItemWithTitleActionKeyEquivalent(label, 'choose:', '')
    entry.target = target
    entry.tag = index
  })
  const input = $.NSFileHandle.fileHandleWithStandardInput
  $.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(
    target, 'end:', $.NSFileHandleReadToEndOfFileCompletionNotification, input)
  input.readToEndOfFileInBackgroundAndNotify
  say('shown')
  app.run
}`

/** PowerShell; the request stands in the environment. */
export const WINDOWS_TRAY = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$ask = $env:KORVANE_TRAY | ConvertFrom-Json
$tray = New-Object System.Windows.Forms.NotifyIcon
$tray.Icon = [System.Drawing.Icon]::FromHandle((New-Object System.Drawing.Bitmap $ask.icon).GetHicon())
$tray.Text = $ask.tooltip
$tray.ContextMenuStrip = New-Object System.Windows.Forms.ContextMenuStrip
foreach ($label in $ask.labels) { [void]$tray.ContextMenuStrip.Items.Add($label) }
$tray.ContextMenuStrip.add_ItemClicked({ [Console]::WriteLine($this.Items.IndexOf($_.ClickedItem)) })
$tray.add_MouseClick({ if ($_.Button -eq 'Left') { [Console]::WriteLine('click') } })
$tray.Visible = $true
[Console]::WriteLine('shown')
$ended = [Console]::OpenStandardInput().ReadAsync((New-Object byte[] 1), 0, 1)
$timer = New-Object System.Windows.Forms.Timer -Property @{ Interval = 250; Enabled = $true }
$timer.add_Tick({ if ($ended.IsCompleted) { [System.Windows.Forms.Application]::Exit() } })
[System.Windows.Forms.Application]::Run()
$tray.Dispose()`
