/*
 * Fills a computer with the showcase and hands over the plugins and the local page reader that go
 * with it. The first start writes project files to disk, then sessions, messages, teammates,
 * groups, schedules and card owners to the store, and finally a mark that it is done. Later starts
 * find the mark and skip that part, but open questions and replays are set going each time. Many
 * ids written here must match those in tasks.ts, mails.ts and the plugin list, because they join
 * records that are written separately.
 */
import type { AgentKind } from 'tamber-shared/agent-kind'
import { rowAgentKind } from 'tamber-shared/agent-kind'
import { asRecord, parseJson } from 'tamber-shared/read-record'
import { newSession } from '../data/sessions.ts'
import { TEAMMATES } from '../data/teammates.ts'
import type { Desktop } from '../desktop.ts'
import { join } from '../paths.ts'
import type { HostOptions } from '../types.ts'
import { UI_MOCK_SHOWCASE_PROJECTS } from './demo-projects.ts'
import { replayEntries } from './entry-replay.ts'
import { SHOWCASE_HELPERS, showcaseGroups } from './groups.ts'
import { markdownPreviewFixture } from './long-page.ts'
import { VISUAL_MAIL_DRAFT_CALL_ID, VISUAL_MAIL_DRAFT_SESSION_ID } from './mails.ts'
import { askOpenQuestions } from './open-questions.ts'
import { demoPluginFolders } from './plugins/demo-plugin-folders.ts'
import { PREVIEW_CARD, PREVIEW_FIXTURE_PLUGIN, readDemoPage } from './plugins/preview-plugin.ts'
import { PR_CARDS_SESSION, UI_MOCK_PR_CARD_IDS } from './pr-cards.ts'
import { sampleFiles } from './sample-files.ts'
import { PULL_REQUESTS, runsAt, SCHEDULE } from './task-extras.ts'
import { buildUiMockRows } from './ui-mock-rows.ts'

/**
 * Rows count in milliseconds, while the store is given ISO text, so times of sessions and messages
 * pass through here.
 */
const time = (ms: number) => new Date(ms).toISOString()

/** What a computer that shows everything is made of, beside its machine. */
export const showcase = (
  options: { stall?: () => void } = {},
): Pick<HostOptions, 'seed' | 'plugins' | 'readLocalPage'> => ({
  ...{ seed: seedShowcase(options), plugins: demoPluginFolders, readLocalPage: readDemoPage },
})

/** Fills a new computer with a task, a group, a plugin or a file for each thing that phones can show. */
const seedShowcase =
  ({ stall }: { stall?: () => void } = {}) =>
  (desktop: Desktop): void => {
    const { store, files, options } = desktop
    // Must come before the projects are written, as they lie under this root.
    files.disk.makeFolder(files.root)
    if (store.value<unknown>('seeded', null) === null) {
      writeProjects(desktop)
      store.transaction(() => writeRecords(desktop))
      // Set last on purpose: if writing the files or records throws, the mark is absent and the
      // next start fills the computer again.
      store.setValue('seeded', options.accountId)
    }
    // Stands outside the check above, so it also runs after a restart; an answered question must
    // not come back then.
    askOpenQuestions(desktop)
    replayEntries(desktop, stall)
  }

function writeProjects({ files }: Desktop): void {
  const write = (path: string, content: string | Uint8Array) => files.disk.writeNow(join(files.root, path), content)
  for (const [path, content] of Object.entries(sampleFiles())) write(join('zephyn-demo/samples', path), content)
  // Each project lies in a folder with its own name, directly under the root. Sessions get the
  // root plus their project name as working folder, so the two must agree.
  for (const { name, files: texts } of UI_MOCK_SHOWCASE_PROJECTS)
    for (const [path, text] of Object.entries(texts)) write(join(name, path), text)
  write('zephyn-demo/README.md', markdownPreviewFixture)
  write('zephyn-demo/next.md', '# Next file\n\nSwipe right to return to the Markdown reading fixture.\n')
  write('zephyn-demo/src/login.css', '.login {\n  width: min(100%, 420px);\n}\n')
}

/** What agents of a team write to each other stands in the history as their own words. */
function asTeamMessage(content: unknown): { role: string; content: string } | null {
  // Gives null for ordinary content, and spreading null leaves a row as it was. A user row whose
  // text is JSON with a `brumeSource` turns into an assistant row, with that JSON as plain text in
  // place of the record around it.
  const text = asRecord(content)?.text
  return typeof text === 'string' && asRecord(parseJson(text))?.brumeSource
    ? { role: 'assistant', content: text }
    : null
}

