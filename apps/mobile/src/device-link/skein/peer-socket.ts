import { SkeinSocket } from 'tamber-shared/skein/client/socket'
import type { SkeinSocketOptions } from 'tamber-shared/skein/client/socket-types'
import { skeinChecks } from 'tamber-shared/skein/delegations'
import type { SkeinEngine } from 'tamber-shared/skein/engine/engine-types'
import { NativeTransport } from 'tamber-shared/skein/native-transport'

/**
 * A socket that takes nobody's word without a signature. Few have a network of their own: this is read when the first one
 * opens.
 */
export const openPeerSocket = (
  options: Omit<SkeinSocketOptions, 'bindings'>,
  transportEngine: () => Promise<SkeinEngine>,
): Promise<SkeinSocket> =>
  SkeinSocket.openWithBindings({
    ...options,
    bindings: {
      ...skeinChecks,
      createTransport: async (transport) => NativeTransport.create(await transportEngine(), transport),
    },
  })
