/*
 * Fixed sample text in right-to-left and left-to-right scripts, put into several shapes: plain
 * lines, Markdown, messages between two agents, and a rich answer made of nodes. The heading and
 * the paragraphs are written once and flow into the other constants, so an edit to one paragraph
 * changes all of these shapes together. The task at the end gathers them as its messages.
 * Everything is computed once, when the module loads.
 */
import type { UiMockEntry, UiMockTask } from './ui-mock-rows.ts'

const HEADING = 'راهنمای API 123'
const PARAGRAPHS = [
  'برای شروع، فایل index.html را باز کنید و سپس API 123 را فراخوانی کنید.',
  'Call API 123 first, then read https://docs.zephyn.example/guide before you go on.',
  'استخدم API 123 لإرسال الطلب، ثم انتظر الرد.',
  'פתחו את הקובץ index.html ובדקו את התוצאה.',
  '请打开 index.html，然后检查编号 123 的结果。',
]

/** One paragraph a line, each in another direction or script. */
export const UI_MOCK_BIDI_TEXT = PARAGRAPHS.join('\n')

/**
 * The parts are joined by a blank line, so each paragraph stands alone in Markdown, while the
 * plain text above has single line breaks. Parts of several lines bring their own breaks, as a
 * blank line inside the table would end it.
 */
export const UI_MOCK_BIDI_MARKDOWN = [
  `# ${HEADING}`,
  ...PARAGRAPHS,
  '- مورد اول با API 123\n- Second item with 456',
  '> ملاحظة حول API 123\n>\n> A note about 456',
  '| ویژگی | Value |\n| --- | --- |\n| پاسخ API 123 | Result 456 |',
  'مسیر `C:\\Users\\demo\\index.html` و [راهنما](https://docs.zephyn.example/fa) را ببینید.',
  "```js\nconst greeting = 'سلام دنیا'\nconsole.log(greeting)\n```",
].join('\n\n')

/** What two agents of a team have written to each other. */
export const UI_MOCK_BIDI_BRUME_MESSAGES: UiMockEntry[] = ['lead', 'worker'].map((brumeSource) => ({
  role: 'user',
  text: JSON.stringify({ brumeSource, content: UI_MOCK_BIDI_TEXT }),
}))

/** The last three have no alignment of their own: they follow the group around them. */
const NODES = [
  { id: 'heading', kind: 'heading', props: { text: HEADING } },
  { id: 'text', kind: 'text', props: { text: UI_MOCK_BIDI_TEXT } },
  { id: 'captioned-markdown', kind: 'markdown', props: { text: 'Captioned content.', caption: 'توضیح API 123' } },
  {
    ...{ id: 'centered-markdown', kind: 'markdown' },
    props: { text: '# Centered\n\nEnglish paragraph', caption: 'شرح API 123', style: { textAlign: 'center' } },
  },
  { id: 'aligned-group', kind: 'stack', props: { style: { textAlign: 'right' } } },
  {
    ...{ id: 'inherited-heading', parent: 'aligned-group', kind: 'heading' },
    props: { text: 'Container-aligned heading' },
  },
  {
    ...{ id: 'inherited-text', parent: 'aligned-group', kind: 'text' },
    props: { text: 'Container-aligned English text.' },
  },
  {
    ...{ id: 'inherited-markdown', parent: 'aligned-group', kind: 'markdown' },
    props: { text: 'Container-aligned Markdown.', caption: 'Container-aligned caption.' },
  },
]
/**
 * One JSON object a line between the fences. Line breaks inside a text are escaped by
 * `JSON.stringify`, so even the text of five paragraphs stays on one line. `seq` follows the order
 * of the nodes: the group gets 5 and its three children 6 to 8, so the parent is created before
 * them.
 */
const RICH_ANSWER = [
  '```zephyn-ui',
  ...NODES.map((node, at) => JSON.stringify({ version: 1, seq: at + 1, op: 'create', ...node })),
  '```',
].join('\n')

export const UI_MOCK_BIDI_TASK: UiMockTask = {
  ...{ id: 'ui-mock-bidi', title: 'BiDi — فارسی / العربية / עברית', project: 'zephyn-demo' },
  ...{ agentKind: 'codex', model: 'mock-model', effort: 'high', status: 'active', source: 'desktop', minutesAgo: 1 },
  messages: [
    { role: 'user', text: UI_MOCK_BIDI_TEXT },
    { role: 'assistant', text: UI_MOCK_BIDI_MARKDOWN },
    { role: 'assistant', text: RICH_ANSWER },
    ...UI_MOCK_BIDI_BRUME_MESSAGES,
  ],
}
