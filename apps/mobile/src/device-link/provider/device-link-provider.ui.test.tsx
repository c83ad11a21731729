import { act, cleanup, render } from '@testing-library/react'
import { StrictMode, useEffect } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type AuthContext, AuthReactContext } from '@/auth/auth-context'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { errorCode } from '@/lib/coded-error'
import { firstScreenShown } from '@/ui/navigation/first-screen'
import type { AwaitedLink } from './awaited-link'
import { useDeviceLink } from './device-link-context'
import { DeviceLinkProvider } from './device-link-provider'
import type { DeviceLinkContextValue, DeviceLinkOperations } from './device-link-types'

const NEXT_READ_MS = 2_000

/** What reached the computers, and for whom. */
const sent: string[] = []
function Computers({ link }: { link: AwaitedLink }) {
  useEffect(() => {
    const { accountId } = link.scope.owner
    // Only the first argument is noted: the screen's name for `subscribe` and `unsubscribe`, the
    // device id for `invoke`. A line thus reads 'ada subscribe home' or 'ada invoke desk'.
    const note = (name: string) => async (owner: string) => void sent.push(`${accountId} ${name} ${owner}`)
    link.connect({
      ...link.operations,
      ...{ subscribe: note('subscribe'), unsubscribe: note('unsubscribe'), invoke: note('invoke') },
    } as unknown as DeviceLinkOperations)
  }, [link])
  return null
}

let shown: DeviceLinkContextValue
function Screen({ name }: { name: string }) {
  const link = useDeviceLink()
  // Put outside the component so that a test can call the operations of the latest drawing.
  shown = link
  const { subscribe, unsubscribe } = link
  useEffect(() => {
    subscribe(name, 'desk', ['sessions']).catch(() => undefined)
    return () => void unsubscribe(name, 'desk', ['sessions']).catch(() => undefined)
  }, [name, subscribe, unsubscribe])
  return null
}

function start(readCode = async () => ({ Computers })) {
  const draw = (name: string) => (
    <StrictMode>
      <AuthReactContext.Provider value={{ deviceId: 'phone' } as AuthContext}>
        <DeviceLinkProvider readCode={readCode}>
          <Screen name={name} />
        </DeviceLinkProvider>
      </AuthReactContext.Provider>
    </StrictMode>
  )
  const { rerender } = render(draw('home'))
  return (name: string) => rerender(draw(name))
}
const showFirstScreen = () => act(async () => firstScreenShown.set(true))
/** What is followed in the end: each screen as often as it asked less than it let go. */
const followed = () => {
  // The last line for an account and screen decides. StrictMode runs the effects twice on
  // mounting, so subscribe, unsubscribe, subscribe for 'home' ends at 1 and lists it once.
  const counts = new Map<string, number>()
  for (const line of sent) {
    const [account, name, owner] = line.split(' ')
    const key = `${account} ${owner}`
    if (name === 'subscribe') counts.set(key, 1)
    if (name === 'unsubscribe') counts.set(key, 0)
  }
  return [...counts].flatMap(([key, count]) => (count > 0 ? key : []))
}

beforeEach(() => {
  vi.useFakeTimers()
  sent.length = 0
  firstScreenShown.set(false)
  setMobileAuthOwner('ada')
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

test('screens are there at once, and what they ask goes out once there is a way, in its order', async () => {
  const show = start()
  expect(shown.status).toBe('connecting')
  show('archive')
  const answer = shown.invoke('desk', 'tamber:ask')
  expect(sent).toEqual([])
  await showFirstScreen()
  await answer
  expect([followed(), sent.at(-1)]).toEqual([['ada archive'], 'ada invoke desk'])
  show('home')
  expect(followed()).toEqual(['ada home'])
})

test('without a network the user hears that there is no connection, until the code can be read', async () => {
  // Only the first read fails. It refuses the waiting calls, the screen's own subscribe among
  // them; the call made afterwards waits for the second read, 2,000 ms later, and is the only one
  // sent.
  const readCode = vi.fn(async () => ({ Computers })).mockRejectedValueOnce(new Error('offline'))
  start(readCode)
  const refusal = shown.invoke('desk', 'tamber:ask').catch(errorCode)
  await showFirstScreen()
  expect([await refusal, shown.status]).toEqual(['NOT_CONNECTED', 'stopped'])
  const answer = shown.invoke('desk', 'tamber:ask')
  await act(() => vi.advanceTimersByTimeAsync(NEXT_READ_MS))
  await answer
  expect(sent).toEqual(['ada invoke desk'])
})

test('nothing that was asked for one account reaches the computers of the next', async () => {
  start()
  // Taken from ada's link and kept, so the second call uses an operation of the old account after
  // the owner has changed. Both must be refused rather than handed on to grace.
  const { invoke } = shown
  const refused = [invoke('desk', 'tamber:ask').catch(errorCode)]
  act(() => setMobileAuthOwner('grace'))
  refused.push(invoke('desk', 'tamber:ask').catch(errorCode))
  await showFirstScreen()
  expect(await Promise.all(refused)).toEqual(['NOT_CONNECTED', 'NOT_CONNECTED'])
  expect([followed(), sent.filter((line) => !line.startsWith('grace'))]).toEqual([['grace home'], []])
})
