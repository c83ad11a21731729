/*
 * Builds a fixed transcript that covers many shapes of row: messages, thinking, tool calls with
 * their results, questions, plan reviews, errors and system cards. The list of bodies holds only
 * what is particular to each row, and the exported function lays it over common defaults and
 * derives ids and times from the position. Content comes as JSON text, as objects, as arrays and
 * as plain strings, since readers have to cope with each of them. A row added in the middle
 * therefore shifts the ids and times of those after it.
 */
import type { MessageRow } from 'tamber-shared/records'

/** Rows as computers write them, with every field that is read somewhere. For tests that damage them. */
const BLOB = `zephyn-media://blobs/${'a'.repeat(64)}.png`
/**
 * `at(5)` gives five past ten. The minute is the position of a row, so the list must not grow
 * beyond 60 rows or the times stop being valid.
 */
const at = (minute: number) => `2026-01-01T10:${String(minute).padStart(2, '0')}:00.000Z`
const json = JSON.stringify

/**
 * The id is made from the tool's name, so a call and its result find each other without further
 * wiring: both sides of "Bash" carry `use-Bash`. Two calls of one tool would share an id.
 */
const use = (toolName: string, input: unknown, more: object = {}) => ({
  ...{ role: 'tool_use', content: { toolUseId: `use-${toolName}`, toolName, input } },
  ...more,
})
/**
 * Here the id lies on the row itself, while a call has it inside its content.
 */
const result = (toolName: string, content: unknown) => ({ role: 'tool_result', toolUseId: `use-${toolName}`, content })

const bodies: Partial<MessageRow>[] = [
  {
    role: 'user',
    content: json({
      ...{ text: '/fix @a please ![x](https://a.example/i.png)', quotesEncoded: true },
      images: [{ base64: 'AAAA' }, { url: BLOB, originalName: 'i.png', sha256: 'b' }],
      files: [{ path: 'C:\\work\\a.svg', mimeType: 'image/svg+xml' }],
      slashCommandRanges: [{ start: 0, end: 4 }],
      pastedTextRanges: [{ start: 5, end: 7, display: 'paste' }],
      agentReferences: [{ kind: 'session', start: 5, end: 7, href: 'zephyn://session/1', sessionId: '1' }],
      replyQuote: { clientId: 'c', role: 'assistant', excerpt: 'e' },
      sessionReferences: [{ sessionId: '1', range: 'recent', messageCount: 2, truncated: false }],
    }),
    agentMeta: {
      origin: {
        kind: 'session',
        senderSessionId: 's',
        senderBotId: 'b',
        groupThread: { groupId: 'g', speakerId: 'p' },
      },
      sourceDevice: { deviceId: 'd', platform: 'mobile', name: 'Phone' },
      sharedTaskAuthor: { memberId: 'm', displayName: 'Ann', accountId: 'a' },
      imSource: { im: 'slack', userText: 'hi', threadContext: [{ author: 'A', text: 'T', isBot: true }] },
    },
  },
  { role: 'thinking', content: { text: 'Hm.', durationMs: 90_000, finishedAt: Date.parse(at(1)) } },
  use('Bash', { command: 'cd a && rg -n "x" src | head -5; cat b', cwd: '/w' }),
  result('Bash', 'Error: exit code 2'),
  use('exec', {
    command: "bash -lc 'cat a'",
    commandActions: [{ type: 'read', command: 'cat a', name: 'a', path: 'a' }],
  }),
  result('exec', { content: 'text' }),
  use('MultiEdit', { file_path: '/w/a.ts', edits: [{ old_string: 'a\n', new_string: 'b' }] }),
  use('edit', { path: 'a', edits: [{ oldText: 'a', newText: 'b' }], oldText: 'c', newText: 'd' }),
  use('file_change', { changes: [{ path: 'a', diff: '+x', kind: { type: 'update', move_path: 'b' } }] }),
  use('mcp__img__make', { out_path: '/w/o.png', prompt: 'a cat' }),
  result(
    'mcp__img__make',
    json({
      ok: true,
      result: {
        zqt_image_urls: [BLOB],
        _zqt_actions: { provider: 'mivo', jobId: 'j', buttons: [{ customId: 'x::JOB::upsample::2' }] },
        zqt_card_id: 'card',
        zqt_card_turn_end: true,
        note: 'see zqt-file:///w/o.png and const p = "zqt-file:///w/x.png";',
      },
    }),
  ),
  use('mcp:x:wisp_info', { wisp_id: 'w' }),
  result('mcp:x:wisp_info', json({ ok: true, wisp: { id: 'w', name: 'Weather' } })),
  use('mcp:x:wisp_call', { wisp_id: 'w', tool: 'now', namespace: null }),
  use('Agent', { description: 'Look', subagent_type: 'explorer' }),
  { role: 'assistant', content: 'From the subagent', agentMeta: { parentUuid: 'use-Agent' } },
  result('Agent', [{ type: 'text', text: '<tool_use_error>no' }]),
  use('mcp__team__create_workers', { workers: [{ label: 'A', initial_task: 'do' }] }),
  use('big', { text: 'x'.repeat(40_000) }),
  result('big', { __zephynCompacted: true, originalBytes: 70_000 }),
  {
    role: 'ask_user',
    content: { status: 'answered', questions: [{ question: 'Q?', id: 'q' }], answers: { q: 'yes' } },
  },
  { role: 'plan_review', content: { status: 'revised', plan: '1\n2\n3\n4', feedback: 'Shorter' } },
  {
    role: 'error',
    content: { message: '[REMOTE_AGENT_BUSY] token=abc', reason: 'output-limit', outputLimit: { outputTokens: 5 } },
  },
  { role: 'system', content: 'Compacted', agentMeta: { systemCardType: 'compact', systemCardData: { tokens: 5 } } },
  {
    role: 'assistant',
    content: json({ brumeSource: 'worker', content: 'Done' }),
    agentMeta: { origin: { kind: 'brume' } },
  },
  {
    role: 'user',
    content: '',
    agentMeta: { autoResume: true, autoResumeInfo: { error: 'API Error: 529. Busy', attempt: 1 } },
  },
  {
    role: 'assistant',
    content: 'All done. ![x](https://a.example/i.png)\n{"goal_status":"done"}',
    agentMeta: {
      turnCompleted: true,
      userTurnCost: { amount: 0.2, currency: 'USD', approximate: false, kind: 'actual-cost' },
      turnUsageDetails: { totalTokens: 900 },
      goalCompletion: { summary: 'ok' },
    },
  },
]

/**
 * Fields of a body win over the defaults; the third body becomes `m2` and `c2` at two past ten.
 * The row objects are new on each call, but nested content and metadata are the same objects as in
 * the list, so a change deep inside shows up in later calls too.
 */
export const realLookingRows = (): MessageRow[] =>
  bodies.map((body, index) => ({
    ...{ id: `m${index}`, clientId: `c${index}`, sessionId: 's', role: 'user', content: '', createdAt: at(index) },
    ...body,
  }))
