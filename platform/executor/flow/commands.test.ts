/*
 * Checks how a command takes in text from a web page, written in it as `Field["name"]`. The first
 * test runs commands in a real shell, where the text has to come out unchanged. The next two only
 * call withFieldVariables, with lists of commands that it must refuse or accept under both Linux
 * and Windows. The last goes through runCommand and looks at which modules Python loads.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { runCommand, withFieldVariables } from './commands'

it.each([
  'printf %s Field["page"]',
  `printf %s 'Field["page"]'`,
  'printf %s "Field["page"]"',
  `printf %s it\\'s; printf %s "Field["page"]"`,
  // A command inside the command.
  `bash -c 'printf %s "Field["page"]"'`,
  `bash -ec "printf %s 'Field["page"]'"`,
  `/bin/sh -c "printf %s \\"Field["page"]\\""`,
  `eval 'printf %s "Field["page"]"'`,
])('a page’s text stays text in %s', code => {
  // Holds what could end either kind of quotes, start a command or match file names. The spaces
  // count too: split into words, the text would lose them, since `printf %s` joins its arguments
  // without any.
  const text = `"; echo run; '; echo run; $(echo run) \`echo run\` *`
  const { command, variables } = withFieldVariables(code, new Map([['page', text]]), 'linux')
  const output = execFileSync('/bin/sh', ['-c', command], { env: { ...process.env, ...variables }, encoding: 'utf8' })
  // One of the commands prints "it's" ahead of the text; the other outputs have nothing to remove.
  expect(output.replace("it's", '')).toBe(text)
})

/**
 * One command to a line, since the list is split at line ends. In each the text would become code
 * for some program: as an argument, over ssh, through a pipe, or by a placeholder of xargs. In
 * `echo "echo Field["page"]" | sh` the first command merely prints it, but sh then reads that as a
 * command.
 */
const REFUSED = `
python3 -c "print('Field["page"]')"
python3 -c Field["page"]
python3 -uc 'print("Field["page"]")'
sudo -u me python3.12 -c "print('Field["page"]')"
x=$(node -e "console.log('Field["page"]')")
echo "$(perl -ne'print if /Field["page"]/' a.txt)"
docker exec box python -c "print('Field["page"]')"
find . -exec ruby -e "puts 'Field["page"]'" {} +
echo a | xargs php -r "echo 'Field["page"]';"
awk '/Field["page"]/ {print}' a.txt
sed -i "s/title/Field["page"]/" a.txt
ssh host "echo Field["page"]"
ssh host echo Field["page"]
ssh host 'echo "Field["page"]"'
tmux new -d "echo Field["page"]"
watch "echo Field["page"]"
osascript -e 'display dialog "Field["page"]"'
powershell -Command "echo Field["page"]"
Rscript -e "print('Field["page"]')"
sqlite3 a.db "select 'Field["page"]'"
mysql -u me -e "select 'Field["page"]'"
bash -c Field["page"]
bash -c 'Field["page"]'
bash -c 'python3 -c "print(Field["page"])"'
bash -c 'eval Field["page"]'
eval echo Field["page"]
eval x=Field["page"]
echo "print('Field["page"]')" | python3
echo "echo Field["page"]" | sh
echo "echo Field["page"]" | ssh host
bash <<< "echo Field["page"]"
echo Field["page"] | xargs -I{} sh -c 'convert {} x.png'
echo Field["page"] | xargs -I % python3 -c "print('%')"
xargs -i bash -c "convert {} x.png" <<< Field["page"]
tar -cf a.tar --to-command="echo Field["page"]" b`

it.each(REFUSED.trim().split('\n'))('refuses a page’s text as a part of the program in %s', code => {
  // The value is a plain letter, so the refusal comes from where the text stands and not from what
  // it says.
  const values = new Map([['page', 'a']])
  expect(() => withFieldVariables(code, values, 'linux')).toThrow('请改用参数')
  expect(() => withFieldVariables(code, values, 'win32')).toThrow('请改用参数')
})

/**
 * Close relatives of the refused ones, in which the text stays data. After `python3 tool.py` a
 * `-c` belongs to the script, and in `echo Field["page"] at home, watch Field["page"]` the word
 * "watch" is merely printed.
 */
const ALLOWED = `
python3 -c "import sys; print(sys.argv[1])" "title: Field["page"]"
T=Field["page"] python3 -c "import os; print(os.environ['T'])"
printf %s "Field["page"]" | python3 -c "import sys; print(sys.stdin.read())"
printf '%s' Field["page"] | ssh host "cat > a.txt"
echo Field["page"] | xargs -I{} convert {} x.png
echo Field["page"] | xargs -I{} sh -c 'convert "$1" x.png' _ {}
python3 tool.py -c Field["page"] --title="Field["page"]"
node tool.js -p Field["page"] <<< "Field["page"]"
python3 -m tool -c Field["page"]
bash tool.sh "Field["page"]"
bash -c 'echo "$1"' _ Field["page"]
awk -v t="Field["page"]" '{print t}' a.txt
grep -c "Field["page"]" a.txt
jq --arg t "Field["page"]" '.title = $t' a.json
git commit -m "new: Field["page"]"
tar -czf "old Field["page"].tgz" a
curl -s "https://example.com/?q=Field["page"]" -o "Field["page"].html"
echo Field["page"] at home, watch Field["page"] >> notes.md
mkdir -p "out/Field["page"]" && echo "- Field["page"]" >> notes.md`

it.each(ALLOWED.trim().split('\n'))('runs %s', code => {
  const values = new Map([['page', 'a']])
  // None of these commands is run; it is enough that nothing is thrown and the text is handed over
  // in variables.
  expect(Object.keys(withFieldVariables(code, values, 'linux').variables)).not.toEqual([])
  expect(Object.keys(withFieldVariables(code, values, 'win32').variables)).not.toEqual([])
})

it.each([
  'python3 -c "import json; print(json.dumps(1))"',
  'echo "import json; print(json.dumps(1))" | python3',
  'python3 -W ignore - <<EOF\nimport json; print(json.dumps(1))\nEOF',
])('runs no module that a page has left in the result folder: %s', async code => {
  const folder = { path: mkdtempSync(join(tmpdir(), 'results-')) }
  onTestFinished(() => rmSync(folder.path, { recursive: true }))
  // For code from `-c` or standard input, Python looks for modules in the working folder before
  // its own library. If this file were imported, its line would be printed and `json.dumps` would
  // be missing, so an output of "1" shows that the real module was used.
  writeFileSync(join(folder.path, 'json.py'), 'print("from the page")')
  const run = { folder, values: new Map(), signal: new AbortController().signal }
  expect(await runCommand(run, code, 20)).toBe('1')
})
