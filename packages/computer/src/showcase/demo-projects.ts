/*
 * Builds two sample projects, one Chinese and one English, and for each a finished conversation
 * about it. Both languages draw on the same topics and completion figures, which become CSV files,
 * reports and the results of the tools in the conversations. A task finds its project only by
 * name, so the two names must stay equal. All of it is constant text, put together when the module
 * loads.
 */
import type { UiMockTask } from './ui-mock-rows.ts'

/** A game that nobody has made, and what its players said in a playtest that never was. */
const TOPICS = [
  { en: 'Onboarding', zh: '新手引导', responses: 86 },
  { en: 'Exploration', zh: '探索节奏', responses: 64 },
  { en: 'Controls', zh: '操作手感', responses: 52 },
  { en: 'Visuals', zh: '画面表现', responses: 38 },
]
/**
 * 86 + 64 + 52 + 38 = 240. Reports and answers take this sum from here, but the 86 in the answers
 * is typed by hand and must follow the first topic.
 */
const TOTAL = TOPICS.reduce((sum, { responses }) => sum + responses, 0)
/**
 * Percent by build, the oldest first. The reports and answers repeat the first and last values, 48
 * and 72, and the reports their difference of 24, as plain text: a change here has to be made
 * there too.
 */
const COMPLETION = [48, 56, 63, 72]
/**
 * Each project is called by this and its language, as in `fernlight-en`. The tasks put the same
 * name together again from their language code.
 */
const SLUG = 'fernlight'

/**
 * The empty last entry gives the file its closing line break. Nothing is quoted, so a topic's name
 * must not hold a comma.
 */
const FEEDBACK = ['topic,responses', ...TOPICS.map(({ en, responses }) => `${en},${responses}`), ''].join('\n')
/**
 * The build's number comes from the position: the first line is `01,48` and the last `04,72`. The
 * zero is a fixed character, so a tenth build would read `010`.
 */
const COMPLETIONS = ['build,completion_percent', ...COMPLETION.map((value, at) => `0${at + 1},${value}`), ''].join('\n')

interface DemoProject {
  name: string
  /** Texts by their paths. */
  files: Readonly<Record<string, string>>
}

/**
 * The plan's sums are typed by hand: 24 hours plus the selected 12 make 36, and 2 people at 6
 * hours a day need 3 days for them. The optional 12 hours are not counted.
 */
const ENGLISH: DemoProject = {
  name: `${SLUG}-en`,
  files: {
    'README.md': `# Fernlight

A small game about exploring, growing and small discoveries.

This is a synthetic project for the app's development and for pictures on its website. None of it comes from real customers or products.

## This build

Make the first ten minutes shine: a shorter tutorial, earlier exploration, room for discovery.

- \`data/feedback.csv\`: what players mention, by topic
- \`data/completion.csv\`: how many finish the tutorial
- \`reports/playtest.md\`: what the last playtest showed
- \`plans/next-build.md\`: what comes next, and what it takes
`,
    'data/feedback.csv': FEEDBACK,
    'data/completion.csv': COMPLETIONS,
    'reports/playtest.md': `# Make the first ten minutes shine

> Fernlight · Playtest 04 · Synthetic demo data

## What improved

Tutorial completion rose from 48% to 72%, a gain of 24 percentage points.

## What players still mention

${TOPICS.map(({ en, responses }) => `- ${en}: ${responses}`).join('\n')}

${TOTAL} responses in all, each counted under one primary topic.

## Next build

1. Shorten the tutorial to three steps
2. Open the first garden gate earlier
3. Soften the controller's dead zone
`,
    'plans/next-build.md': `# Next playtest

A synthetic estimate: 6 focused hours per person per day, external waits excluded.

| Scope | Hours |
| --- | --- |
| Tutorial rewrite, feedback triage and regression checks | 24 |
| Earlier exploration (selected) | 12 |
| Controller feedback (optional) | 12 |

The current plan is 36 hours across 2 people, about 3 days. The controls in the conversation compare plans without starting work.
`,
  },
}

/**
 * Says the same as the English project under the same paths. The CSV files are the very same
 * strings, with English topics, while the report lists the Chinese ones.
 */
