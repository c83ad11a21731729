/*
 * Fills an empty sandbox with one group, a companion bot and a few opening messages. It depends on
 * the seeded people, whose ids 'ada' and 'grace' are used here to find their computers.
 */
import { SEED_PEOPLE } from '../sign-in/seeds.ts'
import type { createGroupSteering } from './group-steering.ts'

/**
 * Takes the first computer listed; an unknown person or one without computers gives an empty id
 * instead of an error.
 */
const firstComputerOf = (id: string) => SEED_PEOPLE.find((person) => person.id === id)?.computers?.[0]?.deviceId ?? ''

export const GARDEN_CLUB = '5d2f7c18-3b64-4e0a-9c71-0f8e6a2d4b93'

/** Ada and Grace run a garden together, each with a bot on a computer of her own. Ada has another one in the cloud. */
export function seedGroups(groups: ReturnType<typeof createGroupSteering>): void {
  // Groups that exist already are left alone, so a second run adds nothing twice.
  if (!groups.isEmpty()) return
  const { groupId } = groups.add({
    groupId: GARDEN_CLUB,
    name: 'Garden Club',
    topic: 'What grows, and who waters it',
    people: ['ada', 'grace'],
    bots: [
      { name: 'Fern', owner: 'ada', deviceId: firstComputerOf('ada') },
      { name: 'Basil', owner: 'grace', deviceId: firstComputerOf('grace') },
    ],
  })
  groups.addCompanion({
    ...{ name: 'Moss', owner: 'ada', deviceId: firstComputerOf('ada'), avatar: '🪴' },
    talk: [
      { isOwn: true, text: 'How many bags of beans are left?' },
      { isOwn: false, text: 'Three, and one of them is **from last spring**. Sow that one first.' },
      { isOwn: true, text: 'Good. Keep them dry.' },
      { isOwn: false, text: 'They lie in the tin on the upper shelf.' },
    ],
  })
  const talk: [string, string][] = [
    ['ada', 'The tomatoes are in. Fern keeps the diary, so ask her what is thirsty.'],
    ['grace', 'Good. Basil can look after the seeds.'],
    ['ada', 'Who is here on Saturday?'],
  ]
  // Said one after the other in array order, and only after `groups.add` has returned the group
  // they belong to.
  for (const [from, text] of talk) groups.say({ groupId, from, text })
}
