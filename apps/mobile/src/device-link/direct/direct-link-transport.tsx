/*
 * Mounts the hidden page and joins it to the bridge: commands go in as JSON text, and what the
 * page says goes to the bridge's receive.
 */
import { MAX_FRAME_BYTES } from 'tamber-shared/protocol'
import { HiddenRuntimePage } from '../hidden-runtime-page'
import { DIRECT_LINK_PAGE } from './page/direct-link.page.generated'
import type { DirectRuntimeBridge } from './runtime-bridge'

/**
 * JSON can write a one-byte control character as six characters, so a frame may grow sixfold
 * inside its message.
 */
const MAX_MESSAGE = 6 * MAX_FRAME_BYTES

/** The page in which the direct paths to computers run. */
export function DirectLinkTransport({
  bridge,
  enabled,
  owner,
}: {
  bridge: DirectRuntimeBridge
  enabled: boolean
  owner: string
}) {
  return (
    <HiddenRuntimePage
      program={DIRECT_LINK_PAGE}
      enabled={enabled}
      owner={owner}
      maxMessageLength={MAX_MESSAGE}
      crashMessage="LAN transport process stopped; using relay"
      attach={(post) => bridge.attach((command) => post(JSON.stringify(command)))}
      receive={bridge.receive}
    />
  )
}
