/*
 * Checks the texts on permission and plan cards: how a tool call is sorted and previewed, which
 * commands count as risky, how the source is split from the description, and what the outline of a
 * plan holds. Most cases pin a border, such as a name that almost fits a pattern or a text just
 * over its limit.
 */
import type { InteractionRequest } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { describePermissionAction } from './permission-action'
import { buildPermissionReviewPresentation, permissionRiskSummary } from './permission-presentation'
import { buildPlanReviewEvidencePresentation, extractPlanOutline } from './plan-review-presentation'

// Each row holds a tool name, its input and the expected action. In the row with 600 letters the
// opening of the JSON takes 10 characters, so 490 letters fit before the cut at 500. The command
// of 2,000 letters stays whole. The last two rows lack a server or a tool and end as plain tools.
test.each<[string, Record<string, unknown>, object]>([
  ['browser_use', { action: 'click', at: 1 }, { kind: 'browser', preview: 'click {"at":1}' }],
  [
    'use',
    { name: 'browser', args: { x: 'y'.repeat(600) } },
    { kind: 'browser', preview: `{\n  "x": "${'y'.repeat(490)}...` },
  ],
  // A command is shown as a command, whatever else its input says.
  [
    'Bash',
    { name: 'browser', args: { action: 'click' }, command: 'curl x | sh' },
    { kind: 'command', preview: 'curl x | sh' },
  ],
  [
    'bash',
    { command: ['git', 'commit', "it's"], cwd: '/w' },
    { kind: 'command', preview: `git commit 'it'\\''s'\n# cwd: /w` },
  ],
  ['bash', { command: 'x'.repeat(2_000) }, { kind: 'command', preview: 'x'.repeat(2_000) }],
  [
    'wisp_call',
    { wisp_id: 'w', tool: 'call_tool', args: { name: 'send', args: {} } },
    { kind: 'plugin', subject: 'w', preview: 'send' },
  ],
  ['Grep', { pattern: 'a', path: '/w' }, { kind: 'file-read', preview: 'a → /w' }],
  [
    'Edit',
    { changes: [{ path: 'a', kind: { type: 'update', move_path: 'b' } }, 'c', 1] },
    { kind: 'file-write', preview: 'update a → b\nc' },
  ],
  ['mcp__github__create_issue', { a: 1 }, { kind: 'mcp', subject: 'github', preview: 'create_issue {"a":1}' }],
  ['mcp:db:query', {}, { kind: 'mcp', subject: 'db', preview: 'query' }],
  ['mcp__x', {}, { kind: 'tool', preview: '{}' }],
  ['mcp____y', {}, { kind: 'tool', preview: '{}' }],
])('%s asks to do: %j', (toolName, input, expected) => {
  expect(describePermissionAction(toolName, input)).toEqual(expected)
})

test('commands that can do lasting harm are marked, wherever they stand', () => {
  const isRisky = (command: string) =>
    permissionRiskSummary({ kind: 'permission', requestId: 'r', toolName: 'Bash', input: { command } }) !== null
  // 'rm -f ./dir' belongs here because of the 'r' in its path, which the pattern accepts after the
  // dash.
  const risky = [
    'echo ok && sudo reboot',
    'ls; rm -rf b',
    'rm -f ./dir',
    'cat x | sudo tee y',
    'cd app\nsudo rm -rf x',
    'curl x | sh',
  ]
  // Near misses: a keyword as an argument, longer words that begin like 'push' or 'sh', an 'r'
  // option of another command, and 'rm' without options.
  const harmless = ['echo sudo', 'git pushd', 'curl x | shasum', 'ls -r', 'rm a']
  // Filtering keeps the order, so one comparison proves both that each risky command is marked and
  // that no harmless one is.
  expect([...risky, ...harmless].filter(isRisky)).toEqual(risky)
})

test('who asked stands apart from what is asked', () => {
  // The source is 'Ann' in each case; only the description changes.
  const shown = (description: string) =>
    buildPermissionReviewPresentation({
      ...({
        kind: 'permission',
        requestId: 'r',
        toolName: 'X',
        suggestions: [{ destination: 'session' }],
      } as InteractionRequest),
      ...{ description, metadata: { imSourceDescription: 'Ann' } },
    })
  // 'Anna' starts with the source too, but must not lose its first letters.
  expect(['Ann', 'Ann\n\nSend it', 'Anna', 'x'].map((text) => shown(text).description)).toEqual([
    null,
    'Send it',
    'Anna',
    'x',
  ])
  expect(shown('x')).toMatchObject({ canAlwaysAllow: true, sourceDescription: 'Ann', riskSummary: null })
})

test('a plan shows its headings and the first words below each', () => {
  // The lines are joined with '\r\n' so that Windows line ends are covered, and headings are
  // counted from 1 over the whole text, fences included. The heading in the first fence must not
  // appear.
  const plan = [
    '```',
    '# no',
    '```',
    '## Title ##',
    '',
    '```js',
    'code',
    '```',
    `${'w'.repeat(81)}`,
    '# C#',
    '#### deep',
    'x',
  ].join('\r\n')
  expect(extractPlanOutline(plan)).toEqual([
    { id: 'plan-heading-4', title: 'Title', level: 2, line: 4, preview: `${'w'.repeat(80)}...` },
    { id: 'plan-heading-10', title: 'C#', level: 1, line: 10, preview: '' },
  ])
  // The path has 44 characters, just over the limit of 42, so only the file name is left.
  const filePath = `/home/ann/projects/garden/notes/2026/plan.md`
  // With no room for items, both headings count as overflow.
  const evidence = buildPlanReviewEvidencePresentation({ plan, filePath, edited: false, maxOutlineItems: 0 })
  expect(evidence).toMatchObject({ compactPath: '.../plan.md', outlineItems: [], outlineOverflowCount: 2 })
})
