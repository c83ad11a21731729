import { setSecureItem } from '@/auth/secure-storage'
import { markDeviceAccessRevoked } from '@/device-link/provider/access-revocation'
import { sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { CodedError } from '@/lib/coded-error'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { install } from './guest-connections'
import {
  isSharingRoute,
  MAX_SHARING_ROUTES,
  routeKey,
  type SkeinSharingBook,
  type SkeinSharingRoute,
} from './sharing-records'
import {
  closeState,
  currentSharingState,
  releaseRoute,
  type SharingBinding,
  type SharingContext,
  type SkeinSharingState,
  sharingStateLoaded,
  stateFor,
} from './sharing-state'

type Place = Omit<SkeinSharingRoute, 'memberId' | 'seedId' | 'retired'>

/** Lets the device link reach what others share, as long as it stands. */
export function bindMobileSkeinSharing(
  client: SharingBinding['client'],
  options: SharingBinding['options'],
  context: SharingContext,
): () => void {
  let isOver = false
  const bind = (state: SkeinSharingState) => {
    if (isOver || state.binding?.client === client) return
    state.guard()
    state.binding = { client, options }
    for (const route of state.book.routes) connect(state, route)
  }
  // One that is loaded anew later, such as for another address of the cloud, is connected as well.
  const stopFollowing = sharingStateLoaded.add(bind)
  stateFor(context)
    .then(bind)
    .catch(() => undefined)
  return () => {
    isOver = true
    stopFollowing()
    const state = currentSharingState()
    if (state?.binding?.client === client) closeState(state)
  }
}

function connect(state: SkeinSharingState, route: SkeinSharingRoute): void {
  install(state, route, () => {
    markDeviceAccessRevoked(sharedTaskHostPeer(route.resourceId, route.hostDeviceId))
    remember(state, { ...route, retired: true }).catch(() => undefined)
  })
}

/** The membership that the phone has there already. Nobody may lead it elsewhere by a second invitation. */
export function checkPin({ book }: SkeinSharingState, place: Place): SkeinSharingRoute | undefined {
  const known = book.routes.find((route) => routeKey(route) === routeKey(place))
  const isSame =
    !known ||
    (known.server === place.server &&
      known.networkId === place.networkId &&
      known.rootPublicKey === place.rootPublicKey &&
      known.hostDeviceId === place.hostDeviceId &&
      known.region === place.region)
  if (!isSame) throw new CodedError('SKEIN_SHARING_ROUTE_CONFLICT')
  return known
}

/** In the queue of the book's changes. */
export async function storeBook(state: SkeinSharingState, book: SkeinSharingBook): Promise<void> {
  await keyValueStore.setItem(state.storage, JSON.stringify(book))
  state.guard()
  state.book = book
}

/** Keeps a membership, with its secret when it is new, and connects the phone accordingly. */
export function remember(state: SkeinSharingState, route: SkeinSharingRoute, seed?: string): Promise<void> {
  return state.write(async () => {
    state.guard()
    if (!isSharingRoute(route)) throw new CodedError('INVALID_SKEIN_SHARING_ROUTE')
    const known = checkPin(state, route)
    const { routes } = state.book
    if (!known && routes.length >= MAX_SHARING_ROUTES) throw new CodedError('SKEIN_SHARING_ROUTE_LIMIT')
    if (seed) {
      await setSecureItem(`${state.storage}.${route.seedId}`, seed, { thisDeviceOnly: true })
      state.guard()
    }
    const others = routes.filter((other) => other !== known)
    await storeBook(state, { ...state.book, routes: [...others, route] })
    const isSame =
      known?.memberId === route.memberId && known.seedId === route.seedId && known.retired === route.retired
    if (!isSame) await releaseRoute(state, routeKey(route))
    connect(state, route)
  })
}
