import { Redirect } from 'expo-router'
import { lazy, Suspense } from 'react'

/** Screens to be looked at alone. A normal build doesn't carry them: only this comparison makes the bundler leave them out. */
const previews =
  process.env.EXPO_PUBLIC_VISUAL_MOCK === '1'
    ? {
        group: lazy(() => import('./previews/group-execution-preview')),
        plugin: lazy(() => import('./previews/plugin-management-preview')),
        notices: lazy(() => import('./previews/plugin-notice-preview')),
        card: lazy(() => import('./previews/plugin-preview-regression')),
        splash: lazy(() => import('./previews/splash-preview')),
      }
    : null

/** Leads home where there are no previews. */
export function PreviewRoute({ screen }: { screen: 'group' | 'plugin' | 'notices' | 'card' | 'splash' }) {
  const Screen = previews?.[screen]
  return Screen ? (
    <Suspense fallback={null}>
      <Screen />
    </Suspense>
  ) : (
    <Redirect href="/" />
  )
}
