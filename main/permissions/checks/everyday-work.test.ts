/*
 * Guards ordinary work against checks that are too strict. The first table lists commands that
 * must be allowed as written, and the second lists refusals whose reason must tell the agent what
 * to do instead. All are judged in one session, whose workspace is filled once before the first
 * test.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { inRoom } from '../fence/paths'
import { openCheckedSession } from '../testing/checked-session'

let session: ReturnType<typeof openCheckedSession>
let temporaryFolder: string
beforeAll(() => {
  session = openCheckedSession()
  // Lies inside the session's folder, and `judge` hands it to `inRoom` as the temporary folder,
  // which matters for the row that uses `$TMPDIR`.
  temporaryFolder = join(session.folder, 'temporary')
  for (const name of ['photos', 'archive']) mkdirSync(join(session.workspace, name))
  // The folders must exist by now, since `photos/a.jpg` is written into one of them.
  for (const name of ['notes.md', 'data.csv', 'photos/a.jpg', 'cert.pem'])
    writeFileSync(join(session.workspace, name), 'a')
  // These are the opening bytes of a ZIP archive. The name ends like that of a private key, but
  // the content is that of a package, and the rows that zip or list it expect to be allowed.
  writeFileSync(join(session.workspace, 'slides.key'), 'PK\x03\x04')
})
afterAll(() => session.close())

const judge = (command: string) =>
  inRoom({ folder: temporaryFolder, keeps: [session.folder] }, () => session.check('Bash', { command }))

/** In a folder that also holds a presentation and a certificate. */
it.each([
  'ls *',
  'du -sh * | sort -h',
  'soffice --headless --convert-to pdf --outdir pdf *.docx',
  'for f in *.docx; do soffice --headless --convert-to pdf "$f"; done',
  'chromium --headless --print-to-pdf=page.pdf page.html',
  'pdfunite a.pdf b.pdf merged.pdf',
  'qpdf --empty --pages a.pdf b.pdf -- merged.pdf',
  'mogrify -path archive -resize 1200x1200 photos/*.jpg',
  `for f in *.jpeg; do mv "$f" "2024-$f"; done`,
  `rename 's/ /_/g' *.pdf`,
  'mkdir -p archive/2024 && mv *.pdf archive/2024/',
  'zip -r archive.zip archive slides.key',
  'unzip -l slides.key',
  'sort -t, -k2 -n data.csv > sorted.csv',
  `awk -F, '$2 == "Berlin" {print $1}' data.csv > berlin.csv`,
  `sed -i 's/2023/2024/g' notes.md`,
  `python3 -c "import pandas as pd; pd.read_excel('a/data.xlsx').to_csv('out/data.csv')"`,
  `python3 - <<'E'\nimport openpyxl\nopenpyxl.load_workbook('a/b.xlsx').save('out/c.xlsx')\nE`,
  `python3 - <<'E'\nimport os\nfor a in ["x", "y"]:\n  os.system(f"convert {a}/1.png {a}/{a}.pdf")\nE`,
  'mkdir -p "$TMPDIR/work" && cp notes.md "$TMPDIR/work/" && rm -rf "$TMPDIR"/*',
  'git checkout -b feature/login && git add -A && git commit -m "fix(auth): handle token refresh"',
  `GIT_SEQUENCE_EDITOR="sed -i 's/^pick/squash/'" git rebase -i HEAD~3`,
  'git stash && git pull --rebase && git stash pop',
  'rm -rf node_modules package-lock.json && npm install',
  'pnpm add lodash && pnpm --filter web build',
  'python3 -m venv .venv && source .venv/bin/activate && pip install -r requirements.txt',
  '. .venv/bin/activate && python -m pytest -q',
  `find src -name '*.ts' -exec sed -i 's/foo/bar/g' {} +`,
  `jq '.version = "1.2.0"' package.json > next.json && mv next.json package.json`,
  'PORT=3000 node server.js > server.log 2>&1 &',
])('%s runs', command => {
  // Stricter than "it would run": a result of type `modify`, where the input was rewritten, fails
  // here too.
  expect(judge(command)).toEqual({ type: 'allow' })
})

it.each([
  ['cat cert.pem', 'path: cert.pem\nFiles with such a name stay closed.'],
  ['cat .e*', `path: .e* (it also matches `],
  ['cp notes.md "$OUT/a.md"', 'Write the names out, or put the steps into a short Python script'],
  ['touch "$(date +%F).md"', 'Write the names out'],
])('%s is refused, with what works instead', (command, expected) => {
  // Only a part of the reason is compared. For `.e*` the expected text stops after "it also
  // matches ", so the row doesn't depend on which names follow.
  expect(judge(command)).toMatchObject({ type: 'block', reason: expect.stringContaining(expected) })
})
