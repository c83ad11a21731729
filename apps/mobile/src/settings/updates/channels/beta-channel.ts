/*
 * Holds whether this device takes beta updates, worked out from the user's choice, the
 * organisation's default and a hold for devices that were already in use. The storage is read once
 * into a store; changes then go through a serial queue, are written first and shown in the store
 * afterwards. Reading must come before changing: two of the changes see to that themselves, while
 * enabling the organisation's default relies on its caller.
 */
import { parseVersioned } from '@/lib/persisted-value'
import { readFlag } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { createStore } from '@/lib/store'
import { keyValueStore } from '@/platform/storage/key-value-store'

const META_KEY = 'zephyn.mobile.update.beta.meta.v1'
/** Held the user's choice alone before there was more to keep; older versions still read it. */
const FLAG_KEY = 'zephyn.mobile.update.beta'

interface BetaChoice {
  /** The user's own word. */
  userOverride: boolean | null
  orgDefaultEnableBeta: boolean
  /** The device was in use before organisations could choose: theirs does not count here. */
  legacyMigrationHold: boolean
}
interface BetaState {
  choice: BetaChoice
  isHydrated: boolean
  /**
   * Whether the full record was read or written. A device that has just the old flag counts as not
   * stored, so its record is written at the next preparation.
   */
  isStored: boolean
  /** Something is stored that could not be read: nothing but the user's own choice may replace it. */
  isUnreadable: boolean
}

/**
 * The hold is on until the device is known to be new, so a default can't take effect too early.
 */
const UNDECIDED: BetaChoice = { userOverride: null, orgDefaultEnableBeta: false, legacyMigrationHold: true }
const state = createStore<BetaState>({ choice: UNDECIDED, isHydrated: false, isStored: false, isUnreadable: false })
const write = createSerialQueue()
let hydration: Promise<void> | null = null

/**
 * The user's word wins, even a false one. Without it, a default of true gives beta when the hold
 * is off and no beta when it is on.
 */
const isOn = ({ userOverride, legacyMigrationHold, orgDefaultEnableBeta }: BetaChoice): boolean =>
  userOverride ?? (!legacyMigrationHold && orgDefaultEnableBeta)

export const subscribeBetaChannel = state.subscribe
/**
 * False until the storage has been read, whatever it holds.
 */
export const isBetaChannel = (): boolean => state.get().isHydrated && isOn(state.get().choice)
/**
 * The hold counts as customised although the user chose nothing, which keeps the organisation's
 * default away from such a device.
 */
export function readBetaChannelState(): { enableBeta: boolean; isCustomized: boolean } {
  const { choice } = state.get()
  return { enableBeta: isOn(choice), isCustomized: choice.userOverride !== null || choice.legacyMigrationHold }
}

export async function hydrateBetaChannel(): Promise<boolean> {
  // The promise is kept, so callers at the same time share one read and later ones get the result
  // without another.
  hydration ??= readStored().then((stored) => state.set({ ...stored, isHydrated: true }))
  await hydration
  return isBetaChannel()
}

async function readStored(): Promise<Omit<BetaState, 'isHydrated'>> {
  try {
    const [meta, flag] = await Promise.all([keyValueStore.getItem(META_KEY), keyValueStore.getItem(FLAG_KEY)])
    const choice = meta === null ? null : parseVersioned(meta, 1, readChoice)
    if (choice) return { choice, isStored: true, isUnreadable: false }
    // With no full record, an old flag of 'true' is taken for the user's own choice, and the hold
    // is off.
    if (meta === null && flag === 'true') {
      const optedIn = { userOverride: true, orgDefaultEnableBeta: false, legacyMigrationHold: false }
      return { choice: optedIn, isStored: false, isUnreadable: false }
    }
    // With neither entry the device is undecided and may be written to. Anything left that made no
    // sense marks it unreadable, and the preparation then leaves it alone.
    return { choice: UNDECIDED, isStored: false, isUnreadable: meta !== null || flag !== null }
  } catch {
    return { choice: UNDECIDED, isStored: false, isUnreadable: true }
  }
}

function readChoice(record: Record<string, unknown>): BetaChoice | null {
  const userOverride = record.userOverride === null ? null : readFlag(record.userOverride)
  const orgDefaultEnableBeta = readFlag(record.orgDefaultEnableBeta)
  const legacyMigrationHold = readFlag(record.legacyMigrationHold)
  if (orgDefaultEnableBeta === null || legacyMigrationHold === null) return null
  // A broken value also reads as null, which would pass for "no choice made". Comparing with the
  // raw value tells the two apart, and the broken record is refused.
  if (userOverride === null && record.userOverride !== null) return null
  return { userOverride, orgDefaultEnableBeta, legacyMigrationHold }
}

/** In force once it is stored. */
async function save(choice: BetaChoice): Promise<void> {
  // This write decides: if it fails, the error goes to the caller and the store keeps the old
  // choice. A failure with the old flag below is ignored.
  await keyValueStore.setItem(META_KEY, JSON.stringify({ version: 1, ...choice }))
  const flag = isOn(choice) ? keyValueStore.setItem(FLAG_KEY, 'true') : keyValueStore.removeItem(FLAG_KEY)
  await flag.catch(() => undefined)
  state.set({ choice, isHydrated: true, isStored: true, isUnreadable: false })
}

/** Notes, once, whether this device is new: only there may an organisation's default hold. */
export async function prepareBetaChannelForDevice({ hadExistingDeviceId }: { hadExistingDeviceId: boolean }) {
  await hydrateBetaChannel()
  await write(async () => {
    // Read inside the queue, so that a choice saved by an earlier write is seen and not replaced.
    const { choice, isStored, isUnreadable } = state.get()
    if (isStored || isUnreadable) return
    // The hold can be lifted here but not set anew. A device without an id loses it; one with an
    // id keeps it if undecided, and stays free of it if the old flag had opted in.
    await save({ ...choice, legacyMigrationHold: hadExistingDeviceId && choice.legacyMigrationHold })
  })
}

/** The user's own choice, over every default. */
export async function syncBetaChannel(enabled: boolean): Promise<void> {
  await hydrateBetaChannel()
  // The choice is read when the write gets its turn, so the organisation's default from an earlier
  // write is kept. The hold ends, as the user has now decided.
  await write(() => save({ ...state.get().choice, userOverride: enabled === true, legacyMigrationHold: false }))
}

/** The organisation's default. False when something stands against it. */
export function enableUncustomizedBetaChannel(shouldWrite: () => boolean = () => true): Promise<boolean> {
  return write(async () => {
    const { choice } = state.get()
    const { enableBeta, isCustomized } = readBetaChannelState()
    // Checked within the queue, so a choice of the user that was waiting ahead is already in force
    // and stops the default.
    if (!shouldWrite() || enableBeta || isCustomized) return false
    await save({ ...choice, orgDefaultEnableBeta: true })
    return true
  })
}
