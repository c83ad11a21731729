/*
 * Uses the `meter` plugin's `show_valve` tool within the turn, and once that is through, tells the
 * user about the valve.
 */
import type { Scene } from '../scene.ts'
import { usePlugin } from '../use-plugin.ts'

export const showValve: Scene = {
  words: /\bvalve\b/i,
  about: '"valve"           a card that opens and closes the garden’s valve; it asks back from 500 litres on',
  async play(turn) {
    await usePlugin(turn, 'meter', 'show_valve')
    await turn.say('Here is the valve. You can open it yourself.', { isLast: true })
  },
}
