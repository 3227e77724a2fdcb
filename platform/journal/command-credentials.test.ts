import { expect, it } from 'vitest'
import { redactCommandText } from './command-credentials'

const text = (length: number) => 'a1B2'.repeat(20).slice(0, length)

it.each([
  'API_KEY=hunter2 node report.js',
  'export GITHUB_TOKEN="hunter2"',
  'deploy --token=hunter2 --verbose',
  'deploy --api-key hunter2',
  '--api-key hunter2 --verbose',
  "login --user ann --password 'hunter2'",
  'curl "https://api.example.com/v1?access_token=hunter2&page=2"',
  `curl -d '{"user": "ann", "password": "hunter2"}' https://api.example.com`,
  'curl -H "X-Api-Key: hunter2" https://api.example.com',
  'curl -H "Authorization: token hunter2" https://api.example.com',
  'curl -u ann:hunter2 https://api.example.com',
  'git clone https://ann:hunter2@git.example.com/plan.git',
  'psql postgres://ann:hunter2@localhost/plans',
  'mysql -u root -phunter2 plans',
  'sshpass -p hunter2 ssh ann@example.com',
])('masks what stands where a key belongs: %s', command => {
  expect(redactCommandText(command)).toBe(command.replace('hunter2', '***'))
})

it.each([`ghp_${text(36)}`, `glpat-${text(20)}`, `AKIA${'A1B2'.repeat(4)}`, `LTAI${text(20)}`, `sk-${text(32)}`])(
  'knows %s wherever it stands',
  key => expect(redactCommandText(`publish ${key} now`)).not.toContain(key),
)

it.each([
  'git commit -m "Ask for the password twice"',
  'grep -rn "password=" src',
  'rg "token: string" src',
  'API_KEY=$OTHER_KEY node report.js',
  'curl -H "Authorization: Bearer $TOKEN" https://api.example.com',
  'deploy --token "$(cat token.txt)" --password-file ./secret',
  'deploy --password=<your-password> --private-key ~/.keys/deploy',
  'kubectl get secret plans -n my-secret-space',
  'docker run -u 1000:1000 -v /data:/data node:22 npm test',
  'PWD=/tmp make test',
  'mysql -u root -p plans',
  'git clone git@git.example.com:ann/plan.git',
  'curl http://localhost:8080/users/ann@example.com',
  'npm install --save-dev @types/node typescript@5.4',
])('leaves an ordinary command alone: %s', command => expect(redactCommandText(command)).toBe(command))
