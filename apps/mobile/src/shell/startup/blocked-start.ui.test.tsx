/*
 * Renders a component that throws on its first render inside the splash and the error boundary. It
 * checks that the fallback appears, the splash unmounts and `firstScreenShown` turns true, so that
 * the way out can be seen and used.
 */
import { render, screen, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { firstScreenShown } from '@/ui/navigation/first-screen'
import { renderErrorFallback } from './blocked-start'
import { RootErrorBoundary } from './root-error-boundary'
import { noteRootCommitted } from './script-error-guard'
import { StartupSplashOverlay } from './startup-splash'

function Broken(): never {
  throw new Error('broken')
}

test('a home that breaks before it was ever drawn does not leave the splash over the way out', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  // Only `noteRootCommitted` gets the 0. Later calls read the real clock, so `launchSettled` sees
  // far more than 10 seconds gone and the boundary draws its fallback instead of throwing the
  // error on.
  vi.spyOn(Date, 'now').mockReturnValueOnce(0)
  noteRootCommitted()
  render(
    <StartupSplashOverlay>
      <RootErrorBoundary fallback={renderErrorFallback}>
        <Broken />
      </RootErrorBoundary>
    </StartupSplashOverlay>,
  )
  expect(screen.getByTestId('startup.blockedAction')).toBeTruthy()
  await waitFor(() => expect(screen.queryByTestId('startup.splash')).toBeNull(), { timeout: 5_000 })
  await waitFor(() => expect(firstScreenShown.get()).toBe(true))
})
