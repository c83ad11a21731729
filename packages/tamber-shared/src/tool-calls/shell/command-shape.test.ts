import { expect, test } from 'vitest'
import { analyzeCommandShape } from './command-shape.ts'

test.each([
  ['ls &', ['ls']],
  ['cd src && cat a.txt', ['cat', 'a.txt']],
  ['FOO=1 sudo env -i BAR=2 rg -n x 2>/dev/null', ['rg', '-n', 'x']],
  ['env -u X ls 2>&1', ['ls']],
  ['ls &>/dev/null', ['ls']],
  ['cat < in.txt', ['cat']],
  ['a\\;b "a b" \'\' c', ['a;b', 'a b', '', 'c']],
  ['cat a | tr a-z A-Z | head -n 5', ['cat', 'a']],
  ['rg foo src | grep -v test | wc -l', ['rg', 'foo', 'src']],
])('%s runs %j', (command, words) => {
  expect(analyzeCommandShape(command)).toEqual(words)
})

test.each([
  'a & b',
  'rg foo || true',
  'ls\nls',
  'cd a b && ls',
  'env --foo ls',
  'rg x > out.txt',
  'rg x >> out.txt',
  'diff <(a) <(b)',
  '(cd x; ls)',
  'echo $(pwd)',
  'cat <<EOF',
  'echo "open',
  'cat a | sed 1p',
  'cat a | sed -n 1p x',
  'cat a | sed -n -si 1p',
  'cat a | tr a b > out',
  'cat a | tee b',
  'ls | xargs rm',
  'sort a | sort -o b',
  '',
  null,
  { length: 3 },
])('%s has no simple command that can be told for certain', (command) => {
  expect(analyzeCommandShape(command)).toBeNull()
})
