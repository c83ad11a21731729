/*
 * Plays what a companion does in a conversation and in a task handed to it. companionScene chooses
 * by role first and by the words of the request second. Most of the work is scripted talk, but
 * learn writes to the stored profile and passOn starts a real delegation through handOver. The
 * scenes end their turn with a message marked isLast, which has to come after the work.
 */
import { handOver } from '../../companions/conversation/delegations.ts'
import { type Memory, profileOf, saveProfile } from '../../companions/profile/stored-profile.ts'
import { teammatesOf } from '../../data/teammates.ts'
import type { Scene } from '../scene.ts'
import type { Turn } from '../turn.ts'

const PRIVATE = { botPrivateReply: true }
const COMMENT = { assistantPhase: 'commentary' }

/** What a companion does before it answers: it thinks, looks, and says things that are for nobody else. */
async function workFor(turn: Turn): Promise<void> {
  await turn.think('Who was watered last, and how long can each of them wait? The diary should know that.')
  await turn.say('I am looking into the diary.', { meta: COMMENT })
  await turn.list()
  await turn.say('Between you and me: the basil always complains first.', { meta: PRIVATE })
}

const talk: Scene = {
  words: /^/,
  about: 'a companion looks into things and answers; what it says to itself stays private',
  async play(turn) {
    await workFor(turn)
    await turn.say('The fern wants water today. Everybody else can wait until tomorrow.', { isLast: true })
  },
}

const learn: Scene = {
  words: /\bremember\b/i,
  about: '"remember"        a companion keeps something in mind and tells so',
  async play(turn) {
    await workFor(turn)
    // The pattern is greedy and crosses line breaks, so the text after the last "remember" counts:
    // "Please remember that the fern is thirsty" becomes "the fern is thirsty". A request that
    // ends with the word leaves nothing, and the fallback steps in.
    const title = turn.request.replace(/^.*\bremember\b(?: that)?\s*/is, '').slice(0, 60) || 'What you said'
    const { store, options } = turn.desktop
    const own = turn.companion?.id ?? ''
    const at = options.clock.now()
    const memory: Memory = {
      id: globalThis.crypto.randomUUID(),
      kind: 'people',
      title,
      body: turn.request,
      at,
      revision: 1,
    }
    const profile = profileOf(store, own, at)
    // The new memory goes in front of the older ones, and the spread carries over the other fields
    // of the profile.
    saveProfile(store, own, { ...profile, memories: [memory, ...profile.memories] })
    // The key has to be the id of the memory saved above, since it ties this notice to that entry.
    const botLearning = [
      { kind: 'memory', key: memory.id, title, action: 'created' },
      { kind: 'skill', key: 'watering', title: 'Watering round', action: 'updated' },
    ]
    await turn.say('I will keep that in mind.', { isLast: true, meta: { botLearning } })
  },
}

const passOn: Scene = {
  words: /\bhand\b.*\bto\b|\bask moss\b/i,
  about: '"hand … to Moss"  a companion hands a task to another one, whose file comes back',
  async play(turn) {
    const { store } = turn.desktop
    const own = turn.companion?.id ?? ''
    // Without this filter a companion could hand the task to itself.
    const others = teammatesOf(store).filter(({ id }) => id !== own)
    // A teammate named in the request wins, in upper or lower case. Without a name the first of
    // the others gets the task, and a companion without teammates just talks.
    const other = others.find(({ name }) => turn.request.toLowerCase().includes(name.toLowerCase())) ?? others[0]
    if (!other) return talk.play(turn)
    await turn.think('This is about seeds. Somebody else knows more about them.')
    handOver(turn.desktop, { botId: own, sessionId: turn.sessionId }, other, 'Write down which seeds to sow next')
    await turn.say(`${other.name} takes care of it. I will tell you when it is done.`, { isLast: true })
  },
}

const askMeter: Scene = {
  words: /\bhow much water\b/i,
  about: '"how much water"  a companion asks the plugin of the water meter',
  async play(turn) {
    const wisp = { id: 'meter', name: 'Water meter' }
    const plugin = { wisp_id: wisp.id }
    await workFor(turn)
    // Both plugin results are fixed JSON from the callbacks here. The second call repeats the id
    // of the first and adds the tool it wants.
    await turn.use('mcp__zephyn__wisp_info', plugin, async () => JSON.stringify({ ok: true, wisp }))
    const call = { ...plugin, tool: 'read_flow' }
    await turn.use('mcp__zephyn__wisp_call', call, async () => JSON.stringify({ ok: true, litres: 12 }))
    await turn.say('Twelve litres since this morning, most of them for the fern.', { isLast: true })
  },
}

/** The task that another companion has handed over. */
const makeList: Scene = {
  words: /^/,
  about: '',
  async play(turn) {
    await turn.think('The catalogue says what can be sown in which month.')
    await turn.list()
    await turn.pause(2_500)
    await turn.edit('sowing-list.md', '', '# Sow next\n\n1. Radish\n2. Carrot\n3. Lettuce\n')
    await turn.say('The list is in sowing-list.md: radish, carrot, lettuce.', { isLast: true })
  },
}

/** Null where the companion does the same as any agent. */
export function companionScene(role: string, request: string, isFree: boolean): Scene | null {
  // The role alone decides here: whatever a handed-over task says, its words are not looked at.
  if (role === 'task') return makeList
  if (role !== 'conversation') return null
  // The first match wins, so "remember to ask Moss" is learned and not passed on. The words of
  // talk fit any request, even an empty one, so it stays out of the search and is used only when
  // isFree allows it.
  return [learn, passOn, askMeter].find(({ words }) => words.test(request)) ?? (isFree ? talk : null)
}

/**
 * makeList is not among these because no words lead to it, only the role "task".
 */
export const COMPANION_SCENES = [talk, learn, passOn, askMeter]
