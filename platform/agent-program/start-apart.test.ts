import { execFileSync, spawnSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { startApart } from './start-apart'

const [ADD_KEY, KEYCTL] = process.arch === 'arm64' ? [217, 219] : [248, 250]
/** Into the ring of the user's session or into that of all his sessions. */
const addKey = (ring: number) =>
  `my ($type, $name, $text) = ('user', 'korvane-test', 'text'); syscall(${KEYCTL}, 1, 0);
  my $key = syscall(${ADD_KEY}, $type, $name, $text, 4, ${ring}); $key > 0 or die;
  syscall(${KEYCTL}, 15, $key, 60); exec @ARGV`
/** The second ring can be found by its number only, and its keys be read once it hangs in the own one. */
const READ_KEY = `my ($type, $name, $text) = ('user', 'korvane-test', ' ' x 4);
  open my $keys, '<', '/proc/keys';
  /^(\\S+).* keyring +_uid\\.$<:/ and syscall(${KEYCTL}, 8, hex $1, -3) for <$keys>;
  my $key = syscall(${KEYCTL}, 10, -3, $type, $name, 0);
  print syscall(${KEYCTL}, 11, $key, $text, 4) > 0 ? $text : 'nothing'`

// Some containers have no such keys.
const hasKeyRings = process.platform === 'linux' && spawnSync('perl', ['-e', addKey(-3), 'true']).status === 0

it.runIf(hasKeyRings).each([-3, -4])('keeps a command from the keys of the user’s ring %i', ring => {
  const read = { command: 'perl', args: ['-e', READ_KEY] }
  const found = [read, startApart(read, process.env)].map(({ command, args }) =>
    execFileSync('setpriv', ['--no-new-privs', 'perl', '-e', addKey(ring), command, ...args], { encoding: 'utf8' }),
  )
  expect(found).toEqual(['text', 'nothing'])
})
