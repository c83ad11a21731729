/*
 * Opens an engine just long enough to have its keys certified by authorized posts to the service.
 */
import type { SkeinEngineConfig } from 'tamber-shared/skein/engine/engine-types'
import { enrollDevice } from 'tamber-shared/skein/enrollment'
import { MobileSkeinEngine } from '../skein-engine'
import { postToService } from './service-post'

export interface SkeinEnrollment {
  deviceId: string
  deviceName: string
  getAccessToken: () => Promise<string | null>
}
interface Request {
  baseUrl: string
  networkId: string
  deviceName: string
  config: SkeinEngineConfig
  authorization: string
  rootPublicKey?: string
}

/** Has the network certify this phone's keys. */
export async function enroll({ baseUrl, config, authorization, ...request }: Request, guard: () => void) {
  // Enrolment talks to the service through `post`, so UDP is turned off whatever the config says.
  const engine = await MobileSkeinEngine.create({ ...config, udp: false }, guard)
  try {
    const post = (path: string, body: object) => postToService(baseUrl, path, body, guard, authorization)
    return await enrollDevice({ ...request, engine, post })
  } finally {
    // Also runs when enrolment fails; being awaited, it ends the engine before the caller hears
    // the outcome.
    await engine.destroy()
  }
}
