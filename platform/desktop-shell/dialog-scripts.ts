// The pickers of macOS and Windows are reached through the system's own script hosts. Both scripts are fixed texts;
// what they ask for reaches them as JSON data and never becomes part of a command.

/** JXA for `osascript`; the request is its only argument. Answers a JSON list, or null when cancelled. */
export const MACOS_PICKER = `
function run([request]) {
  const ask = JSON.parse(request)
  const app = Application.currentApplication()
  app.includeStandardAdditions = true
  app.activate()
  const options = { defaultLocation: Path(ask.folder) }
  if (ask.title) options.withPrompt = ask.title
  try {
    if (ask.kind === 'save') {
      if (ask.name) options.defaultName = ask.name
      return JSON.stringify([String(app.chooseFileName(options))])
    }
    options.multipleSelectionsAllowed = ask.several
    if (ask.kind === 'files' && ask.extensions.length > 0) options.ofType = ask.extensions
    const chosen = ask.kind === 'folder' ? app.chooseFolder(options) : app.chooseFile(options)
    return JSON.stringify([].concat(chosen).map(String))
  } catch (error) {
    if (error.errorNumber === -128) return 'null'
    throw error
  }
}`

/** PowerShell; the request stands in the environment. Answers a JSON list, or null when cancelled. */
export const WINDOWS_PICKER = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
Add-Type -AssemblyName System.Windows.Forms
[System.Windows.Forms.Application]::EnableVisualStyles()
$ask = $env:KORVANE_DIALOG | ConvertFrom-Json
if ($ask.kind -eq 'folder') {
  $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
  $dialog.SelectedPath = $ask.folder
  $dialog.ShowNewFolderButton = $ask.createFolder
  if ($ask.title) { $dialog.Description = $ask.title }
} else {
  if ($ask.kind -eq 'save') { $dialog = New-Object System.Windows.Forms.SaveFileDialog }
  else { $dialog = New-Object System.Windows.Forms.OpenFileDialog; $dialog.Multiselect = $ask.several }
  $dialog.InitialDirectory = $ask.folder
  $dialog.FileName = $ask.name
  $dialog.Filter = $ask.filter
  if ($ask.title) { $dialog.Title = $ask.title }
}
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
if ($dialog.ShowDialog($owner) -ne 'OK') { 'null'; exit 0 }
if ($ask.kind -eq 'folder') { $chosen = @($dialog.SelectedPath) } else { $chosen = @($dialog.FileNames) }
ConvertTo-Json -Compress -InputObject $chosen`
