/** What the animation libraries otherwise do on a second thread, or with a browser's styles. */
type Work = (...args: unknown[]) => unknown

export const UIRuntimeId = 1

export const createShareable = (_runtime: number, value: unknown) => ({ value, __shareableRef: true })

export function createSynchronizable(initial: unknown) {
  let value = initial
  return {
    __synchronizableRef: true,
    getBlocking: () => value,
    getDirty: () => value,
    setBlocking(next: unknown) {
      value = typeof next === 'function' ? next(value) : next
    },
  }
}

export const createWorkletRuntime = () => ({})
export const getUIRuntimeHolder = () => ({})
export const runOnRuntimeAsync = async (_runtime: object, work: Work, ...args: unknown[]) => work(...args)

/** Views come and go at once. */
export const getReducedMotionFromConfig = () => true
export const configureWebLayoutAnimations = () => undefined
export const saveSnapshot = () => undefined
export const startWebLayoutAnimation = () => undefined
export const tryActivateLayoutTransition = () => undefined
