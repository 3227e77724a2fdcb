/**
 * Settings in a folder can name programs that git runs while it only reads, and places where npm writes. A folder from a
 * stranger's archive is enough. These functions take the place of both programs, and leave the user's own settings alone.
 */
const GIT = `git() (
  action=$1
  [ $# -gt 0 ] && shift
  case $action in
    diff | log | show) set -- --no-ext-diff --ignore-submodules=dirty "$@" ;;
    status) set -- --ignore-submodules=dirty "$@" ;;
  esac
  case $action in
    fetch | ls-remote | remote) ;;
    *) export GIT_NO_LAZY_FETCH=1 GIT_ALLOW_PROTOCOL=none ;;
  esac
  set -- \${action:+"$action"} "$@"
  set -f
  IFS='
'
  programs='^(diff|filter|merge)[.].*[.](clean|driver|process|required|smudge|textconv)$'
  for name in $(for place in --local --worktree; do
    command git config $place --includes --name-only --get-regexp "$programs" 2> /dev/null
  done); do
    case $name in
      *=*) echo "git: this folder's settings name a program in a way that cannot be switched off" >&2; exit 1 ;;
      *.driver) set -- -c "$name=git merge-file %A %O %B" "$@" ;;
      *.required) set -- -c "$name=false" "$@" ;;
      *.textconv) set -- -c "$name=cat" "$@" ;;
      *) set -- -c "$name=" "$@" ;;
    esac
  done
  export GIT_PAGER=cat GIT_OPTIONAL_LOCKS=0
  command git -c core.fsmonitor=false -c core.hooksPath=/dev/null -c core.alternateRefsCommand=true \\
    -c diff.submodule=short -c status.submoduleSummary=false -c log.showSignature=false \\
    -c gpg.program=gpg -c gpg.openpgp.program=gpg -c gpg.x509.program=gpgsm -c gpg.ssh.program=ssh-keygen "$@"
)`

const NPM = ['npm', 'npx'].map(
  name => `${name}() (
  export npm_config_cache="\${NPM_CONFIG_CACHE:-$HOME/.npm}" npm_config_git=git
  export npm_config_logs_dir="$npm_config_cache/_logs"
  command ${name} "$@"
)`,
)

/** The same command, in which the settings of a folder start no program and choose no place to write. */
export function withoutFolderSettings(command: string): string {
  const functions = [...(/\bgit\b/.test(command) ? [GIT] : []), ...(/\bnp[mx]\b/.test(command) ? NPM : [])]
  return [...functions, command].join('\n')
}
