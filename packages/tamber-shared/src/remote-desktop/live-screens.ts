import { isRecord } from '../is-record.ts'
import { LIVE_SCREEN_BUTTON_ID } from './input.ts'

export const LIVE_SCREEN_ID = /^[A-Za-z0-9._:-]{1,128}$/
export const LIVE_SCREEN_PLUGIN_ID = /^[A-Za-z0-9._-]{1,160}$/
export const LIVE_SCREEN_PLATFORMS = ['ios', 'ipados', 'tvos', 'visionos', 'android'] as const
export type LiveScreenPlatform = (typeof LIVE_SCREEN_PLATFORMS)[number]

export interface LiveScreenReference {
  plugin: string
  id: string
}
/** The screen of a phone, tablet or television that a plugin on the computer shows. */
export interface LiveScreen extends LiveScreenReference {
  name: string
  pluginName: string
  platform: LiveScreenPlatform
  state: 'running'
  /** The tasks that use it. */
  taskIds: string[]
}
export interface LiveScreenButton {
  id: string
  label: string
}

export const isLiveScreenReference = (value: unknown): value is LiveScreenReference =>
  isRecord(value) &&
  typeof value.plugin === 'string' &&
  LIVE_SCREEN_PLUGIN_ID.test(value.plugin) &&
  typeof value.id === 'string' &&
  LIVE_SCREEN_ID.test(value.id)

/** One text for addresses; neither part can hold the bar. */
export const liveScreenParam = ({ plugin, id }: LiveScreenReference): string => `${plugin}|${id}`

export function parseLiveScreenParam(value: unknown): LiveScreenReference | null {
  const [plugin, id, ...rest] = typeof value === 'string' ? value.split('|') : []
  const reference = { plugin, id }
  return rest.length === 0 && isLiveScreenReference(reference) ? reference : null
}

/** Those of one task, in the computer's order. A broken entry costs itself. */
export function taskLiveScreens(reply: unknown, taskId: string): LiveScreen[] {
  const screens = isRecord(reply) && Array.isArray(reply.screens) ? reply.screens : []
  return screens.filter(isLiveScreen).filter(({ taskIds }) => taskIds.includes(taskId))
}

function isLiveScreen(value: unknown): value is LiveScreen {
  if (!isLiveScreenReference(value)) return false
  const { name, pluginName, platform, state, taskIds } = value as unknown as Record<string, unknown>
  return (
    typeof name === 'string' &&
    typeof pluginName === 'string' &&
    LIVE_SCREEN_PLATFORMS.includes(platform as never) &&
    state === 'running' &&
    Array.isArray(taskIds)
  )
}

/** The buttons of the device's case, as far as they can be pressed. */
export const readLiveScreenButtons = (value: unknown): LiveScreenButton[] =>
  (Array.isArray(value) ? value : []).filter(
    (button): button is LiveScreenButton =>
      isRecord(button) && LIVE_SCREEN_BUTTON_ID.test(String(button.id)) && typeof button.label === 'string',
  )
