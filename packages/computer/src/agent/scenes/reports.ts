/*
 * Drafts a problem report around the folder's listing and waits until the user has decided on it.
 * The login and title in the last message come from the decision and not from the draft, since the
 * user may have changed them while confirming.
 */
import type { Scene } from '../scene.ts'

export const reportProblem: Scene = {
  words: /\breport\b|\bissue\b/i,
  about: '"report"          it drafts a problem report and files it once it is confirmed',
  async play(turn) {
    const { output } = await turn.list()
    const session = turn.desktop.store.session(turn.sessionId)
    const decision = await turn.ask({
      kind: 'issue_confirm',
      remoteConfirmSupported: true,
      draft: {
        type: 'bug',
        title: 'The list of files stays empty',
        body: [
          '**What happens**',
          'The list stays empty until the folder is opened a second time.',
          '**Files in the folder**',
          ...output.split('\n').map((name) => `- \`${name}\``),
        ].join('\n\n'),
      },
      env: {
        ...{ appVersion: '1.0.0', ...turn.desktop.options.machine.system },
        ...{ harness: 'Claude Code', modelId: session?.model, region: 'local' },
      },
      submissionIdentity: { kind: 'platform', login: 'zephyn-reports' },
      githubUserIdentity: { kind: 'github-user', login: 'ada' },
      suggestedPublicName: 'Ada',
    })
    // The cast checks nothing at run time; it only lets a field of the loosely typed decision be
    // read, and the optional chaining covers a missing identity.
    const login = (decision.submissionIdentity as { login?: string } | undefined)?.login
    await turn.say(`Filed as ${login}: **${decision.title}**`, { isLast: true })
  },
}
