const LOCK = 'zephyn.front-window'
const TURNS = ['focus', 'pointerdown', 'keydown'] as const
const LOOK_MS = 500

/** Until another window says otherwise. */
let isFront = true
let isTaking = false
let queue: AbortController | null = null
let looking: ReturnType<typeof setInterval> | undefined
const listeners = new Set<() => void>()

const hold = () => {
  isTaking = false
  if (!isFront) {
    isFront = true
    for (const listener of listeners) listener()
  }
  return new Promise<never>(() => {})
}

/** Another window has been turned to. Should it close, this one follows. */
function wait(): void {
  isFront = false
  isTaking = false
  queue = new AbortController()
  const { signal } = queue
  navigator.locks.request(LOCK, { signal }, hold).catch(() => {
    if (!signal.aborted) wait()
  })
  lookForFocus()
}

/** Whoever comes back into the text of a message touches another page: this one hears of no event. */
function lookForFocus(): void {
  let wasLeft = false
  clearInterval(looking)
  looking = setInterval(() => {
    if (isFront) clearInterval(looking)
    else if (!document.hasFocus()) wasLeft = true
    else if (wasLeft) turn()
  }, LOOK_MS)
}

function take(): void {
  isTaking = true
  queue?.abort()
  queue = null
  navigator.locks.request(LOCK, { steal: true }, hold).catch(wait)
}

const turn = () => {
  if (!isFront && !isTaking && document.visibilityState === 'visible') take()
}

// Pages that did not come over a safe connection have no locks.
if ('locks' in navigator) {
  if (document.visibilityState === 'visible') take()
  else wait()
  document.addEventListener('visibilitychange', turn)
  for (const event of TURNS) window.addEventListener(event, turn, true)
}

/** A device has one place at the relay: of all windows of a browser, the one that the user turned to last has it. */
export const frontWindow = {
  isFront: () => isFront,
  subscribe(listener: () => void): () => void {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
}
