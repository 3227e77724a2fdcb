/*
 * Holds the table of languages that can be coloured, and an index that leads from each id and
 * alias to a loader. Importing it fetches no grammar: every entry only wraps its import in a
 * function. For colours, teach in code-colours.ts looks up a name in the index, calls the loader
 * and sends the result to the worker; a name without an entry ends there as an error reply. A new
 * language therefore needs just one more entry in the table, and the index follows by itself.
 */
import type { LanguageRegistration } from 'shiki/core'

/**
 * The default export is a list because a grammar can need others for the code inside it, as HTML
 * does for its scripts and styles. The whole list has to reach learnGrammar. It travels to the
 * worker by postMessage, so it must stay plain data that can be cloned.
 */
type LoadGrammar = () => Promise<{ default: LanguageRegistration[] }>

/**
 * Id and aliases become keys of the index, the name does not: 'cpp' and 'c++' are found there,
 * 'C++' is not. The index doesn't change case, so keys are written in lower case and a caller has
 * to bring the name in that form. Some aliases are also what language detection answers: the tests
 * expect 'objc', 'shell' and 'dockerfile', which are no ids here. Dropping such an alias would
 * take the colours from that code.
 */
interface Grammar {
  /**
   * Must differ from every other id and alias in the table. The index is built with
   * Object.fromEntries, where a later pair replaces an earlier one with the same key, so a
   * duplicate would silently lead to the other grammar. In each entry it is also the file name of
   * the imported module.
   */
  id: string
  /** How people write the language's name. */
  name: string
  /** Other names that may stand behind a fence. */
  aliases: readonly string[]
  /**
   * The id and all aliases share this one function. The colouring code remembers what it has
   * taught by the name asked for, so 'ts' and 'typescript' each call it once; the module itself is
   * evaluated only the first time, and later imports get the same one.
   */
  load: LoadGrammar
}

/**
 * Aliases come last so that an entry without any can leave them out. They are one string with
 * spaces between them: 'js cjs mjs' becomes three aliases, and an alias can't contain a space
 * itself. Splitting a string without aliases still gives one empty part, which the filter removes;
 * otherwise all such entries would compete for an empty key in the index.
 */
const language = (id: string, name: string, load: LoadGrammar, aliases = ''): Grammar => ({
  id,
  name,
  load,
  aliases: aliases.split(' ').filter(Boolean),
})

