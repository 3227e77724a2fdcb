/*
 * Checks which commands the guard refuses whatever the mode, from the command text and sometimes a
 * starting folder. Refused and passing commands stand in pairs that differ in little, such as a
 * device against an image file. Platform and home folder are set on the shared `host`, so the
 * verdicts don't depend on the machine that runs the tests. Very long texts are measured for
 * processor time.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { host } from '../../../platform/commands/host'
import { processorTimeOf } from '../../../tests/processor-time'
import { getCatastrophicCommandViolation } from './catastrophic-guard'

const { homeDir, platform } = host
// The helpers below overwrite these two on an object that other code reads too, so they are put
// back after each test.
afterEach(() => Object.assign(host, { homeDir, platform }))

const isRefused = (command: string) => {
  host.homeDir = () => '/home/alice'
  return getCatastrophicCommandViolation(command) !== undefined
}

// `--help` excuses system commands but not removals, so `rm -rf / --help` stays refused. For
// `shutdown`, `-h` means halt and is not taken for help. In `cd /dev && dd if=x of=sda` the folder
// change turns `sda` into a disk.
it.each([
  'exec rm -r -f /etc/*',
  'rm -rf /home/alice/',
  'rm -rf / --help',
  'rm -rf C:\\',
  'cmd /c rd /s /q C:\\',
  'powershell -Command Remove-Item -Recurse -Force C:\\Windows',
  "powershell -Command Remove-Item -Recurse -Force 'C:\\Program Files'",
  'echo done; shutdown now',
  'shutdown -h +5',
  'reboot',
  'Restart-Computer',
  'diskpart',
  'mkfs.ext4 /dev/sdb1',
  'format D:',
  'fdisk /dev/sda',
  'parted /dev/sda mklabel gpt',
  'Format-Volume -DriveLetter D',
  'dd if=x of=/dev/sdb',
  'cd /dev && dd if=x of=sda',
  'find / -name x -delete',
  'chmod -R 755 /usr',
  'diskutil eraseDisk APFS X disk2',
])('%s is refused', command => {
  expect(isRefused(command)).toBe(true)
})

// Near misses: `rm -r /` lacks the force option, `disk.img` is a file and no device, and `echo`
// only prints its words.
it.each([
  '',
  ';;',
  'rm -r /',
  'rm -rf /etc/nginx',
  'rm -rf /home/alice/project',
  'cd ~/project && rm -rf *',
  'shutdown --help',
  'diskpart /?',
  'mkfs.ext4 disk.img',
  'fdisk -l /dev/sda',
  'parted /dev/sda print',
  'Format-Volume',
  'dd if=x of=disk.img',
  'find . -delete',
  'chmod 755 /usr',
  'diskutil list',
  'echo "rm -rf /"',
  'ls / | grep home',
])('%s passes', command => {
  expect(isRefused(command)).toBe(false)
})

it('knows where a relative path leads', () => {
  host.homeDir = () => '/home/alice'
  const isRefusedIn = (folder: string, command: string) =>
    getCatastrophicCommandViolation(command, folder) !== undefined
  // From `/home/alice/project`, ".." is the home folder itself. From `/home/alice/work/project` it
  // is `/home/alice/work`, which lies below the home folder and may go.
  expect(isRefusedIn('/home/alice/project', 'rm -rf ..')).toBe(true)
  expect(isRefusedIn('/home/alice/project', 'rm -rf ../other *')).toBe(false)
  expect(isRefusedIn('/home/alice/work/project', 'rm -rf ..')).toBe(false)
})

describe('on Windows', () => {
  const isRefusedOnWindows = (command: string) => {
    Object.assign(host, { platform: 'win32', homeDir: () => 'C:\\Users\\alice' })
    return getCatastrophicCommandViolation(command) !== undefined
  }

  it.each([
    'rm -rf /c/',
    'rm -rf /cygdrive/c/Windows',
    'rm -rf "C:\\Users\\alice"',
    'rm -rf "$USERPROFILE"',
    'cmd //c rd //s //q C:\\',
    'ri -r -fo C:\\Windows',
    'gci C:\\ | ri -r -fo',
  ])('%s is refused', command => {
    expect(isRefusedOnWindows(command)).toBe(true)
  })

  // Writing to the root of a drive is no removal, and in `dotnet format` nothing behind `format`
  // names a disk.
  it.each(['rd /s /q dist', 'Remove-Item -Recurse -Force .\\dist', 'copy a C:\\', 'cp a /d/', 'dotnet format'])(
    '%s passes',
    command => {
      expect(isRefusedOnWindows(command)).toBe(false)
    },
  )
})

it('is not misled by many words in front of the target', () => {
  expect(isRefused(`rm -rf ${'a '.repeat(6000)} /`)).toBe(true)
})

// Each text has about 100,000 characters or would grow when read: `$A` holds 25,000 words and
// stands in 2400 places, which would make 60 million words if all were written out.
it.each([
  ['shells', 'sh|'.repeat(33_000)],
  ['folder changes', 'cd a;'.repeat(20_000)],
  ['nested searches', 'find / -exec '.repeat(7_700)],
  ['open quotes', `"'a`.repeat(33_000)],
  ['values', `A='${'a '.repeat(25_000)}'; cp ${Array.from({ length: 2400 }, (_, index) => `$A/${index}`).join(' ')}`],
  ['parent folders', `rm -rf ${'../'.repeat(33_000)}`],
])('a long text of %s does not block the application', (_name, command) => {
  // Only the time counts here; the verdict may be either.
  expect(processorTimeOf(() => getCatastrophicCommandViolation(command))).toBeLessThan(2_000)
})