function writeRecords({ store, files, options, plugins, inputs }: Desktop): void {
  // Uses the same root as writeProjects, so the working folders of the sessions point at the files
  // just written.
  const { sessions, messages } = buildUiMockRows({ now: options.clock.now(), projectRoot: files.root })
  // Takes out the fields that need another form or name; what is left in `told` is copied as it
  // is. `told` overrides the defaults of newSession, and the line after it in turn replaces
  // `permissionMode` 'ask' with 'default' and sets `fastMode` to false.
  for (const { messageCount, pinnedAt, workingDir, userSendAt, createdAt, updatedAt, agentKind, ...told } of sessions) {
    // A dialogue has no folder of its own: it works in the root and its `projectDir` is null.
    const isProject = workingDir !== null
    store.saveSession({
      ...newSession(time(createdAt)),
      ...told,
      ...{ fastMode: false, agentKind: rowAgentKind(agentKind as AgentKind), permissionMode: 'default' },
      ...(told.source === 'bot' && { companion: { id: 'zephyn-default', name: 'Zephyn', role: 'group' } }),
      ...{ workingDir: workingDir ?? files.root, projectDir: isProject ? workingDir : null },
      ...{ pinnedAt: pinnedAt && time(pinnedAt), userSendAt: time(userSendAt), updatedAt: time(updatedAt) },
      _count: { messages: messageCount },
    })
  }
  for (const { sessionId, toolUseId, createdAt, ...row } of messages) {
    const kept = { ...row, ...asTeamMessage(row.content), createdAt: time(createdAt) }
    // Rows without a tool carry a null `toolUseId`, which is left out here instead of being
    // stored.
    store.saveMessage(sessionId, { ...kept, ...(toolUseId && { toolUseId }) })
  }

  // Each helper gets a session first, because the greeting and the stored teammate both need its
  // id.
  const helpers = SHOWCASE_HELPERS.map((helper) => {
    const { id, name } = helper
    const session = store.saveSession({
      ...newSession(store.time()),
      ...{ id: `visual-teammate-${id}`, title: name, source: 'bot', workspaceKind: 'dialogue', workingDir: files.root },
      companion: { id, name, role: 'conversation' },
    })
    const content = `Hello, I am ${name}. What shall we do first?`
    store.saveMessage(session.id, { id: `${session.id}-1`, clientId: `${session.id}-1`, role: 'assistant', content })
    return { ...helper, sessionId: session.id, follows: [] }
  })
  store.setValue(TEAMMATES, helpers)
  inputs.add('visual-queue', { clientId: 'visual-queue-1', text: 'Review the visual baseline before you send it.' })
  // Paused after being added, while the input for 'visual-running' below is left unpaused, so both
  // kinds are there to see.
  inputs.update('visual-queue', { isPaused: true })
  inputs.add('visual-running', { clientId: 'visual-running-1', text: 'Ponder how it could be shorter.' })
  store.setValue('pull requests', PULL_REQUESTS)
  store.setValue('schedules', [SCHEDULE])
  // The runs are counted back from now: the first fired 180 seconds ago and is read, the second 90
  // seconds ago and is unread. Both took ten seconds.
  store.setValue('schedule runs', runsAt(options.clock.now()))
  store.setValue('groups', showcaseGroups(options.clock.now()))
  // Pairs the session and call of each card with the id of the plugin that draws it: four pull
  // request cards, a mail draft and the preview card. Without `as const` the pairs would widen to
  // arrays and lose their places.
  const cards = [
    ...Object.values(UI_MOCK_PR_CARD_IDS).map((callId) => [[PR_CARDS_SESSION, callId], 'zephyn-github'] as const),
    [[VISUAL_MAIL_DRAFT_SESSION_ID, VISUAL_MAIL_DRAFT_CALL_ID], 'google-gmail'] as const,
    [[PREVIEW_CARD.sessionId, PREVIEW_CARD.callId], PREVIEW_FIXTURE_PLUGIN] as const,
  ]
  // Object keys are text, so the pair is written as JSON, as in
  // '["ui-mock-pull-requests","pr-card-ask"]'. The plugins parse this form to find the call, so
  // the order must stay session first, call second.
  store.setValue('plugins of cards', Object.fromEntries(cards.map(([id, owner]) => [JSON.stringify(id), owner])))
  plugins.change('qa-settings', { approval: { state: 'legacy-unapproved' } })
  store.setValue('accounts of plugin qa-settings', ['Test account one', 'Test account two'])
}
