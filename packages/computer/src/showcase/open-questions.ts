/*
 * Puts open questions into the showcase's tasks and remembers which have been answered. Each
 * question is known by its task's id and its position in the list. That name goes into the store
 * once a decision arrives, so a later call asks only what is left. When the last open question of
 * a task is answered, the task gets a closing message and is shown as completed.
 */
import type { Question } from '../data/interactions.ts'
import type { Desktop } from '../desktop.ts'

const choices = (...labels: string[]) => labels.map((label) => ({ label, description: '' }))

/** What agents wait for in the showcase's tasks, by the task's id. */
export const OPEN_QUESTIONS: Readonly<Record<string, Question[]>> = {
  'visual-codex-form': [
    {
      ...{ kind: 'ask_user_question', isBlocking: true },
      questions: [
        { id: 'name', question: 'Name', answerConstraints: { required: true, minLength: 3, maxLength: 5 } },
        {
          ...{ id: 'kind', question: 'Kind', options: choices('Personal', 'Other') },
          answerConstraints: { required: true, choices: ['Personal', 'Other'] },
        },
      ],
    },
  ],
  'visual-codex-question': [
    {
      ...{ kind: 'ask_user_question', delivery: 'async', isBlocking: false },
      questions: [{ id: 'result', question: '验收结果？', options: choices('A', 'B') }],
    },
  ],
  'visual-codex-link': [
    {
      ...{ kind: 'permission', toolName: 'mcp_url', description: '在网页完成操作后返回并确认。' },
      input: { url: 'https://service.example/connect', serverName: 'Example' },
    },
  ],
  'visual-issue-confirm': [
    {
      ...{ kind: 'issue_confirm', remoteConfirmSupported: true },
      draft: {
        ...{ type: 'bug', title: '文件列表保持空白' },
        body: '**现象**\n\n第一次打开文件夹时，列表保持空白。\n\n**重现步骤**\n\n1. 打开任务\n2. 打开文件夹',
      },
      env: {
        ...{ appVersion: '开发预览', platform: 'darwin', arch: 'arm64', osVersion: 'macOS' },
        ...{ harness: 'Claude Code', modelId: 'claude-sonnet-5', region: 'global' },
      },
      submissionIdentity: { kind: 'platform', login: 'zephyn-bot' },
      githubUserIdentity: { kind: 'github-user', login: 'demo-user' },
      suggestedPublicName: '匿名用户',
    },
  ],
  'visual-pending': [
    { kind: 'permission', toolName: 'Bash', input: { command: 'npm test -- visual' } },
    {
      ...{ kind: 'ask_user_question', isBlocking: true },
      questions: [
        {
          ...{ id: 'plan', header: '测试计划', question: '先检查哪一部分？' },
          options: [
            { label: '对话', description: '消息、表格和代码块' },
            { label: '首页', description: '任务列表和电脑列表' },
          ],
        },
      ],
    },
  ],
}
/**
 * The key in the store. Under another key the earlier answers would not be found, and everything
 * would be asked again.
 */
const ANSWERED = 'answered in the showcase'

/** Asks all that nobody has answered yet; an answer holds as long as the computer keeps anything. */
export function askOpenQuestions({ store, interactions, activities, sessions }: Desktop): void {
  // Reads the store at each call, not once, so that an answer is added to those given since the
  // questions were asked. A list kept from the start would overwrite them.
  const answered = () => store.value<string[]>(ANSWERED, [])
  for (const [sessionId, questions] of Object.entries(OPEN_QUESTIONS)) {
    // `visual-pending` yields the names `visual-pending 0` and `visual-pending 1`. Stored answers
    // hold for a position, so new questions belong at the end of a list: one put in front would
    // inherit the answer of another. The callbacks of a task share this set.
    const open = new Set(questions.map((_, at) => `${sessionId} ${at}`).filter((name) => !answered().includes(name)))
    for (const [at, question] of questions.entries()) {
      const name = `${sessionId} ${at}`
      if (!open.has(name)) continue
      // Runs for each open question, so with two of them the later one's kind is shown last.
      activities.show(sessionId, { phase: 'needs-interaction', interactionKind: question.kind })
      interactions.ask(sessionId, question, (decision) => {
        // Without a decision nothing is stored and the question stays in `open`, so the next call
        // of this function asks it again.
        if (!decision) return
        store.setValue(ANSWERED, [...answered(), name])
        open.delete(name)
        // With both questions of `visual-pending` open, the first answer leaves one in the set and
        // ends here; the second empties it and goes on to the thanks. If one was answered before
        // this call, the set began with just the other.
        if (open.size > 0) return
        sessions.writeAlone(sessionId, { role: 'assistant', content: 'Thank you, I have your answer.' })
        activities.show(sessionId, { phase: 'completed' })
      })
    }
  }
}
