import { findProgram } from './find-program'
import type { CommandLine } from './sandbox'

/** The numbers of the system calls "keyctl" and "seccomp"; then "keyctl" for 32-bit programs and the sign of those. */
const [KEYCTL, SECCOMP, KEYCTL_32, IS_32] =
  process.arch === 'arm64' ? [219, 277, 311, 0x40000028] : [250, 317, 288, 0x40000003]

/** A program for the kernel, which it asks at each system call: code, two jumps and a value for each line. */
const REFUSE_KEYCTL = [
  [0x20, 0, 0, 4],
  [0x15, 0, 2, IS_32],
  [0x20, 0, 0, 0],
  [0x15, 4, 3, KEYCTL_32],
  [0x20, 0, 0, 0],
  // One kind of 64-bit programs sets this bit in all numbers.
  [0x54, 0, 0, 0xbfffffff],
  [0x15, 1, 0, KEYCTL],
  [0x06, 0, 0, 0x7fff0000],
  [0x06, 0, 0, 0x00050001],
]

/**
 * First a rule set of Landlock that closes nothing but the abstract sockets of others, which kernels before 6.12 refuse.
 * Then no access to keys.
 */
const START = `
my $rules = pack('V6', 0, 0, 0, 0, 1, 0);
my $set = syscall(444, $rules, length $rules, 0);
syscall(446, $set, 0) if $set >= 0;
my $filter = pack('(SCCL)*', ${REFUSE_KEYCTL.join()});
my $program = pack('Sx6P', ${REFUSE_KEYCTL.length}, $filter);
syscall(${SECCOMP}, 1, 4, $program);
exec { $ARGV[0] } @ARGV or exit 127`

/**
 * What has no file can't be hidden by a mount: the keys that the kernel holds for the user's programs, such as Kerberos
 * tickets, and abstract sockets. A display server has one, through which any program of the user sees the screen and
 * types. Only a program itself can leave them behind, and Perl is there on nearly every system.
 */
export function startApart(inner: CommandLine, env: NodeJS.ProcessEnv): CommandLine {
  const perl = process.platform === 'linux' && findProgram('perl', env)
  return perl ? { ...inner, command: perl, args: ['-e', START, inner.command, ...inner.args] } : inner
}
