import { startPicture } from '@/platform/screen/start-picture'
import { clearAnalyticsConsent } from './analytics/analytics-consent'
import { setOxbowUser, stopMobileOxbowReporting } from './analytics/oxbow'
import { getMobileAuthOwner, subscribeMobileAuthOwner } from './auth-owner'
import type { AuthSessionPorts, EstablishedSession } from './session/session-core'

type EndingSession = Parameters<AuthSessionPorts['releaseAccount']>[0]

/** What a feature does for an account and what it keeps of one. The shell lists all of them in `features.ts`. */
export interface AccountFeature {
  /** Starts with every new session, with its token at hand; nobody waits for it. */
  begin?(session: EstablishedSession): Promise<unknown>
  /** A last request in the name of an account whose session ends, such as one that ends its notifications. */
  release?(ending: EndingSession): Promise<unknown>
  /**
   * What this run has read from the computers of one account. Two accounts may reach the same computer with different
   * rights, so none of it may outlive a change.
   */
  forget?: readonly (() => void)[]
  /** What the phone stores of an account, cleared when its session ends. */
  clear?: readonly ((accountKey: string) => unknown)[]
  /** What people have written and not sent: it goes only when they sign out on purpose. */
  clearDrafts?(): Promise<void>
  /** Answers some requests in the name of the account in place of the cloud. */
  peerNetwork?: AuthSessionPorts['peerNetwork']
}

const auth: AccountFeature = {
  begin: ({ user }) => setOxbowUser(user.id),
  clear: [
    async () => {
      await stopMobileOxbowReporting()
      await clearAnalyticsConsent()
    },
  ],
}
let features: readonly AccountFeature[] = [auth]

export function connectAccountFeatures(others: readonly AccountFeature[]): void {
  features = [auth, ...others]
}

/** Until the returned function is called, each change of the account starts with empty caches. */
export function clearCachesWithAccount(): () => void {
  let { accountKey } = getMobileAuthOwner()
  return subscribeMobileAuthOwner(() => {
    const next = getMobileAuthOwner().accountKey
    if (next === accountKey) return
    accountKey = next
    startPicture.keepOnlyFor(next)
    for (const forget of features.flatMap((feature) => feature.forget ?? [])) forget()
  })
}

/** The session's part in the features. Nothing here fails: one that does must not keep the others. */
export const accountPorts = {
  get peerNetwork() {
    return features.find((feature) => feature.peerNetwork)?.peerNetwork
  },
  afterSignIn(session: EstablishedSession): void {
    for (const feature of features) feature.begin?.(session).catch(() => undefined)
  },
  async releaseAccount(ending: EndingSession): Promise<void> {
    await Promise.allSettled(features.map((feature) => feature.release?.(ending)))
  },
  async clearAccountData(accountKey: string): Promise<void> {
    const stores = features.flatMap((feature) => feature.clear ?? [])
    await Promise.allSettled(stores.map(async (clear) => clear(accountKey)))
  },
  async clearDrafts(): Promise<void> {
    await Promise.allSettled(features.map((feature) => feature.clearDrafts?.()))
  },
}
