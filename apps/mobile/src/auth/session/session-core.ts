import type { AuthProviders } from 'tamber-shared/auth'
import type { Clock } from '@/lib/clock'
import { Generation, type OwnerToken } from '@/lib/owner-guard'
import { createSerialQueue } from '@/lib/serial-queue'
import { createStore } from '@/lib/store'
import { type AuthRealm, accountVaultKey } from '../account-key'
import type { MobileSavedAccount } from '../accounts/vault/account-vault-record'
import { getMobileAuthOwner, setMobileAuthOwner } from '../auth-owner'
import { BUILD_AUTH_REGION } from '../build-config'
import { ensureDeviceId } from '../device-id'
import type { LoginFlowState } from '../login/flow/login-flow'
import type { MobileUser } from '../mobile-user'
import type { ZephynAuthClient } from '../service/auth-api'
import { authCodeError } from '../service/auth-api-error'
import type { CompletedLogin, Membership } from '../service/auth-schemas'
import { loadMobileEndpointsForRealm } from '../session-realm'
import type { PeerNetworkRequests } from './peer-network-requests'
import { writeCachedUserProfile } from './persisted-session'

/** What the session needs of the world around it. */
export interface AuthSessionPorts {
  clock: Clock
  appState: { get(): string; subscribe(listener: () => void): () => void }
  /** Tells of each change of the phone's network. */
  followNetwork?(listener: () => void): () => void
  clientFor(deviceId: string, realm: AuthRealm): ZephynAuthClient
  openAuthSession(url: string, returnUrl: string): Promise<AuthBrowserResult>
  /** The sign-in page takes the app's place, so that the answer always meets a new run. */
  browserEndsApp?: boolean
  acquireNativeSocialCredential(provider: string): Promise<Record<string, string>>
  /** Runs while the ending session can still sign a request; bounded, its failures do not matter. */
  releaseAccount(ending: { accessToken: string | null; realm: AuthRealm }): Promise<void>
  /** Clears everything that the phone stores of the account; never fails. */
  clearAccountData(accountKey: string): Promise<void>
  /** What people have written and not sent goes only when they sign out on purpose, never with a lapsed login. */
  clearDrafts?(): Promise<void>
  /** Started with every new access token and not waited for. */
  afterSignIn(session: EstablishedSession): void
  peerNetwork?: PeerNetworkRequests
}

export type AuthBrowserResult = { type: 'success'; url: string } | { type: 'dismiss' } | { type: 'cancel' }

export interface EstablishedSession {
  accessToken: string
  deviceId: string
  user: MobileUser
  /** False once another session took over: what the work found out then belongs to nobody. */
  isCurrent: () => boolean
}

/** Everything about the session that someone may wait for a change of. */
export interface SessionState {
  initialized: boolean
  isBusy: boolean
  user: MobileUser | null
  accessToken: string | null
  deviceId: string | null
  accountGeneration: number
  authError: string | null
  loginState: LoginFlowState
  savedAccounts: readonly MobileSavedAccount[]
  accountsLoading: boolean
  accountsError: string | null
  accountDeletionReceipt: string | null
  accountDeletionRestored: boolean
  /** The user signs in to one more account; the present one rests. */
  addingAccount: boolean
  /** A stored session exists whose realm could not be reached at the start. */
  restorePending: boolean
}

/** What one sign-in gathers on its way; forgotten when it ends. */
export interface LoginScratch {
  realm?: AuthRealm
  accountRefreshToken?: string
  memberships?: Membership[]
  loginTicket?: string
  bindTicket?: string
  verificationTicket?: string
  /** Already asked whether it belongs to an organisation. */
  handledEmail?: string
  /** A finished personal sign-in that waits while the user looks at the organisation's offer. */
  heldLogin?: CompletedLogin
  deletionRestored?: boolean
}

const superseded = () => authCodeError('AUTH_FLOW_SUPERSEDED')

