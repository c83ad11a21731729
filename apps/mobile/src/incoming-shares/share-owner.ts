import { getMobileAuthOwner, type MobileAuthOwner, subscribeMobileAuthOwner } from '@/auth/auth-owner'

/** Work of one account may go on under the next only when that is the same, or the first who signs in. */
function canRetainShareOwner(
  previous: MobileAuthOwner,
  next: MobileAuthOwner,
  settled: MobileAuthOwner | null,
): boolean {
  if (previous.switching || next.switching) return false
  const isSame = (a: MobileAuthOwner, b: MobileAuthOwner) =>
    a.accountKey === b.accountKey && a.generation === b.generation
  const isFirstSignIn = !previous.accountKey && next.accountKey !== '' && next.generation === previous.generation + 1
  return isSame(previous, next) || isFirstSignIn || (settled !== null && isSame(settled, previous))
}

interface OwnerChange {
  owner: MobileAuthOwner
  before: MobileAuthOwner
  /** Whether what was shared under that owner may go on under the one of now. */
  mayKeep: (previous: MobileAuthOwner) => boolean
}

/** Hears of each change of account once it is through: a switch that ends where it began keeps what was shared. */
export function followShareOwner(changed: (change: OwnerChange) => void): () => void {
  let last = getMobileAuthOwner()
  let sawSwitch = last.switching === true
  return subscribeMobileAuthOwner(() => {
    const owner = getMobileAuthOwner()
    if (owner.switching) {
      sawSwitch = true
      return
    }
    const before = last
    const settled = sawSwitch && !before.switching && before.accountKey === owner.accountKey ? before : null
    last = owner
    sawSwitch = false
    changed({ owner, before, mayKeep: (previous) => canRetainShareOwner(previous, owner, settled) })
  })
}
