// npm run prove: sending, beginning tasks and messages to groups against many seeded histories and real kills. What npm test runs of it is a sample.
import { availableParallelism } from 'node:os'
import { install, main, run } from './toolchain.mjs'

const HISTORIES = 10_000
const KILLS = 1_500
const folder = 'apps/mobile/src'

await main(async () => {
  await install()
  const shards = Math.max(1, availableParallelism() - 1)
  // Rounded up, so the total can exceed HISTORIES: 8 available cores give 7 shards of 1429, which
  // makes 10003, the product printed below.
  const each = Math.ceil(HISTORIES / shards)
  const part = async (file, extraEnv) => {
    const { code, output } = await run('vitest', ['run', `${folder}/${file}`], { extraEnv })
    if (code !== 0) console.log(output)
    return code === 0
  }
  console.log(
    `${each * shards} histories of sending, of beginning tasks and of messages to groups on ${shards} processes, then ${KILLS} kills …`,
  )
  // Each shard gets its own stretch of histories, with no overlap: at 1429 each, shard 0 starts at
  // 1 and shard 1 at 1430.
  const live = (file) =>
    Promise.all(
      Array.from({ length: shards }, (_, shard) =>
        part(file, { ZEPHYN_HISTORIES: `${each}`, ZEPHYN_FIRST_HISTORY: `${1 + shard * each}` }),
      ),
    )
  // The files take turns, since each one already fills all the shards. A failure becomes a false
  // in this list and doesn't keep the rest, or the kills, from running.
  const lived = [
    ...(await live('sessions/outbox/outbox-histories.test.ts')),
    ...(await live('sessions/new-session/new-session-histories.test.ts')),
    ...(await live('chat/outbox/chat-outbox.test.ts')),
  ]
  const killed = await part('sessions/outbox/outbox-kills.test.ts', { ZEPHYN_KILLS: `${KILLS}` })
  if (!killed || lived.includes(false)) process.exitCode = 1
  else console.log('0 lost, 0 repeated, 0 reordered.')
})
