/*
 * Describes one provider lent by somebody else, as a fixed share that only the first computer
 * receives; other computers get an empty list. The lent provider goes through `providerForPhones`
 * first and is then marked as connected and open to remote use.
 */
import { providerForPhones } from 'model-providers/catalog/records-for-phones'
import { buildUserProvider } from 'model-providers/own-providers/user-providers'
import type { RegistryProvider } from 'model-providers/provider-registry'

/**
 * Used in three places that have to agree. Tasks refer to the share by `agentDeviceId`, which is
 * this id with `share:` in front.
 */
const SHARE_ID = 'grace-aurora'

/** What a friend lends. */
const LENT: RegistryProvider = {
  ...providerForPhones(
    buildUserProvider({
      id: 'aurora',
      name: 'Aurora AI',
      runtimes: {
        pi: {
          baseUrl: 'https://models.aurora.example/v1',
          wireProtocol: 'openai-chat',
          models: [{ id: 'polar-3', name: 'Polar 3', reasoning: true, reasoningEfforts: ['low', 'medium', 'high'] }],
        },
      },
    }),
  ),
  connected: true,
  remoteInvocationEnabled: true,
}

/** Providers that others lend to the owner of the account's first computer. */
export const receivedShares = (isFirst = true) =>
  isFirst
    ? [
        {
          ...{ agentDeviceId: `share:${SHARE_ID}`, shareId: SHARE_ID, providerId: LENT.id, providerLabel: LENT.name },
          ...{ deviceName: 'graces-laptop', owner: { displayName: 'Grace', avatarUrl: null } },
          ...{ status: 'active', hostOnline: true, catalog: { providers: [LENT] } },
          favoriteSource: { shareId: SHARE_ID, memberId: 'ada', providerId: LENT.id, owner: { region: 'global' } },
        },
      ]
    : []
