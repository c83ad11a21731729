/*
 * Pins down which wrappers normalizeDisplayCommand takes off and which lines it leaves alone, as
 * pairs of input and expected result.
 */
import { expect, test } from 'vitest'
import { normalizeDisplayCommand } from './display-command.ts'

const POWERSHELL = 'C:\\Windows\\System32\\WindowsPowerShell\\powershell.exe'

// Null rows matter as much as the others: a word after the script, a half-quoted script or a bare
// `powershell.exe` must not be unwrapped.
test.each([
  ["bash -lc 'cd /x && ls'", 'cd /x && ls'],
  ['env bash -c ls', 'ls'],
  ['/bin/zsh -lc "echo \\"a b\\" \\$HOME"', 'echo "a b" $HOME'],
  ['bash -lc ls -la', null],
  ["bash -lc 'a'b", null],
  ['bash -l -c ls', null],
  ["bash -lc 'ls", null],
  ['bash -lc a;b', null],
  [`${POWERSHELL} -NoProfile -Command "Get-ChildItem -Force"`, 'Get-ChildItem -Force'],
  ['powershell.exe -NoProfile -Command "Get-ChildItem -Force"', null],
  ["\\\\host\\tools\\pwsh.exe -c 'it''s'", "it's"],
  ['cmd /c dir', 'dir'],
  ['C:\\Windows\\system32\\cmd.exe /C "dir /b"', 'dir /b'],
  ['tools\\cmd.exe /c dir', null],
  ['ls -la', null],
  ['  ', null],
  [{ command: 'ls' }, null],
])('%s → %s', (command, shown) => {
  expect(normalizeDisplayCommand(command)).toBe(shown)
})
