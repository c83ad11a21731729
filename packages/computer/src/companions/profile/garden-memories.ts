/*
 * Combines a list of plants with a list of notes into several hundred memories. Nothing is random,
 * so the same time gives the same list. A new profile for the companion "fern" starts with it.
 */
import type { Memory, MemoryKind } from './stored-profile.ts'

const DAY_MS = 86_400_000
/**
 * Titles stay unique up to 308, which is 22 plants times 14 notes. At 300 the last plant gets only
 * the first 6 notes.
 */
const COUNT = 300
const PLANTS = [
  ...['Basil', 'Chives', 'Fennel', 'Hart’s tongue fern', 'Lavender', 'Lemon balm', 'Lettuce', 'Marigold', 'Mint'],
  ...['Nasturtium', 'Oregano', 'Parsley', 'Pepper', 'Radish', 'Rhubarb', 'Rosemary', 'Runner bean', 'Sage'],
  ...['Strawberry', 'Sweet pea', 'Thyme', 'Tomato'],
]
/**
 * Each title continues a plant's name, as in "Basil wilts at noon", so it starts in lower case.
 */
const NOTES: readonly (readonly [kind: MemoryKind, title: string, body: string])[] = [
  ['garden', 'wilts at noon', 'It recovers by the evening. Water it in the morning, not when it looks sad.'],
  [
    'garden',
    'stands too close to the wall',
    'The wall keeps the rain away. It needs a can of water even in wet weeks.',
  ],
  ['garden', 'had lice last summer', 'Soap water helped after four days. Look below the leaves from June on.'],
  ['garden', 'grows best in bed 4', 'The soil there is loose and warm. Keep the place for it next year.'],
  ['garden', 'doesn’t like the new soil', 'Mix in a third of sand before the next repotting.'],
  ['garden', 'was sown on 12 March', 'It came up after nine days under the window.'],
  ['people', 'for Rosa', 'Rosa of the garden club asked for a cutting in April.'],
  ['people', 'for the neighbours', 'They take what is too much and bring back the pots.'],
  ['people', 'is Ada’s favourite', 'Mention it first when she asks how the garden is.'],
  ['habits', 'is picked on Sundays', 'Remind her on Saturday evening.'],
  ['habits', 'is written with its Latin name', 'In labels and in the catalogue, not in chats.'],
  ['habits', 'is never thrown away', 'Old plants go to the compost or to a neighbour. Ask before you suggest it.'],
  ['habits', 'is watered from below', 'She fills the saucer and empties it after an hour.'],
  ['garden', 'needs a taller stick', 'It outgrew the last one in three weeks.'],
]

/** What somebody remembers who has looked after a garden for a while. */
export function gardenMemories(now: number): Memory[] {
  return Array.from({ length: COUNT }, (_, at) => {
    const [kind, title, body] = NOTES[at % NOTES.length] as (typeof NOTES)[number]
    // The plant changes after a full round of notes: index 13 is still Basil, index 14 is Chives
    // with the first note again.
    const plant = PLANTS[Math.floor(at / NOTES.length) % PLANTS.length]
    // Each entry is 8 hours older than the one before, so the list runs from newest to oldest and
    // ends almost 100 days back.
    return { id: String(at + 1), kind, title: `${plant} ${title}`, body, at: now - at * (DAY_MS / 3), revision: 1 }
  })
}