const CHINESE: DemoProject = {
  name: `${SLUG}-zh`,
  files: {
    'README.md': `# 蕨光 / Fernlight

一款关于探索、成长与小小发现的游戏。

这是用于应用开发和网站截图的合成项目，并非真实客户或产品的结果。

## 本轮目标

把开场十分钟做好：更短的教程、更早的探索、留出发现的空间。

- \`data/feedback.csv\`：玩家反馈，按主题统计
- \`data/completion.csv\`：各版本的教程完成率
- \`reports/playtest.md\`：上一轮试玩的结论
- \`plans/next-build.md\`：下一步计划与工作量
`,
    'data/feedback.csv': FEEDBACK,
    'data/completion.csv': COMPLETIONS,
    'reports/playtest.md': `# 把开场十分钟做好

> 蕨光 · 第 04 轮试玩 · 合成演示数据

## 有哪些进步

教程完成率从 48% 提升到 72%，提高了 24 个百分点。

## 玩家仍然提到

${TOPICS.map(({ zh, responses }) => `- ${zh}：${responses} 条`).join('\n')}

共 ${TOTAL} 条反馈，每条只计入一个主要主题。

## 下一版

1. 把教程缩短为三步
2. 更早打开第一道花园门
3. 调整手柄的死区
`,
    'plans/next-build.md': `# 下一轮试玩

合成估算：每人每天专注 6 小时，不含外部等待。

| 范围 | 小时 |
| --- | --- |
| 教程改写、反馈整理与回归检查 | 24 |
| 更早的探索（已选） | 12 |
| 手柄反馈（可选） | 12 |

当前计划为 2 人共 36 小时，约 3 天。对话中的控件只比较方案，不会开始工作。
`,
  },
}

export const UI_MOCK_SHOWCASE_PROJECTS: readonly DemoProject[] = [CHINESE, ENGLISH]

const WORDS = {
  zh: {
    title: '整理第 04 轮试玩反馈',
    ask: '看看这轮试玩的反馈，告诉我下一版先做什么。',
    thought: '先看反馈的分布，再看教程完成率。',
    answer: `**先缩短教程。** ${TOTAL} 条反馈里有 86 条提到新手引导，而完成率已从 48% 升到 72%，方向是对的。\n\n1. 把教程缩短为三步\n2. 更早打开第一道花园门\n3. 调整手柄的死区\n\n细节见 \`reports/playtest.md\`。`,
  },
  en: {
    title: 'Read the feedback of playtest 04',
    ask: 'Look at the feedback of this playtest and tell me what to do first.',
    thought: 'First how the feedback is spread, then how many finish the tutorial.',
    answer: `**Shorten the tutorial first.** 86 of ${TOTAL} responses are about onboarding, and completion has already gone from 48% to 72%.\n\n1. Shorten the tutorial to three steps\n2. Open the first garden gate earlier\n3. Soften the controller's dead zone\n\nThe details are in \`reports/playtest.md\`.`,
  },
}

/**
 * `as const` keeps the codes as literal types, so that they can index `WORDS`. The position spaces
 * the tasks: the Chinese one is 6 minutes old, the English one 7. The tool results are the same
 * constants as the project's files, so the conversation cannot disagree with them.
 */
export const UI_MOCK_SHOWCASE_TASKS: readonly UiMockTask[] = (['zh', 'en'] as const).map((language, at) => {
  const { title, ask, thought, answer } = WORDS[language]
  return {
    ...{ id: `ui-mock-showcase-${language}`, title, project: `${SLUG}-${language}`, minutesAgo: 6 + at },
    ...{ agentKind: 'claude-code', model: 'sonnet-5', effort: 'medium', status: 'active', source: 'desktop' },
    messages: [
      { role: 'user', text: ask },
      { role: 'thinking', text: thought },
      { role: 'tool', name: 'Read', input: { file_path: 'data/feedback.csv' }, result: FEEDBACK },
      { role: 'tool', name: 'Read', input: { file_path: 'data/completion.csv' }, result: COMPLETIONS },
      { role: 'assistant', text: answer },
    ],
  }
})
