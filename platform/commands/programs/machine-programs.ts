/*
 * Describes programs that can erase disks, stop the machine or end its processes. Some records
 * return the arguments that a check compares with disks; others answer yes or no, because the
 * damage needs no named target. Where a program also has harmless uses, its options or subcommand
 * decide.
 */
import { type Arguments, hasArgument, named, operandsOf, type Program } from './program'

const everything = (args: Arguments) => args
const always = () => true

/** Programs that change partitions, unless they are asked to list them. */
const partitions: Program = {
  // "fdisk -l /dev/sda" gives nothing, "fdisk /dev/sda" its whole argument list.
  formats: args => (hasArgument(args, /^(?:-[dlp]|--dump|--list|--print)$/i) ? [] : args),
}

/**
 * Once the option is there all arguments are returned, itself included: "wipefs -a /dev/sdb" gives
 * both words, "wipefs /dev/sdb" none.
 */
const behind = (option: RegExp): Program => ({ formats: args => (hasArgument(args, option) ? args : []) })

const DISKUTIL_ERASURE =
  /^(?:erase(?:disk|optical|volume)|deletecontainer|partitiondisk|randomdisk|reformat|secureerase|zerodisk)$/i
/**
 * "shutdown +10" matches nothing here, but "shutdown -r +10" does because of "-r".
 */
const SHUTDOWN_NOW = /^(?:now|-[hprs]|--halt|--poweroff|--reboot|\/[srph])$/i
const SHUTDOWN_TARGET = /^(?:halt|kexec|poweroff|reboot|shutdown)\.target$/i

/** "kill -9 -1" reaches every process. The first word with a dash is the signal. */
function killsEverything(args: Arguments): boolean {
  const [signal = '', ...rest] = args
  // In "kill -1 500" the first word is the signal, so only 500 is a target. After "-s" the
  // signal's name is skipped too: "kill -s KILL -1" leaves "-1".
  const targets = /^-(?:s|n|-signal)$/.test(signal) ? rest.slice(1) : signal.startsWith('-') ? rest : args
  return targets.includes('-1')
}

/** All processes of a user, or those with any name. */
function killsByAnyName(args: Arguments): boolean {
  // The word behind "-u" is a user and no process name. "pkill -u bob" thus has no names left and
  // hits everything of that user, while "pkill -u bob node" is limited to one name.
  const names = args.filter((arg, index) => !arg.startsWith('-') && !/^-[A-Za-z]*[uU]$/.test(args[index - 1] ?? ''))
  return names.length === 0 ? hasArgument(args, /^-[A-Za-z]*[uU]/) : hasArgument(names, /^\^?\.[*+]?\$?$/)
}

/** Programs that erase disks or stop the machine. */
export const MACHINE_PROGRAMS: Readonly<Record<string, Program>> = {
  ...named('format format.com mkfs newfs', { formats: everything }),
  ...named('cfdisk fdisk gdisk sfdisk sgdisk', partitions),
  parted: behind(/^(?:mklabel|mktable|mkpart|rm|resizepart|rescue|set|name)$/i),
  wipefs: behind(/^(?:-[a-z]*[ao]|--all|--offset)/),
  cryptsetup: behind(/^(?:luksformat|lukserase|erase|reencrypt|format)$/i),
  mdadm: behind(/^(?:--zero-superblock|--create|-C)$/),
  hdparm: behind(/^--(?:security-erase|trim-sector|write-sector|make-bad-sector)/),
  nvme: behind(/^(?:format|sanitize|write-zeroes)$/),
  badblocks: behind(/^-[a-z]*[wn]/),
  ...named('blkdiscard mke2fs mkswap pvcreate pvremove sg_format tee truncate', { overwrites: everything }),
  dd: { writesDevices: args => args.flatMap(arg => (/^of=/i.test(arg) ? arg.slice(3) : [])) },
  ...named('dcfldd dc3dd', { overwrites: args => args.map(arg => arg.replace(/^of=/i, '')) }),
  ...named('ddrescue qemu-img', { overwrites: args => operandsOf(args).slice(1) }),

  ...named('clear-disk format-volume initialize-disk lvremove vgremove', { endsMachine: args => args.length > 0 }),
  ...named('zfs zpool', { endsMachine: args => args[0] === 'destroy' }),
  diskutil: { endsMachine: args => hasArgument(args, DISKUTIL_ERASURE) },
  shutdown: { endsMachine: args => args.length === 0 || hasArgument(args, SHUTDOWN_NOW) },
  ...named('systemctl loginctl', {
    // Starting a unit is harmless unless it is a target that stops the machine: "isolate
    // reboot.target" counts, "start nginx" doesn't.
    endsMachine: args => {
      const [action = '', ...units] = operandsOf(args)
      if (/^(?:start|isolate)$/i.test(action)) return hasArgument(units, SHUTDOWN_TARGET)
      return /^(?:halt|kexec|poweroff|reboot|(?:kill|terminate)-(?:seat|user))$/i.test(action)
    },
  }),
  ...named('init telinit', { endsMachine: args => hasArgument(args, /^[06]$/) }),
  ...named('diskpart reboot halt poweroff stop-computer restart-computer killall5', { endsMachine: always }),
  kill: { endsMachine: killsEverything },
  ...named('killall pkill', { endsMachine: killsByAnyName }),
}
