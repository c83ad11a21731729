import { expect, test } from 'vitest'
import { commandIntentFromCommand } from './command-text-intent.ts'
import { commandIntentFromActions, commandIntentsFromActions } from './structured-actions.ts'

const read = (command: string) => {
  const intent = commandIntentFromCommand(command)
  return intent && [intent.action, intent.target, intent.path].filter(Boolean).join(' ')
}

test.each([
  ['cat src/a.ts', 'read a.ts src/a.ts'],
  ["sed -n '10,40p' src/a.ts", 'read a.ts src/a.ts'],
  ['head -n 20 a.txt 2>/dev/null', 'read a.txt a.txt'],
  ['cat a b', 'inspect'],
  ['ls -la src', 'list src'],
  ['rg --files src', 'list src'],
  ['rg -n foo src', 'search foo src'],
  ['grep -rnA 3 foo src', 'search foo src'],
  ['grep -e foo src | head -5', 'search foo src'],
  ["find src -name '*.ts' -not -path x", 'search *.ts src'],
  ['find src -type d', 'list src'],
  ['/usr/bin/Python3 -V', 'showVersion Python'],
  ['python -m pytest', 'runPythonScript'],
  ['python3.11 -W ignore scripts/run.py', 'runScript run.py'],
  ['node --check a/b.js', 'checkSyntax b.js'],
  ['npx vitest run src', 'test'],
  ['npm --prefix app test', 'test'],
  ['pnpm lint', 'lint'],
  ['yarn tsc --noEmit -p .', 'typecheck'],
  ['npm run build', 'runScript build'],
  ['git --no-pager diff --stat', 'gitDiff'],
  ['git grep -n foo -- src', 'gitGrep foo src'],
  ['git branch -a', 'inspectRepository'],
  ['git branch -D old', 'modifyRepository'],
  ['gh api repos/a/b', 'inspectRepository'],
  ['gh api repos/a/b/issues -f title=x', 'modifyRepository'],
  ["gh api graphql -f query='query { viewer { login } }'", 'inspectRepository'],
  ['curl -sSL https://user:pass@example.org/a?token=x', 'fetch example.org/a'],
  ['curl -s -o /dev/null -w "%{http_code}" https://example.org', 'fetch example.org'],
  ["bash -lc 'cd app && cat a.txt'", 'read a.txt a.txt'],
  ['echo start && python3 -V', 'showVersion Python'],
  ['python3 -V || true', 'showVersion Python'],
  ['python3 a.py\necho done', 'runScript a.py'],
  ['cat a\ncat b; ls', 'inspect'],
  ['rg a; rg b', 'search'],
  ['pwd && ls src', 'list src'],
  ['git status && cat a', 'inspectRepository'],
  ['git add . && git commit -m x && git push', 'modifyRepository'],
  ['npm test && npm run lint', 'verify'],
])('%s reads as %s', (command, intent) => {
  expect(read(command)).toBe(intent)
})

test.each([
  'rg foo > out.txt',
  'rg --pre cat foo',
  'rg -rf x',
  'cat a && rm b',
  'find . -delete',
  'fd foo -x rm',
  'sleep 1 & python3 -V',
  'echo a; echo b',
  'python3 -V && echo $(date)',
  'python -',
  'jest -u',
  'eslint --fix src',
  'prettier --check --write src',
  'tsc --noEmit false',
  'npm run lint -- --fix',
  'curl -d a=1 https://example.org',
  'curl -o page.html https://example.org',
  'wget https://example.org/a.zip',
  'git -c core.pager=./run diff',
  'perl -i -pe s/a/b/ file',
  'less +!rm a',
  'mkdir a',
  '__proto__',
  'constructor x',
])('%s is shown as it is', (command) => {
  expect(read(command)).toBeNull()
})

test('actions that an agent reports count only beside a command that does nothing else', () => {
  const search = { type: 'search', query: 'foo', path: 'src', command: 'rg foo src' }
  const file = { type: 'read', name: 'a.ts', path: 'src/a.ts', command: 'cat src/a.ts' }
  const found = { action: 'search', target: 'foo', path: 'src' }
  const opened = { action: 'read', target: 'a.ts', path: 'src/a.ts' }
  expect(commandIntentsFromActions([search], 'rg foo src')).toEqual([found])
  expect(commandIntentsFromActions([search, file], 'rg foo src && cat src/a.ts')).toEqual([found, opened])
  expect(commandIntentFromActions([search, file], 'rg foo src && cat src/a.ts')).toEqual({ action: 'inspect' })
  expect(commandIntentsFromActions([search], 'rg foo src > out.txt')).toEqual([])
  expect(commandIntentsFromActions([search, file], 'rg foo src && cat src/a.ts && rm src/a.ts')).toEqual([])
  expect(
    commandIntentsFromActions([
      { ...search, command: 'rg --pre cat foo' },
      { type: 'read', path: 'a' },
    ]),
  ).toEqual([])
  expect(commandIntentsFromActions([{ type: 'listFiles' }, null, 'x', { type: 'unknown' }])).toEqual([
    { action: 'list' },
  ])
})