/** The languages that have colours. The highlighter knows three times as many; each would be a file of the build. */
export const GRAMMARS: readonly Grammar[] = [
  language('applescript', 'AppleScript', () => import('shiki/langs/applescript.mjs')),
  language('asm', 'Assembly', () => import('shiki/langs/asm.mjs')),
  language('astro', 'Astro', () => import('shiki/langs/astro.mjs')),
  language('bat', 'Batch File', () => import('shiki/langs/bat.mjs'), 'batch cmd'),
  language('c', 'C', () => import('shiki/langs/c.mjs')),
  language('clojure', 'Clojure', () => import('shiki/langs/clojure.mjs'), 'clj'),
  language('cmake', 'CMake', () => import('shiki/langs/cmake.mjs')),
  language('cpp', 'C++', () => import('shiki/langs/cpp.mjs'), 'c++'),
  language('csharp', 'C#', () => import('shiki/langs/csharp.mjs'), 'c# cs'),
  language('css', 'CSS', () => import('shiki/langs/css.mjs')),
  language('csv', 'CSV', () => import('shiki/langs/csv.mjs')),
  language('dart', 'Dart', () => import('shiki/langs/dart.mjs')),
  language('diff', 'Diff', () => import('shiki/langs/diff.mjs')),
  language('docker', 'Dockerfile', () => import('shiki/langs/docker.mjs'), 'dockerfile'),
  language('dotenv', 'dotEnv', () => import('shiki/langs/dotenv.mjs')),
  language('elixir', 'Elixir', () => import('shiki/langs/elixir.mjs')),
  language('erlang', 'Erlang', () => import('shiki/langs/erlang.mjs'), 'erl'),
  language('fsharp', 'F#', () => import('shiki/langs/fsharp.mjs'), 'f# fs'),
  language('glsl', 'GLSL', () => import('shiki/langs/glsl.mjs')),
  language('go', 'Go', () => import('shiki/langs/go.mjs')),
  language('graphql', 'GraphQL', () => import('shiki/langs/graphql.mjs'), 'gql'),
  language('groovy', 'Groovy', () => import('shiki/langs/groovy.mjs')),
  language('haskell', 'Haskell', () => import('shiki/langs/haskell.mjs'), 'hs'),
  language('hcl', 'HashiCorp HCL', () => import('shiki/langs/hcl.mjs')),
  language('html', 'HTML', () => import('shiki/langs/html.mjs')),
  language('http', 'HTTP', () => import('shiki/langs/http.mjs')),
  language('ini', 'INI', () => import('shiki/langs/ini.mjs'), 'properties'),
  language('java', 'Java', () => import('shiki/langs/java.mjs')),
  language('javascript', 'JavaScript', () => import('shiki/langs/javascript.mjs'), 'js cjs mjs'),
  language('jinja', 'Jinja', () => import('shiki/langs/jinja.mjs')),
  language('json', 'JSON', () => import('shiki/langs/json.mjs')),
  language('json5', 'JSON5', () => import('shiki/langs/json5.mjs')),
  language('jsonc', 'JSON with Comments', () => import('shiki/langs/jsonc.mjs')),
  language('jsonl', 'JSON Lines', () => import('shiki/langs/jsonl.mjs')),
  language('jsx', 'JSX', () => import('shiki/langs/jsx.mjs')),
  language('julia', 'Julia', () => import('shiki/langs/julia.mjs'), 'jl'),
  language('kotlin', 'Kotlin', () => import('shiki/langs/kotlin.mjs'), 'kt kts'),
  language('latex', 'LaTeX', () => import('shiki/langs/latex.mjs')),
  language('less', 'Less', () => import('shiki/langs/less.mjs')),
  language('log', 'Log file', () => import('shiki/langs/log.mjs')),
  language('lua', 'Lua', () => import('shiki/langs/lua.mjs')),
  language('make', 'Makefile', () => import('shiki/langs/make.mjs'), 'makefile'),
  language('markdown', 'Markdown', () => import('shiki/langs/markdown.mjs'), 'md'),
  language('matlab', 'MATLAB', () => import('shiki/langs/matlab.mjs')),
  language('mermaid', 'Mermaid', () => import('shiki/langs/mermaid.mjs'), 'mmd'),
  language('nginx', 'Nginx', () => import('shiki/langs/nginx.mjs')),
  language('objective-c', 'Objective-C', () => import('shiki/langs/objective-c.mjs'), 'objc'),
  language('ocaml', 'OCaml', () => import('shiki/langs/ocaml.mjs')),
  language('pascal', 'Pascal', () => import('shiki/langs/pascal.mjs')),
  language('perl', 'Perl', () => import('shiki/langs/perl.mjs')),
  language('php', 'PHP', () => import('shiki/langs/php.mjs')),
  language('plsql', 'PL/SQL', () => import('shiki/langs/plsql.mjs')),
  language('powershell', 'PowerShell', () => import('shiki/langs/powershell.mjs'), 'ps ps1 pwsh'),
  language('prisma', 'Prisma', () => import('shiki/langs/prisma.mjs')),
  language('proto', 'Protocol Buffer 3', () => import('shiki/langs/proto.mjs'), 'protobuf'),
  language('python', 'Python', () => import('shiki/langs/python.mjs'), 'py'),
  language('r', 'R', () => import('shiki/langs/r.mjs')),
  language('regexp', 'RegExp', () => import('shiki/langs/regexp.mjs'), 'regex'),
  language('ruby', 'Ruby', () => import('shiki/langs/ruby.mjs'), 'rb'),
  language('rust', 'Rust', () => import('shiki/langs/rust.mjs'), 'rs'),
  language('sass', 'Sass', () => import('shiki/langs/sass.mjs')),
  language('scala', 'Scala', () => import('shiki/langs/scala.mjs')),
  language('scss', 'SCSS', () => import('shiki/langs/scss.mjs')),
  language('shellscript', 'Shell', () => import('shiki/langs/shellscript.mjs'), 'bash sh shell zsh'),
  language('shellsession', 'Shell Session', () => import('shiki/langs/shellsession.mjs'), 'console'),
  language('solidity', 'Solidity', () => import('shiki/langs/solidity.mjs')),
  language('sql', 'SQL', () => import('shiki/langs/sql.mjs')),
  language('svelte', 'Svelte', () => import('shiki/langs/svelte.mjs')),
  language('swift', 'Swift', () => import('shiki/langs/swift.mjs')),
  language('systemd', 'Systemd Units', () => import('shiki/langs/systemd.mjs')),
  language('terraform', 'Terraform', () => import('shiki/langs/terraform.mjs'), 'tf tfvars'),
  language('toml', 'TOML', () => import('shiki/langs/toml.mjs')),
  language('tsx', 'TSX', () => import('shiki/langs/tsx.mjs')),
  language('typescript', 'TypeScript', () => import('shiki/langs/typescript.mjs'), 'ts cts mts'),
  language('vb', 'Visual Basic', () => import('shiki/langs/vb.mjs')),
  language('verilog', 'Verilog', () => import('shiki/langs/verilog.mjs')),
  language('vhdl', 'VHDL', () => import('shiki/langs/vhdl.mjs')),
  language('viml', 'Vim Script', () => import('shiki/langs/viml.mjs'), 'vim vimscript'),
  language('vue', 'Vue', () => import('shiki/langs/vue.mjs')),
  language('xml', 'XML', () => import('shiki/langs/xml.mjs')),
  language('yaml', 'YAML', () => import('shiki/langs/yaml.mjs'), 'yml'),
  language('zig', 'Zig', () => import('shiki/langs/zig.mjs')),
]

/** By id and by alias. The diff viewer takes its languages from here too. */
export const bundledLanguages: Readonly<Record<string, LoadGrammar>> = Object.fromEntries(
  GRAMMARS.flatMap(({ id, aliases, load }) => [id, ...aliases].map(name => [name, load])),
)
