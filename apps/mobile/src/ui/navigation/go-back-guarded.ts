import type { Href } from 'expo-router'

interface BackRouter {
  canGoBack(): boolean
  back(): void
  replace(href: Href): void
}

/** Back, or to a place that makes sense when this screen was opened from a link and nothing lies behind it. */
export function goBackGuarded(router: BackRouter, fallback: Href = '/'): void {
  if (router.canGoBack() === true) router.back()
  else router.replace(fallback)
}