/** The one session of the app: its state, and the guards by which older work notices that newer work took over. */
export class SessionCore {
  readonly ports: AuthSessionPorts
  readonly state = createStore<SessionState>({
    initialized: false,
    isBusy: false,
    user: null,
    accessToken: null,
    deviceId: null,
    accountGeneration: 0,
    authError: null,
    loginState: null,
    savedAccounts: [],
    accountsLoading: false,
    accountsError: null,
    accountDeletionReceipt: null,
    accountDeletionRestored: false,
    addingAccount: false,
    restorePending: false,
  })
  /** The realm of the signed-in account. */
  realm: AuthRealm = BUILD_AUTH_REGION
  readonly sessions = new Generation()
  readonly flows = new Generation()
  /** Orders all work on the stored session and the vault that belongs together. */
  readonly lockStorage = createSerialQueue()
  refreshInFlight: Promise<string | null> | null = null
  /** The service did not answer: until then whoever needs a token is told so without another request. */
  refreshPause: { until: number; failures: number; error: unknown } | null = null
  /** One switch of accounts at a time; each new one supersedes those before it. */
  readonly switches = new Generation()
  readonly queueSwitch = createSerialQueue()
  readonly syncs = new Generation()
  cancelInFlight: Promise<void> | null = null

  login: LoginScratch = {}
  providers: AuthProviders | null = null
  /** The sign-in action that the user asked for last; results of earlier ones are ignored. */
  currentAction: symbol | null = null
  /** Set while no browser sign-in may finish: the user gave it up. */
  browserAbandoned = false
  callbackCompletion: { flow: OwnerToken; state: string; promise: Promise<void> } | null = null
  /** The first step of the login screen, while it loads. */
  loginEntry: symbol | null = null
  entryFailedInFlow: number | null = null
  deletionReceiptRealm: AuthRealm = BUILD_AUTH_REGION
  disposed = false

  constructor(ports: AuthSessionPorts) {
    this.ports = ports
  }

  get current(): SessionState {
    return this.state.get()
  }

  update(patch: Partial<SessionState>): void {
    const { current } = this
    const isChange = (Object.keys(patch) as (keyof SessionState)[]).some((key) => !Object.is(patch[key], current[key]))
    if (isChange && !this.disposed) this.state.set({ ...current, ...patch })
  }

  captureSession = () => this.sessions.capture(superseded)
  captureFlow = () => this.flows.capture(superseded)

  /** Takes over the session: refreshes and commits that still run give up. */
  nextSession() {
    this.refreshInFlight = null
    this.refreshPause = null
    return this.sessions.next(superseded)
  }

  nextFlow() {
    return this.flows.next(superseded)
  }

  async requireDeviceId(): Promise<string> {
    const deviceId = this.current.deviceId ?? (await ensureDeviceId())
    this.update({ deviceId })
    return deviceId
  }

  /** A client of the realm's auth service, whose address is looked up when this run has not needed it yet. */
  async clientFor(realm: AuthRealm, deviceId?: string): Promise<ZephynAuthClient> {
    const id = deviceId ?? (await this.requireDeviceId())
    await loadMobileEndpointsForRealm(realm)
    return this.ports.clientFor(id, realm)
  }

  /** Makes this the signed-in user, in the session's realm. The owner changes first, so nobody sees the new user under the old one. */
  holdUser(user: MobileUser | null, patch: Partial<SessionState> = {}): void {
    setMobileAuthOwner(user?.id ?? null, this.realm)
    this.update({ ...patch, user })
    if (user) writeCachedUserProfile(user, accountVaultKey(this.realm, user.id)).catch(() => undefined)
  }

  /** The account whose stored data belongs to this session; empty when there is none. */
  get accountKey(): string {
    const { user } = this.current
    return getMobileAuthOwner().accountKey || (user ? accountVaultKey(this.realm, user.id) : '')
  }
}
