/*
 * Answers the voice dictionary call with a fixed list of words, their frequencies and counted
 * aliases, and a state vector with one clock for the node `desk`.
 */
import { HOST } from 'tamber-shared/channels'
import { formatHlc } from 'tamber-shared/voice-dictionary/hybrid-clock'
import { type ChannelGroup, serve } from './channel.ts'

/**
 * As a constant it keeps the state vector equal from one answer to the next; only `emittedAt`
 * moves.
 */
const LEARNT_AT = 1_760_000_000_000

/** The words that the computer has learnt from its owner's dictations. */
export const dictationChannels: ChannelGroup = () => [
  serve(HOST.getVoiceDictionary, () => ({
    ok: true,
    entries: [
      {
        text: 'Quenmar',
        frequency: 14,
        aliases: [
          { text: 'when mar', count: 6 },
          { text: 'Kenma', count: 2 },
        ],
      },
      { text: 'seedling tray', frequency: 5, aliases: [{ text: 'sidling tray', count: 3 }] },
      { text: 'vitest', frequency: 9, aliases: [{ text: 'the test', count: 4 }] },
    ],
    stateVector: { desk: formatHlc({ wallMs: LEARNT_AT, counter: 0, nodeId: 'desk' }) },
    emittedAt: Date.now(),
  })),
]
